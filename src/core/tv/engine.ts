import { tick } from 'svelte'
import { router } from '../app/router.svelte.ts'
import { takeTileFlag } from '../app/screen-memory.ts'
import { openVideo } from '../app/video.svelte.ts'
import { features } from '../shell/features.ts'
import { device } from './device.ts'
import { isTextEntry, keyLeavesField } from './fields.ts'
import type { FocusOptions } from './focus.ts'
import { type FocusAction, type MediaAction, mediaKeyAction, tvKeyAction } from './keys.ts'
import { FocusManager } from './manager.ts'
import { isOutOfSight, layoutRect } from './on-screen.ts'
import { startScreensaver } from './screensaver.ts'
import { closeTvSelect, isDropDown, isTvSelectOpen, openTvSelect } from './select.ts'

export const focus = new FocusManager()

const elements = new Map<string, HTMLElement>()
let unnamed = 0

// A public page asks for nothing of an account.
startScreensaver(async () => (router.route.id === 'public' ? [] : features.homeRows()))

const EDGE_PX = 100
/** Wider controls have a line for themselves. */
const LINE_PX = 500

const isDisabled = (element: Element) =>
  element.hasAttribute('disabled') || element.getAttribute('aria-disabled') === 'true'

function register(element: HTMLElement, options: FocusOptions) {
  const { group, id = `auto:${++unnamed}`, aside = false, byEdge, byCorner } = options
  const unregister = focus.register({
    id,
    group,
    aside,
    get fillsLine() {
      return !element.matches('[type=range]') && (isTextEntry(element) || element.offsetWidth > LINE_PX)
    },
    rect() {
      const whole = layoutRect(element)
      if (byCorner) return { ...whole, width: Math.min(whole.width, EDGE_PX), height: Math.min(whole.height, 1) }
      return byEdge ? { ...whole, width: EDGE_PX } : whole
    },
    outOfSight: () => isOutOfSight(element),
    beside: group === 'nav' && device.rail,
    isBefore({ id }) {
      const other = elements.get(id)
      return !!other && (element.compareDocumentPosition(other) & Node.DOCUMENT_POSITION_FOLLOWING) > 0
    },
    focus() {
      element.focus()
      // The browser is content when a corner of it shows.
      element.scrollIntoView({ block: 'nearest', inline: 'nearest' })
    },
    activate: () => element.click(),
    disabled: () => isDisabled(element),
  })
  elements.set(id, element)
  // A screen or sheet that loads its content late takes the focus then.
  if (group === focus.awaited) {
    queueMicrotask(() => {
      if (group === focus.awaited) focus.focusGroup(group)
    })
  }
  return {
    id,
    remove() {
      unregister()
      if (elements.get(id) === element) elements.delete(id)
    },
  }
}

export function focusable(element: HTMLElement, options: FocusOptions) {
  let registered = register(element, options)
  const onFocus = () => focus.setCurrent(registered.id)
  element.addEventListener('focus', onFocus)
  return {
    update(next: FocusOptions) {
      const same = next.group === options.group && next.id === options.id && next.aside === options.aside
      options = next
      if (same) return
      registered.remove()
      registered = register(element, next)
      if (document.activeElement === element) onFocus()
    },
    destroy() {
      element.removeEventListener('focus', onFocus)
      registered.remove()
      queueMicrotask(() => closeTvSelect(element))
    },
  }
}

const hasFallen = () => !document.activeElement || document.activeElement === document.body

export function keepFocus(change: () => void): void {
  const id = focus.current?.id
  const held = id !== undefined && elements.get(id) === document.activeElement
  const { pathname } = location
  change()
  if (!held) return
  void tick().then(() => {
    const element = elements.get(id)
    if (location.pathname === pathname && hasFallen() && element?.offsetWidth && !isDisabled(element))
      focus.focusItem(id)
  })
}

async function controlVideo(action: MediaAction): Promise<void> {
  const { host } = await features.videoHost()
  if (action === 'stop') host.close()
  else host.controller?.[action]()
}

/** At the right end of the top bar, Left leads past the screen's own controls to the navigation. */
const TOP_BAR_LEFT_CHAIN = ['top:notifications', 'tv:back']

function leaveTopBar(): boolean {
  const place = TOP_BAR_LEFT_CHAIN.indexOf(focus.reachable?.id ?? '')
  if (place < 0) return false
  const next = TOP_BAR_LEFT_CHAIN.slice(place + 1).find((id) => elements.get(id)?.offsetWidth)
  return (next !== undefined && focus.focusItem(next)) || focus.focusGroup('nav')
}

const isRadio = (target: EventTarget | null) => target instanceof HTMLInputElement && target.type === 'radio'

/** The focused element has a use of its own for the key. */
function keepsKey(target: EventTarget | null, action: FocusAction): boolean {
  if (isTextEntry(target)) return !keyLeavesField(target, action)
  // OK on a control that no screen registered must not press the one the engine knows of.
  const control = action === 'select' && target instanceof Element && target.matches('a[href], button, summary')
  return control && target !== elements.get(focus.current?.id ?? '')
}

/** Whoever goes to what is still `held` back (`base.css`) sees it at once, or would press on blindly. */
function bringOut(target: Element | null): void {
  for (let place = target; place; place = place.parentElement) {
    for (const animation of place.getAnimations()) {
      if (animation instanceof CSSAnimation && animation.animationName === 'held') animation.finish()
    }
  }
}

export function onKeydown(event: KeyboardEvent): void {
  if (event.defaultPrevented || event.altKey || event.ctrlKey || event.metaKey || event.isComposing) return

  const media = mediaKeyAction(event)
  // The player screen handles these keys itself.
  if (media && openVideo.itemId && router.route.id !== 'player') {
    event.preventDefault()
    controlVideo(media).catch(console.error)
    return
  }

  const action = tvKeyAction(event)
  if (!action) return
  const { target } = event
  const held = action === 'select' && event.repeat

  if (held && isTvSelectOpen()) {
    // The key that opened the list is still down.
    event.preventDefault()
  } else if (isDropDown(target)) {
    event.preventDefault()
    if (action !== 'select') focus.handle(action, event.repeat)
    else if (!held) openTvSelect(target)
  } else if (!keepsKey(target, action)) {
    const handled = (action === 'left' && leaveTopBar()) || focus.handle(action, event.repeat)
    if (handled) bringOut(document.activeElement)
    // Where an arrow leads nowhere, the browser would choose the next radio button, or scroll the page beside it.
    if (handled || (action !== 'back' && (isRadio(target) || focus.reachable?.beside))) event.preventDefault()
  }
}

const TITLE_ROUTES = ['film', 'series', 'discoveryTitle']

export function mountShellFocus(navigationReady?: Promise<unknown>): () => void {
  const { pathname } = location
  navigationReady?.then(tick).then(
    () => {
      if (location.pathname === pathname && !focus.current) focus.focusGroup('nav') || focus.focusGroup('main')
    },
    () => {},
  )
  return focus.pushBack(() => {
    if (TITLE_ROUTES.includes(router.route.id) && takeTileFlag()) return router.back()
    // The player has a Back of its own, once it is there.
    if (router.route.id === 'player') return router.back()
    return router.up() || (focus.current?.group !== 'nav' && focus.focusGroup('nav'))
  })
}
