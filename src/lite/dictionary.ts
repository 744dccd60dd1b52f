export type Params = Record<string, string | number>

export interface Dictionaries<Key extends string> {
  en: Record<Key, string>
  ru: Record<Key, string>
}

/** A text with its `{name}` placeholders filled in; English for a language without a table. */
export function lookUp<Key extends string>(tables: Dictionaries<Key>, locale: string, key: Key, params: Params = {}) {
  const text = (locale === 'ru' ? tables.ru : tables.en)[key] ?? key
  return text.replace(/\{(\w+)\}/g, (_, name: string) => String(params[name]))
}
