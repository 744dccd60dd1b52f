import { mount, unmount } from 'svelte'
import TvSelect from './TvSelect.svelte'

let open: { list: HTMLSelectElement; close(): void } | undefined

export const isTvSelectOpen = (): boolean => open !== undefined

/** A list that the browser would open as its own pop-up, which no remote can use. */
export const isDropDown = (element: EventTarget | null): element is HTMLSelectElement =>
  element instanceof HTMLSelectElement && !element.multiple && element.size <= 1

const enabled = (list: HTMLSelectElement) => list.isConnected && !list.matches(':disabled')
const usable = (option: HTMLOptionElement) => !option.matches(':disabled') && !option.closest('[hidden]')

/** Offers the options of a drop-down list as buttons. */
export function openTvSelect(list: HTMLSelectElement): void {
  if (open || !enabled(list)) return
  const options = [...list.options].filter(usable).map((option) => ({ option, index: option.index }))
  if (options.length === 0) return
  const close = () => {
    open = undefined
    void unmount(popup)
  }
  const popup = mount(TvSelect, {
    target: document.body,
    props: {
      labels: options.map(({ option }) => option.label),
      current: options.findIndex(({ index }) => index === list.selectedIndex),
      onclose: close,
      onchoose(chosen: number) {
        close()
        const choice = options[chosen]
        if (choice) applySelectChoice(list, choice.option, choice.index)
      },
    },
  })
  open = { list, close }
}

/** The list has left the page, and what is open for it goes with it. */
export function closeTvSelect(list: Element): void {
  if (open?.list === list) open.close()
}

/** Chooses like a user of the browser's own list; a list that changed meanwhile stays as it is. */
export function applySelectChoice(list: HTMLSelectElement, option: HTMLOptionElement, index: number): void {
  if (!enabled(list) || list.options[index] !== option || !usable(option) || list.selectedIndex === index) return
  list.selectedIndex = index
  list.dispatchEvent(new Event('input', { bubbles: true, composed: true }))
  list.dispatchEvent(new Event('change', { bubbles: true }))
}
