import { tick } from 'svelte'

/** Attached to a control that takes the place of the one that was pressed. */
export function takeFocus(element: HTMLElement): void {
  // By then the remote knows of it, too.
  void tick().then(() => element.focus())
}
