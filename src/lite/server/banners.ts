/*
 * Builds the banners once and wires them to the connection check and to the shared alerts. Checks
 * run at the start, every minute and when the browser comes online; their outcome shows or removes
 * the notices of a loss and of a server update, and a newer build brings the toast. Other code
 * reaches the same banners through the functions put into alerts at the end.
 */
import type { FocusManager } from '#core/tv/manager.ts'
import { isNewerBuild } from '#core/updates/rules.ts'
import { BUILD, inAndroidApp } from '../client.ts'
import { button, h, listen } from '../dom.ts'
import { registerElement } from '../focus.ts'
import type { LiteI18n } from '../i18n.ts'
import type { TextKey } from '../texts.ts'
import { alerts } from './alerts.ts'
import { Connection } from './connection.ts'

const CHECK_MS = 60_000
const IDLE_CHECK_MS = 999

/** Watches the server and says at the foot of the page when it is lost, updates itself or has a new build. */
export function startBanners(i18n: LiteI18n, focus: FocusManager, root: string, isPlaying: () => boolean): void {
  const footer = h('footer', { class: 'banners' })

  /** These outlive a change of language. */
  function worded(element: HTMLElement, key: TextKey): HTMLElement {
    // A text node of its own lets a new language replace the words and leave the reload button
    // inside the banner alone.
    const text = document.createTextNode(i18n.t(key))
    i18n.subscribe(() => {
      text.data = i18n.t(key)
    })
    element.prepend(text)
    return element
  }

  function show(element: HTMLElement, shown = true): void {
    if (!shown) element.remove()
    else if (!element.parentNode) footer.append(element)
    if (shown && !footer.parentNode) document.body.append(footer)
  }

  // The toast does nothing during playback, unless this build has been refused.
  const reloadIfFree = () => (alerts.outdated || !isPlaying()) && location.reload()
  const reload = worded(button('', location.reload.bind(location)), 'offline.reload')
  const lost = worded(h('output', { class: 'banner' }, reload), 'offline.unreachable')
  const updating = worded(h('output', { class: 'banner' }), 'liteupdate.server')
  const toast = worded(button('', reloadIfFree, { class: 'choice toast' }), 'liteupdate.text')
  let unregisterReload: (() => void) | undefined

  function showUpdateToast(): void {
    if (!toast.parentNode) registerElement(focus, toast, 'up', 'up')
    show(toast)
    if (!alerts.outdated) return
    const timer = setInterval(() => {
      if (isPlaying()) return
      clearInterval(timer)
      focus.focusItem('up')
    }, IDLE_CHECK_MS)
  }

  const { confirmLoss, clearLoss } = new Connection(root, {
    onLost(isLost) {
      show(lost, isLost)
      // A loss is told again after each failed check, so the button is registered the first time
      // only.
      if (isLost) unregisterReload ??= registerElement(focus, reload, 'up', 'reload')
      else {
        // Asked before the button is taken away, so that the focus goes on to the main group, or
        // else to nav, only if it was here.
        const hadFocus = focus.current?.id === 'reload'
        unregisterReload?.()
        unregisterReload = undefined
        if (hadFocus && !focus.focusGroup('main')) focus.focusGroup('nav')
      }
    },
    onAnswer(meta) {
      show(updating, meta?.updating === true)
      // The shell brings its own files, which no reload would change.
      const mayOffer = !inAndroidApp && !alerts.outdated && !isPlaying()
      if (meta && mayOffer && isNewerBuild(meta, BUILD)) showUpdateToast()
    },
  })

  Object.assign(alerts, { confirmLoss, showUpdateToast, showServerUpdating: () => show(updating) })
  // A request may have been refused before this ran, when showUpdateToast still did nothing.
  if (alerts.outdated) showUpdateToast()
  listen(window, 'online', confirmLoss)
  listen(window, 'offline', clearLoss)
  setInterval(confirmLoss, CHECK_MS)
  void confirmLoss()
}
