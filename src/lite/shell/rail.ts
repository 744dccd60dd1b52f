/*
 * Builds the navigation rail, one link per rail route, and keeps the links of the last draw so
 * that the current section can be marked on them. Fresh links carry no mark, so highlight has to
 * run after each draw as well as after each change of route.
 */
import { markPath } from '#core/ui/mark.ts'
import { drawing, fill, h } from '../dom.ts'
import { registerElement } from '../focus.ts'
import { railRoutes } from '../routes.ts'
import { createScope, inTurns } from '../scope.ts'
import type { LiteContext } from './context.ts'

export function createRail({ i18n: { t }, router, focus }: LiteContext) {
  const element = h('nav', { class: 'rail' })
  const nextTurn = inTurns(createScope())
  let links: HTMLElement[] = []

  return {
    element,
    draw() {
      const { own } = nextTurn()
      links = railRoutes.map(({ path, section, titleKey }) => {
        const link = h('a', { class: 'nav-link', href: router.href(path), 'data-nav': section }, t(titleKey))
        own(registerElement(focus, link, 'nav', `nav:${section}`))
        return link
      })
      element.setAttribute('aria-label', t('nav.main'))
      fill(element, h('p', { class: 'wordmark' }, drawing('0 0 24 24', markPath), t('app.wordmark')), ...links)
    },
    highlight() {
      const { section } = router.match.route
      for (const link of links) {
        if (link.dataset.nav === section) link.setAttribute('aria-current', 'page')
        else link.removeAttribute('aria-current')
      }
      // A route without a section marks no link and leaves what the group remembers as it was.
      if (section) focus.remember('nav', `nav:${section}`)
    },
  }
}
