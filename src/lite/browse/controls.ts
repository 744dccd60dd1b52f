import { button } from '../dom.ts'
import type { BrowseContext } from './context.ts'

/** Lets the remote reach an element for as long as the context lives. */
export function reach<E extends HTMLElement>({ host, own }: BrowseContext, element: E, id: string): E {
  own(host.register(element, id))
  return element
}

export function initialFocus({ host }: BrowseContext, id: string): void {
  host.focus.remember('main', id)
  if (host.enter && !host.focus.goneOn) host.focus.focusItem(id)
}

/** For what is drawn in place of the focused control: it takes the focus however the screen was entered. */
export const entering = (ctx: BrowseContext): BrowseContext => ({ ...ctx, host: { ...ctx.host, enter: true } })

export interface Option {
  id: string
  label: string
  isOn(): boolean
  onPress(): void
}

/** Buttons that show which of them are on. */
export function optionButtons(ctx: BrowseContext, options: Option[]): HTMLButtonElement[] {
  const buttons = options.map(({ id, label, onPress }) => {
    const press = () => {
      onPress()
      refreshPressed()
    }
    return reach(ctx, button(label, press), id)
  })
  function refreshPressed(): void {
    for (const [n, { isOn }] of options.entries()) buttons[n]?.setAttribute('aria-pressed', String(isOn()))
  }
  refreshPressed()
  return buttons
}
