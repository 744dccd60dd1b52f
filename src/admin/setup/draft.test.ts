/*
 * Tests the setup flow without a browser: how the server's state fills a draft, how a draft
 * becomes request bodies, what validation reports and which page the guard lets through. Several
 * tests go the whole way round, from server state through hydrateDraft to a body, since a value
 * can get lost or rounded in either direction.
 */
import { expect, test } from 'vitest'
import { GIB } from '../amounts.ts'
import { connectionBody, emailBody, googleBody, hardwareBody, storageBody } from './bodies.ts'
import { hydrateDraft, newSetupDraft } from './draft.ts'
import { isOptional, pageAt, setupGuard } from './flow.ts'
import { validateAdmin } from './problems.ts'
import type { SetupState } from './records.ts'

const unset = { api_key_set: false, password_set: false }

/**
 * hydrateDraft changes the draft in place, so it is returned for convenience. Each call gets a new
 * draft unless the test brings one that already holds typed values.
 */
function hydrated(state: Partial<SetupState>, draft = newSetupDraft()) {
  hydrateDraft(draft, { completed: false, admin_created: true, steps: [], ...state })
  return draft
}

test('a download client that was left out of a saved step counts as not used', () => {
  const client = { service: 'download_client', ...unset } as const
  // No service has a mode here, so the step was never saved and the default stands.
  expect(hydrated({ services: [client] }).services.download_client.mode).toBe('bundled')
  // The engine's mode shows that the step was saved. Only then does a missing mode mean 'none',
  // and only for the download client; radarr cannot be done without and stays bundled.
  const { services } = hydrated({
    services: [client, { service: 'radarr', ...unset }, { service: 'engine', mode: 'existing', ...unset }],
  })
  expect([services.download_client.mode, services.radarr.mode]).toEqual(['none', 'bundled'])
})

test('what the server holds fills the draft, and leaves typed secrets and default folders alone', () => {
  const typed = newSetupDraft()
  typed.email.password = 'typed'
  const draft = hydrated(
    {
      libraries: [],
      storage: {
        locations: [{ kind: 'database', path: '/db', cap_bytes: 3.6 * GIB }],
        retention: { offline_unused_days: 0 },
      },
      email: { provider: 'postmark', port: 465, secret_set: true },
    },
    typed,
  )
  // An empty list from the server does not clear the three default folders.
  expect(draft.libraries.map(({ path }) => path)).toEqual(['/media/movies', '/media/series', '/media/music'])
  // Postmark is a provider the draft does not take over, so it becomes 'none'. The port turns into
  // text for its field, and security keeps its default because the server sent none.
  expect(draft.email).toMatchObject({ provider: 'none', port: '465', password: 'typed', security: 'starttls' })
  // The draft holds whole GiB, so a cap of 3.6 comes back as 4.
  expect(storageBody(draft).locations[3]).toEqual({ kind: 'database', path: '/db', cap_bytes: 4 * GIB })
  // Zero is a real setting here and must not be mistaken for a missing one.
  expect(storageBody(draft).retention).toEqual({ offline_unused_days: 0 })
})

test('a body carries a secret as typed, and only one that was typed for its mode', () => {
  const { services, google } = newSetupDraft()
  // The blank user name and the padded address show what gets trimmed; the secrets added below
  // have blanks that must survive.
  const own = { ...services.radarr, mode: 'existing', url: ' http://a ', username: ' ' } as const
  expect(connectionBody('radarr', own)).toEqual({ mode: 'existing', url: 'http://a' })
  const secrets = { ...own, apiKey: ' k ', password: ' p ' }
  expect(connectionBody('radarr', secrets)).toEqual({ mode: 'existing', url: 'http://a', api_key: ' k ' })
  expect(connectionBody('download_client', secrets)).toEqual({ mode: 'existing', url: 'http://a', password: ' p ' })
  expect(connectionBody('radarr', { ...secrets, mode: 'bundled' })).toEqual({ mode: 'bundled' })
  // A new draft has Google turned off, so the ID and the secret stay behind.
  expect(googleBody({ ...google, clientId: 'id', clientSecret: 's' })).toEqual({ enabled: false })
  expect(hardwareBody({ acceleration: 'videotoolbox', device: '0' })).toEqual({ acceleration: 'videotoolbox' })
  expect(hardwareBody({ acceleration: 'vaapi', device: ' ' })).toEqual({ acceleration: 'vaapi' })
})

test.each([
  ['smtp', 587],
  ['0', 587],
  [' 465', 465],
  ['25abc', 25],
])('the port "%s" is sent as %i', (port, sent) => {
  expect(emailBody({ ...newSetupDraft().email, provider: 'smtp', port }).port).toBe(sent)
})

test('the administrator is told of all mistakes at once', () => {
  const wrong = { displayName: ' ', email: 'a@b', password: '1234567', confirm: '' }
  // Seven characters are too few for a password. The keys are sorted because their order is not
  // what is tested.
  expect(Object.keys(validateAdmin(wrong)).sort()).toEqual(['/confirm', '/display_name', '/email', '/password'])
  // The trailing blank counts as the eighth character of the password, while the blanks around the
  // address are ignored.
  expect(validateAdmin({ displayName: 'A', email: ' a@b.c.d ', password: '1234567 ', confirm: '1234567 ' })).toEqual({})
})

// The token comes before all else, then the administrator. Once both are settled, the pages for
// them and the bare path lead to the services, and a later page such as tmdb opens directly.
test.each([
  ['/setup/summary', false, false, 'token'],
  ['/setup', true, false, 'admin'],
  ['/setup/storage', true, false, 'admin'],
  ['/setup/tmdb', false, true, 'token'],
  ['/setup', true, true, 'services'],
  ['/setup/admin', true, true, 'services'],
  ['/setup/token', true, true, 'services'],
  ['/setup/tmdb', true, true, 'tmdb'],
])('%s (accepted: %s, administrator: %s) shows %s', (path, accepted, admin, page) => {
  expect(setupGuard(pageAt(path), accepted, admin)).toBe(page)
})

test('the server decides which steps may be skipped, but never the first or the last', () => {
  const steps = ['admin', 'services', 'storage', 'email', 'tmdb'] as const
  // The entry for admin says it may be skipped, and is overruled. Services and tmdb have no entry
  // at all: the first stays required, the second is optional.
  const entries: SetupState['steps'] = [
    { step: 'admin', required: false },
    { step: 'storage', required: false },
    { step: 'email', required: true },
  ]
  expect(steps.filter((step) => isOptional(step, entries))).toEqual(['storage', 'tmdb'])
})
