import type { Action } from 'svelte/action'
import { dropPress } from '../ui/single-press.ts'
import { openItemMenu } from './item-menu.svelte.ts'
import type { ItemMenuRequest } from './menu-subject.ts'

const HOLD_MS = 500
const STEADY_PX = 10
/** The platform may send its own menu event for the press that has just opened ours. */
const PAUSE_MS = 600

/** Opens the item menu from a card: a held finger, a right click, or the menu key. */
export const longPress: Action<HTMLElement, () => ItemMenuRequest | undefined> = (element, request) => {
  let timer: ReturnType<typeof setTimeout> | undefined
  let start = { x: 0, y: 0 }
  let opened = Number.NEGATIVE_INFINITY

  const open = () => {
    if (performance.now() - opened < PAUSE_MS) return
    const asked = request()
    if (!asked) return
    opened = performance.now()
    openItemMenu(asked)
  }
  const cancel = () => clearTimeout(timer)

  const undo = [
    on('pointerdown', ({ pointerType, clientX: x, clientY: y }) => {
      cancel()
      if (pointerType === 'mouse') return
      start = { x, y }
      timer = setTimeout(() => {
        // Its end must neither follow the link nor press the menu that has come up under the finger.
        dropPress()
        open()
      }, HOLD_MS)
    }),
    on('pointermove', ({ clientX, clientY }) => {
      if (Math.hypot(clientX - start.x, clientY - start.y) > STEADY_PX) cancel()
    }),
    on('pointerup', cancel),
    on('pointercancel', cancel),
    on('pointerleave', cancel),
    on('contextmenu', (event) => {
      event.preventDefault()
      open()
    }),
    on('keydown', (event) => {
      const { key, altKey, ctrlKey, metaKey, shiftKey } = event
      if (event.target !== element || altKey || ctrlKey || metaKey) return
      if (key !== 'ContextMenu' && (shiftKey || key.toLowerCase() !== 'm')) return
      event.preventDefault()
      open()
    }),
  ]

  function on<Name extends keyof HTMLElementEventMap>(name: Name, handle: (event: HTMLElementEventMap[Name]) => void) {
    element.addEventListener(name, handle)
    return () => element.removeEventListener(name, handle)
  }

  return {
    update(next) {
      request = next
    },
    destroy() {
      cancel()
      for (const stop of undo) stop()
    },
  }
}
