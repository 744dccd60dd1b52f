/*
 * Settles which language the page speaks: an explicit choice wins, otherwise the browser's
 * languages are tried in order. The choice is kept in local storage, and `storedPreference` reads
 * back what `storePreference` wrote.
 */
import { local } from '../plain/storage.ts'
import type { Locale } from './format.ts'

export type Preference = 'system' | Locale

const LOCALE_KEY = 'orvan.locale'

const isLocale = (value: unknown): value is Locale => value === 'ru' || value === 'en'

/** The first of the preferred languages that the application speaks; Russian when there is none. */
export function resolveLocale(preference: Preference, languages: readonly string[]): Locale {
  if (isLocale(preference)) return preference
  return languages.map((tag) => tag.split(/[-_]/)[0]?.toLowerCase()).find(isLocale) ?? 'ru'
}

export const browserLanguages = () => (navigator.languages?.length ? navigator.languages : [navigator.language ?? ''])

/**
 * Anything stored that is not a known locale counts as 'system', so a stale value does no harm.
 */
export function storedPreference(): Preference {
  const stored = local.get(LOCALE_KEY)
  return isLocale(stored) ? stored : 'system'
}

/**
 * 'system' is written as null, which reads back as 'system'.
 */
export const storePreference = (value: Preference): void => local.set(LOCALE_KEY, value === 'system' ? null : value)
