/*
 * Puts the module's entry points on `window`; `render` returns the end of its scope at once,
 * before the screen is drawn.
 */
import './module.css'
import { addModuleStyles } from '../module-styles.ts'
import { createScope } from '../scope.ts'
import { onHub } from './changes.ts'
import { browseHost, screenOf } from './screens.ts'

const styled = addModuleStyles()

window.OrvanBrowse = {
  onHub,
  render(main, routeId, { id = '' }, host) {
    const { own, live, end } = createScope()
    const ctx = { main, host: browseHost(host, document.documentElement.lang), id, own, live }
    // A scope that ended while the styles were loading draws nothing.
    void styled.then(() => live() && screenOf(routeId)(ctx))
    return end
  },
}
