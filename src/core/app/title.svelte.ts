import { translate } from '../i18n/i18n.svelte.ts'

/** The page's title: what the screen asked for, unless something playing overrides it. */
export const documentTitle: { value: string; override?: string | undefined } = { value: '' }

export const withAppName = (title: string): string => `${title} — ${translate('app.name')}`

export function setDocumentTitle(text: string): void {
  documentTitle.value = text
  document.title = documentTitle.override ?? text
}

/** What the screen in view is called; empty while its texts are on their way. */
export const screenName = $state({ value: '' })

/** Names the screen in the page's title, and to those who are led to it without seeing its heading. */
export function nameScreen(name: string): void {
  screenName.value = name
  setDocumentTitle(withAppName(name))
}
