import { append, button, type Child, dim, fill, h } from '../dom.ts'
import { registerElement } from '../focus.ts'
import type { ScreenHost } from '../host.ts'
import { loadModule } from '../modules.ts'
import { HOME, moduleOf } from '../routes.ts'
import { createScope, inTurns } from '../scope.ts'
import { alerts } from '../server/alerts.ts'
import { callServer } from '../server/calls.ts'
import type { TextKey } from '../texts.ts'
import type { Reach, ShellContext } from './context.ts'
import { settingsBody } from './settings.ts'

/** The main region, which holds the screen of the current route. */
export function createScreen(context: ShellContext) {
  const { i18n, router, focus, root, play, onStopped } = context
  const { t } = i18n
  const main = h('main', { class: 'screen content', id: 'main', tabindex: -1 })
  const nextTurn = inTurns(createScope())
  /** The focus was in the content when the screen was opened, or waits there for a screen that still loads. */
  let entered = false
  /** A screen that passes the viewer on before it has drawn anything passes its claim to the focus on too. */
  let inheritsFocus = false

  const register = (element: HTMLElement, id: string) => registerElement(focus, element, 'main', id)

  const hostFor = (enter: boolean): ScreenHost => ({
    root,
    focus,
    enter,
    t,
    href: router.href,
    go(path, replace = false) {
      inheritsFocus = enter && replace
      router.go(path, replace)
      inheritsFocus = false
    },
    call: (name, ...given) => callServer(root, name, ...given),
    confirmLoss: () => alerts.confirmLoss(),
    register,
    play,
    onStopped,
    imageGrant: () => window.OrvanNative?.imageGrant(),
  })

  function messageBody(key: TextKey, reach: Reach, retry?: () => void): Child[] {
    const again = retry && reach(button(t('screen.retry'), retry), 'main:0')
    const home = reach(h('a', { class: 'choice', href: router.href(HOME) }, t('screen.notFound.home')), 'main:home')
    return [dim(t(key)), h('div', { class: 'choices' }, again, home)]
  }

  function render(): void {
    focus.startScreen()
    entered = inheritsFocus || focus.current?.group === 'main' || document.activeElement === main
    const { own, live } = nextTurn()
    const reach: Reach = (element, id) => {
      own(register(element, id))
      return element
    }
    const { route, params } = router.match
    const title = t(route.titleKey)
    document.title = `${title} — ${t('app.name')}`
    main.dataset.route = route.id
    fill(main, h('p', { class: 'hint dim' }, t('tv.hint')), h('h1', {}, title))
    if (route.id === 'settings') append(main, ...settingsBody(context, reach))
    if (route.id === 'notFound') append(main, ...messageBody('screen.notFound.hint', reach))
    append(main, h('div', { class: 'chip', 'data-lite-chip': '' }, t('settings.lite')))
    // Ids come again on other screens, where what the last one remembered means nothing.
    focus.remember('main', 'main:0')

    const name = moduleOf(route)
    if (!name) return
    const enter = entered
    loadModule(name).then(
      (module) => live() && own(module.render(main, route.id, params, hostFor(enter))),
      () => {
        if (!live()) return
        append(main, ...messageBody('screen.error', reach, retry))
        focus.focusItem('main:0')
      },
    )
  }

  function placeFocus(): void {
    scrollTo(0, 0)
    if (focus.focusGroup('main')) return
    // On the rail, a second OK would open another screen.
    if (entered || !focus.focusItem(`nav:${router.match.route.section}`)) main.focus()
  }

  function retry(): void {
    render()
    placeFocus()
  }

  return { element: main, render, placeFocus }
}
