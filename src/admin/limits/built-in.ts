import type { MessageCatalogue } from '#core/i18n/catalogue.ts'
import { i18n, type Locale } from '#core/i18n/i18n.svelte.ts'

export type BuiltInTexts = Partial<Record<Locale, MessageCatalogue | undefined>>

/** The server's texts in both languages, whichever the interface speaks. One that does not arrive is left out. */
export async function loadBuiltInTexts(): Promise<BuiltInTexts> {
  const load = (lang: Locale) => i18n.catalogue(lang, 'server').catch(() => undefined)
  const [en, ru] = await Promise.all([load('en'), load('ru')])
  return { en, ru }
}
