/*
 * Drives the one shared `i18n` object in a browser, with real catalogue files unless `fetch` is
 * mocked. Its locale and loaded namespaces carry over from test to test, so order matters. Each
 * test of a failing load uses a namespace that no earlier test has asked for, and tests that
 * switch the language end in English, which the later ones expect.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { hasMessage, i18n, translate, translateServer } from './i18n.svelte.ts'
import { resolveLocale } from './locale.ts'

// Only the part before `-` or `_` counts, so "en_GB" is English; with neither language in the list
// the answer is Russian.
test.each([
  ['system', ['de-DE', 'ru-RU'], 'ru'],
  ['system', ['de', 'fr'], 'ru'],
  ['system', ['en_GB'], 'en'],
  ['en', ['ru'], 'en'],
] as const)('%s with %j speaks %s', (preference, languages, locale) => {
  expect(resolveLocale(preference, languages)).toBe(locale)
})

test('texts arrive by namespace, and a language switch brings all of them at once', async () => {
  expect(await i18n.ready()).toBe(true)
  expect(translate('crash.retry')).toBe('Try again')
  expect(hasMessage('error.field.required')).toBe(false)
  await i18n.ensure('server')
  expect(translate('error.field.required')).toBe('Required.')

  const late = i18n.setPreference('ru')
  // The old texts stay until the core and all wanted namespaces have arrived in Russian.
  expect(translate('crash.retry')).toBe('Try again')
  await late
  expect(i18n.isReady('server')).toBe(true)
  expect([translate('crash.retry'), translate('error.field.required')]).not.toContain('Try again')
  expect(localStorage.getItem('orvan.locale')).toBe('ru')

  // The latest choice wins, whichever arrives last.
  void i18n.setPreference('ru')
  // Russian is in force here. The first 'en' finds a newer choice once its texts are there and
  // gives up, 'ru' has nothing to load, and the last 'en' is applied.
  await Promise.all([i18n.setPreference('en'), i18n.setPreference('ru'), i18n.setPreference('en')])
  expect(i18n.locale).toBe('en')
})

test('a text that could not be fetched is asked for again', async () => {
  // Only the first call fails; the next goes to the real `fetch`. It happens at all because a
  // failed piece is dropped from the cache.
  const fetch = vi.spyOn(globalThis, 'fetch').mockRejectedValueOnce(new TypeError('gone'))
  await expect(i18n.ensure('search')).rejects.toThrow('gone')
  expect(i18n.isReady('search')).toBe(false)
  await i18n.ensure('search')
  expect(i18n.isReady('search')).toBe(true)
  expect(fetch).toHaveBeenCalledTimes(2)
})

test('a text that a view waits for is asked for until it is there, however many views wait', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  onTestFinished(() => void vi.useRealTimers())
  vi.spyOn(console, 'error').mockReturnValue()
  const fetch = vi.spyOn(globalThis, 'fetch').mockRejectedValueOnce(new TypeError('gone'))
  i18n.want('music')
  i18n.want('music')
  // The second `want` finds the namespace pending and starts nothing, so a single retry is
  // waiting.
  await expect.poll(() => vi.getTimerCount()).toBe(1)
  vi.advanceTimersByTime(1000)
  await expect.poll(() => i18n.isReady('music')).toBe(true)
  // One failed call and one that succeeded, for both views together.
  expect(fetch.mock.calls.filter(([address]) => /music/.test(`${address}`))).toHaveLength(2)
})

test('the language stays while texts in use are missing in the new one', async () => {
  vi.spyOn(console, 'error').mockReturnValue()
  await i18n.ensure('account')
  const signOut = translate('auth.account.signOut')
  const fetch = vi.spyOn(globalThis, 'fetch').mockRejectedValue(new TypeError('gone'))
  await i18n.setPreference('ru')
  // The preference was set to Russian at once and has to be taken back along with the failed
  // switch.
  expect([i18n.locale, i18n.preference, translate('auth.account.signOut')]).toEqual(['en', 'en', signOut])

  fetch.mockRestore()
  await i18n.setPreference('ru')
  expect([i18n.locale, i18n.isReady('account')]).toEqual(['ru', true])
  // Back to English for the test that follows.
  await i18n.setPreference('en')
})

test('the server’s own words win over the catalogue in their language only', async () => {
  await i18n.ensure('server')
  const params = { message_en: 'At most {limit} at once.', limit: 3 }
  expect(translateServer('error.not_found', params)).toBe('At most 3 at once.')
  expect(translateServer('error.not_found', { message_ru: 'Нет', limit: 3 })).toBe('Not found.')
})
