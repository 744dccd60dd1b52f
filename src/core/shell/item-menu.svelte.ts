import { session } from '../app/session.svelte.ts'

class ItemMenuState {
  /** What the open menu acts on; the menu of the library knows its shape. */
  request = $state.raw<object>()

  close = (): void => {
    this.request = undefined
  }

  /** The menu could not be loaded: that is said for a while, unless another one is opened. */
  closeSoon = () => {
    const timer = setTimeout(this.close, 6000)
    return () => clearTimeout(timer)
  }
}

export const itemMenu = new ItemMenuState()

session.onEnd(itemMenu.close)

export const openItemMenu = (request: object): void => {
  itemMenu.request = request
}
