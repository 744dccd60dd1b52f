/*
 * Puts the rail and the screen on the page and redraws them on events: a new route renders the
 * screen and moves the mark on the rail, a new language redraws both.
 */
import { fill, h, listen } from '../dom.ts'
import type { ShellContext } from './context.ts'
import { createRail } from './rail.ts'
import { createScreen } from './screen.ts'

/** The rail and the screen beside it, kept in step with the address and the language. */
export function startLiteShell(app: HTMLElement, context: ShellContext): void {
  const { i18n, router, focus } = context
  const rail = createRail(context)
  const screen = createScreen(context)

  function drawAll(): void {
    rail.draw()
    screen.render()
    rail.highlight()
    document.documentElement.lang = i18n.locale
  }

  fill(app, h('div', { class: 'lite' }, rail.element, screen.element))
  drawAll()
  listen(window, 'click', router.onClick)
  focus.pushBack(() => router.up() || (focus.current?.group !== 'nav' && focus.focusGroup('nav')))
  router.subscribe(() => {
    // Rendering comes first, since placeFocus goes by the route and by what render noted about the
    // focus.
    screen.render()
    rail.highlight()
    screen.placeFocus()
  })
  i18n.subscribe(() => {
    // Read before drawing, which replaces the focused element; its successor has the same id.
    const id = focus.current?.id
    drawAll()
    if (id) focus.focusItem(id)
  })
  if (router.match.route.id === 'notFound') screen.placeFocus()
  else focus.focusGroup('nav')
}
