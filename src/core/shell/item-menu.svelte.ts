import { viewer } from '../app/viewer.svelte.ts'
import type { ItemMenuRequest } from './menu-subject.ts'

class ItemMenuState {
  /** What the open menu acts on. */
  request = $state.raw<ItemMenuRequest>()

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

viewer.onChange(itemMenu.close)

export const openItemMenu = (request: ItemMenuRequest): void => {
  itemMenu.request = request
}
