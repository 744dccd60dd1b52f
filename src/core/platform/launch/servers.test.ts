/*
 * Checks how a server is found from typed text, how the local list keeps its servers, when secrets
 * survive a change of address, and which messages the update status gives. The address checks run
 * against small fetch functions and the list against a map. The tests of secrets save servers
 * through the Android and macOS platforms and then count what is left in `host.secrets`.
 */
import { expect, test, vi } from 'vitest'
import { saveServer } from '../native/save-server.ts'
import { openAndroid, openMacos } from '../native/testing.ts'
import { addressOffer } from './address-offer.ts'
import { checkServer } from './check-server.ts'
import { localServerList, moveServer } from './servers.ts'
import { updateStatus } from './update-status.ts'

const orvan = async () => Response.json({ instance_id: 'one', version: '1.5.0' })

// A missing scheme becomes https, the scheme and host end in lower case, and slashes at the end
// go; a port and a path stay.
test.each([
  [' media.test ', 'https://media.test'],
  ['HTTPS://Media.test:8443/orvan//', 'https://media.test:8443/orvan'],
  ['http://localhost:3000/', 'http://localhost:3000'],
])('"%s" is checked as %s', async (text, root) => {
  const fetch = vi.fn(orvan)
  expect(await checkServer(text, fetch)).toEqual({ root, id: 'one', version: '1.5.0', name: new URL(root).host })
  expect(fetch).toHaveBeenCalledWith(`${root}/api/v1/meta`, expect.objectContaining({ credentials: 'omit' }))
})

test.each([
  ['media.test/orvan/film/7?from=home', 'https://media.test/orvan'],
  ['media.test/#main', 'https://media.test'],
])('"%s", copied from a browser, leads to %s', async (text, root) => {
  // Only the one root answers. The bare host and the deeper paths of the first row refuse, so
  // `checkServer` has to pick the success from among failures.
  const fetch = (url: string) => (url === `${root}/api/v1/meta` ? orvan() : Promise.reject(new TypeError('refused')))
  expect(await checkServer(text, fetch)).toMatchObject({ root })
})

// `orvan` would answer at any address, so these refusals must come from the text itself.
test.each(['', '/', 'https://', 'http://media.test', 'ftp://media.test', 'a:b@media.test'])(
  '"%s" is no address',
  (text) => expect(checkServer(text, orvan)).rejects.toMatchObject({ reason: 'address' }),
)

// An answer without usable metadata gives `not_orvan`, be it a 503 or JSON that lacks
// `instance_id`; a rejected fetch gives `unreachable`.
test.each([
  ['not_orvan', async () => new Response(null, { status: 503 })],
  ['not_orvan', async () => Response.json({ version: '1' })],
  ['unreachable', () => Promise.reject(new TypeError('refused'))],
])('a check ends as %s', (reason, fetch) => expect(checkServer('media.test', fetch)).rejects.toMatchObject({ reason }))

test('the local list has one current server, and keeps it when an unknown one is chosen', async () => {
  const kept = new Map<string, string | null | undefined>()
  const servers = localServerList({
    // Text that cannot be parsed must read as an empty list, or the first `save` would fail.
    get: (key) => kept.get(key) ?? 'not json',
    set: (key, text) => kept.set(key, text),
  })
  const current = async () => (await servers.list()).filter((server) => server.current).map(({ id }) => id)
  await servers.save('a', 'https://a.test/', 'a.test')
  expect(await servers.save('b', 'https://b.test/media/', 'b.test')).toMatchObject({ path: '/media' })
  // `select` throws before it writes, so `b`, made current by its `save`, stays current.
  await expect(servers.select('c')).rejects.toThrow('no server c')
  expect(await current()).toEqual(['b'])
  await servers.select('a')
  await servers.remove('b')
  expect(await servers.list()).toMatchObject([{ id: 'a', path: '/', current: true }])
})

// The last column is the name that the secrets are kept under: `current` on Android, the server's
// own id on macOS.
test.each([
  ['Android', openAndroid, 'current'],
  ['macOS', openMacos, 'one'],
])('on %s secrets follow an announced move, but no typed address', async (_, open, id) => {
  const { host, platform } = await open()
  const { servers } = platform
  const connect = (root: string) => saveServer(servers, platform, { id: 'one', root, name: '' })
  await connect('https://old.test')
  for (const name of ['refresh', 'device']) host.secrets.set(`${name}:${id}`, 'secret')

  // Saving the same address again is no move, so the secrets have to stay.
  await connect('https://old.test')
  for (const server of await servers.list()) {
    expect(await addressOffer(server, orvan)).toBeUndefined()
    await moveServer(servers, server, 'https://new.test')
  }
  expect(host.secrets.size).toBe(2)

  // The id is the same but the address was typed. While the secrets cannot be deleted the save
  // must fail and leave the old address, or they would end up belonging to the new one.
  host.refuse(host.kind === 'macos' ? 'secret_' : 'OrvanSecrets.delete', 'locked')
  await expect(connect('https://impostor.test')).rejects.toThrow()
  expect(await servers.list()).toMatchObject([{ origin: 'https://new.test' }])
  // Without a code the host stops refusing, and the same save now goes through and clears both
  // secrets.
  host.refuse(host.kind === 'macos' ? 'secret_' : 'OrvanSecrets.delete')
  await connect('https://impostor.test')
  expect(host.secrets.size).toBe(0)
})

// No server was saved before, yet a device key is there; the first save has to delete it.
test('the device key of a server that Android has forgotten does not go to the next one', async () => {
  const { host, platform } = await openAndroid()
  host.secrets.set('device:current', 'secret')
  await saveServer(platform.servers, platform, { id: 'two', root: 'https://next.test', name: '' })
  expect(host.secrets.size).toBe(0)
})

const available = { version: '2', url: '', inPlace: false }

// The rows follow the order of precedence: `undone` beats `checking`, that beats `available`, that
// beats `failed`, and that beats `checked`. The third row also gets the hint because `inPlace` is
// false.
test.each([
  [{ undone: { version: '2' }, checking: true, available }, ['undone']],
  [{ checking: true, available }, ['checking']],
  [{ available, failed: true }, ['available', 'downloadHint']],
  [{ failed: true, checked: true }, ['checkFailed']],
  [{ checked: true }, ['upToDate']],
  [{}, []],
])('the status of %o is %o', (state, names) => {
  const quiet = { checking: false, checked: false, failed: false, available: undefined, undone: undefined }
  expect(updateStatus({ ...quiet, ...state }).map(({ key }) => key.split('.').at(-1))).toEqual(names)
})
