import type { Page } from 'playwright-core'
import { rawKeys } from '../places/inspect.ts'

/** Marks what can be pressed in the uppermost dialog, else on the page, and names it. */
export const pressable = (page: Page) =>
  page.evaluate(() => {
    const scope = [...document.querySelectorAll('dialog[open]')].at(-1) ?? document.body
    const all = scope.querySelectorAll<HTMLElement>('a[href], button, input, select, textarea, summary, [role=button]')
    return [...all].flatMap((each, at) => {
      each.dataset.at = `${at}`
      const name = (each.ariaLabel || each.innerText || each.getAttribute('name') || '').trim().replace(/\s+/g, ' ')
      const usable = each.checkVisibility() && !each.matches(':disabled, [aria-disabled=true]')
      return usable ? [{ at, name: name.slice(0, 50), typing: each.matches('input, textarea') }] : []
    })
  })

/** What of the page tells how it is. */
export const lookAt = (page: Page) =>
  page.evaluate(() => {
    const text = document.body.innerText
    const busy = [...document.querySelectorAll('[aria-busy=true]')].find((each) => each.checkVisibility())
    return {
      text,
      broken: text.trim() === '' || /screen could not be shown|Не удалось показать этот экран/.test(text),
      excess: document.documentElement.scrollWidth - document.documentElement.clientWidth,
      busy: busy?.outerHTML.slice(0, 160),
      dialogs: document.querySelectorAll('dialog[open]').length,
      unfocused: document.activeElement === document.body,
    }
  })

type Look = Awaited<ReturnType<typeof lookAt>>

/** What must never be seen, whatever the server does. */
export function faultsOf({ text, excess }: Look): string[] {
  return [
    ...rawKeys(text).map((key) => `shows the raw key ${key}`),
    ...(excess > 0 ? [`is ${excess} px too wide`] : []),
  ]
}
