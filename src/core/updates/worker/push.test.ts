/*
 * Follows a push message through its three steps: the path for its kind and reference, the system
 * notification made of its payload, and the page or window that a click leads to. Much of the
 * input is deliberately malformed, as a payload may be anything and must still give a usable title
 * and address. The worker's scope is a plain object here, so no service worker runs.
 */
import { describe, expect, it, vi } from 'vitest'
import { notificationPath } from './notification-path.ts'
import { notificationOf, openNotification } from './push.ts'
import type { WindowClient, WorkerScope } from './scope.ts'

const FILE = '01hv3k9zq8x7w6t5s4r3p2n1m0'

it.each([
  ['signin.new_device', undefined, '/settings/sessions'],
  ['update.available', undefined, '/admin?tab=updates'],
  ['update.something', undefined, '/admin?tab=updates'],
  ['update.', undefined, '/notifications'],
  ['download.file_ready', FILE, `/trip?file=${FILE}`],
  ['download.file_ready', FILE.slice(1), '/trip'],
  ['download.file_ready', FILE.replace('x', 'u'), '/trip'],
  ['request.available', 'tmdb:film/1', '/discover/title/tmdb%3Afilm%2F1'],
  ['request.available', '..', '/requests'],
  ['request.available', '', '/requests'],
  ['request.pending', 'ignored', '/requests?tab=approvals'],
  ['constructor', undefined, '/notifications'],
  [null, undefined, '/notifications'],
])('a notification of kind %s about %s leads to %s', (kind, ref, path) => {
  // An id with 25 characters, or with a "u", which the pattern leaves out, loses its `file`
  // parameter but still leads to the trip.
  expect(notificationPath(kind, ref)).toBe(path)
})

describe('a push message', () => {
  it('becomes a notification that a later one with its id replaces', () => {
    const payload = { id: '7', kind: 'request.available', title: 'Ready', body: 'Metropolis', ref: 'x', lang: 'en' }
    // `lang` only helps to choose a title, so it is not carried along; `id` serves as the tag and
    // is also kept in the data.
    expect(notificationOf(payload, [])).toEqual({
      title: 'Ready',
      options: { body: 'Metropolis', tag: '7', data: { id: '7', kind: 'request.available', ref: 'x' } },
    })
  })

  it.each([
    [{ lang: 'ru-RU' }, ['en'], 'Орван'],
    [{ lang: 'fr' }, ['de', 'en_GB', 'ru'], 'Orvan'],
    [{ title: 7 }, ['EN'], 'Orvan'],
    [undefined, [], 'Орван'],
    ['text', ['de'], 'Орван'],
  ])('without a title, %o for %o, is named %s', (payload, languages, title) => {
    // The payload's language is tried first, then the list in order: "fr" and "de" are unknown,
    // and "en_GB" is cut to "en". With no match the Russian name is used.
    expect(notificationOf(payload, languages)).toEqual({ title, options: { body: '', data: { id: '', kind: '' } } })
  })
})

describe('a click', () => {
  // The scope has a path of its own, so the notification's path must lose its leading slash to
  // resolve below `/media/` and not at the root.
  const scope = 'https://orvan.test/media/'
  const click = async (pages: Partial<WindowClient>[]) => {
    const openWindow = vi.fn(async () => {})
    const clients = { matchAll: async () => pages, openWindow }
    await openNotification({ clients, registration: { scope } } as unknown as WorkerScope, { kind: 'request.failed' })
    return openWindow
  }
  // Without `navigate` the client resembles a browser that cannot steer pages; focusing it is then
  // all that happens.
  const page = (url: string, navigate?: WindowClient['navigate']) => {
    const client: Partial<WindowClient> = {
      url,
      focus: async () => client as WindowClient,
      ...(navigate && { navigate }),
    }
    return client
  }

  it('leads a page of the application there', async () => {
    const navigate = vi.fn(async () => {})
    // The first page has the same origin but lies outside the scope, so it must be passed over.
    expect(await click([page('https://orvan.test/other/'), page(`${scope}home`, navigate)])).not.toHaveBeenCalled()
    expect(navigate).toHaveBeenCalledWith(`${scope}requests`)
  })

  it('opens a window when there is none that can be used', async () => {
    const refuses = async () => Promise.reject(new TypeError('not controlled'))
    expect(await click([page('https://orvan.test/other/')])).toHaveBeenCalledWith(`${scope}requests`)
    // The rejected `navigate` is caught, and the click still ends in a new window.
    expect(await click([page(`${scope}home`, refuses)])).toHaveBeenCalledWith(`${scope}requests`)
  })
})
