/*
 * Drives the setup store without its page, against a table of canned answers, and checks where the
 * wizard stands, what it sent and what it tells the user. Nearly everything goes through open,
 * which loads a fresh store and hands back the table, so that a test can change an answer halfway
 * and play a restart, a failure or a second device. The session storage, the setup gate and the
 * router outlive a store, so what a test needs of them is set before the store is made.
 */
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest'
import { router } from '#core/app/router.svelte.ts'
import { setupGate } from '#core/boot/setup-gate.svelte.ts'
import { i18n, say } from '#core/i18n/i18n.svelte.ts'
import { features } from '#core/shell/features.ts'
import { answerApi, refusal, type Sent } from '#core/testing/api.ts'
import { deferred } from '#core/testing/deferred.ts'
import { serviceIds } from '../services/tables.ts'
import { SetupStore } from './store.svelte.ts'
import { summaryOf } from './summary.ts'

type Answers = Parameters<typeof answerApi>[0]

/**
 * The three stages of GET /setup. The presence of services, even as an empty list, marks a caller
 * whom the server accepts; a stranger gets none.
 */
const stranger = { completed: false, admin_created: false, steps: [] }
const accepted = { ...stranger, services: [] }
const underWay = { ...accepted, admin_created: true }
const passed = { ok: true, reason: 'ok' }
/**
 * Answers by the header alone, so a token counts as right only if it was really sent, and sent
 * trimmed.
 */
const byToken = ({ headers }: Sent) => (headers.get('X-Setup-Token') === 'right' ? accepted : stranger)

/**
 * The answer of a server that refuses one field of a body; field is the path that the slots in
 * problems.ts take apart.
 */
const refusedField = (field: string, code: string) =>
  Response.json(
    { code: 'validation_failed', message_key: 'error.validation_failed', request_id: 'r', fields: [{ field, code }] },
    { status: 422 },
  )

/**
 * Starts a wizard at the given address. By default the administrator exists and each service can
 * be saved; answers override single entries, because they are spread last.
 */
async function open(answers: Answers = {}, path = '/setup') {
  const table: Answers = {
    'GET /setup': underWay,
    'GET /me': () => refusal(401, 'unauthorized'),
    ...Object.fromEntries(serviceIds.map((id) => [`PUT /setup/services/${id}`, { api_key_set: true }])),
    ...answers,
  }
  const sent = answerApi(table)
  router.go(path, true)
  const wizard = new SetupStore()
  await wizard.opening.load()
  // Nobody else sets this server up.
  if (typeof table['GET /setup'] !== 'function') table['GET /setup'] = () => new Response(null, { status: 304 })
  const calls = () => {
    // Empties the log, so each call tells only what was sent since the one before. Reads of the
    // state are left out, since the store makes them on its own.
    const all = sent.splice(0).map(({ call }) => call)
    return all.filter((call) => call !== 'GET /setup')
  }
  // Throws away the requests of the opening, so a test sees only what it causes itself.
  calls()
  // Computes the summary anew at each call, so a row shows the forms as they are at that moment.
  const row = (step: string) => summaryOf(wizard.forms).rows.find((each) => each.step === step)
  return { wizard, draft: wizard.forms.draft, table, sent, calls, row }
}

// These are shared by the whole page and would carry over from one test into the next.
beforeEach(async () => {
  sessionStorage.clear()
  setupGate.status = 'incomplete'
  setupGate.finishing = false
  // The dialog that asks for a proof is cancelled.
  features.stepUp = async () => ({ retry: async (answer) => answer })
  await i18n.ready()
  await i18n.ensure('setup', 'server')
})

// One test fakes the timers, and the others wait in real time.
afterEach(() => void vi.useRealTimers())

describe('the token', () => {
  test('counts only once the server has accepted it', async () => {
    const { wizard, table } = await open({ 'GET /setup': byToken })
    const answer = deferred<Response>()
    // Holds the answer back, to show that the wizard stays on the token page until the server has
    // spoken.
    table['GET /setup'] = () => answer.promise
    const trying = wizard.submitToken('right')
    expect(wizard.segment).toBe('token')
    answer.resolve(refusal(500, 'internal'))
    await trying
    // A failing server says nothing about the token, so the banner tells of the failure and the
    // token is not called wrong.
    expect(wizard).toMatchObject({ segment: 'token', tokenRejected: false, banner: { key: 'error.internal' } })

    table['GET /setup'] = byToken
    await wizard.submitToken('other')
    expect(wizard).toMatchObject({ segment: 'token', tokenRejected: true, banner: undefined })
    expect(sessionStorage.getItem('orvan.setupToken')).toBeNull()

    await wizard.submitToken(' right ')
    // The blanks around the token are gone in the storage as well. The state has no administrator
    // yet, so the wizard goes on to that step.
    expect([wizard.segment, sessionStorage.getItem('orvan.setupToken')]).toEqual(['admin', 'right'])
  })

  // Neither text makes a usable header: the first is empty once trimmed, and the second has
  // letters beyond code 255, the highest that a header value can hold.
  test.each(['  ', 'ключ'])('"%s" is rejected without asking', async (text) => {
    const { wizard, calls } = await open({ 'GET /setup': byToken })
    await wizard.submitToken(text)
    expect([wizard.tokenRejected, wizard.banner, calls()]).toEqual([true, undefined, []])
  })

  test('from before a restart is dropped, but not because the server failed', async () => {
    sessionStorage.setItem('orvan.setupToken', 'earlier')
    // The first store meets a failing server and keeps the token. The second reads the same
    // storage, gets a stranger's answer and drops it.
    const failed = await open({ 'GET /setup': () => refusal(500, 'internal') })
    expect([failed.wizard.token, failed.wizard.opening.failed]).toEqual(['earlier', true])
    failed.table['GET /setup'] = byToken
    const wizard = new SetupStore()
    await wizard.opening.load()
    expect([wizard.segment, wizard.tokenRejected, sessionStorage.length]).toEqual(['token', true, 0])
  })

  test('is asked for on another device, and again after a restart, and leads back to the step', async () => {
    // The token that the server takes at present. Changing it later plays a restart, after which
    // the old token is worth nothing.
    let valid = 'right'
    const taken = ({ headers }: Sent) => headers.get('X-Setup-Token') === valid
    const { wizard, draft, sent } = await open(
      {
        'GET /setup': (request: Sent) => ({ ...(taken(request) ? accepted : stranger), admin_created: true }),
        'PUT /setup/tmdb': (request: Sent) => (taken(request) ? {} : refusal(401, 'unauthorized')),
      },
      '/setup/tmdb',
    )
    // No token was stored, so there is none to reject: the page asks without a complaint.
    expect([wizard.segment, wizard.tokenRejected]).toEqual(['token', false])
    router.go('/setup', true)
    await wizard.submitToken('right')
    expect(wizard.segment).toBe('tmdb')

    valid = 'new'
    draft.tmdb.apiKey = 'key'
    expect(await wizard.save('tmdb')).toBe(false)
    expect([wizard.segment, wizard.tokenRejected]).toEqual(['token', true])
    await wizard.submitToken('new')
    expect([wizard.segment, await wizard.save('tmdb')]).toEqual(['tmdb', true])
    // The key that was typed before the refusal is still in the draft and goes out with the new
    // token.
    expect(sent.at(-1)).toMatchObject({ call: 'PUT /setup/tmdb', body: { api_key: 'key' } })
  })

  test('that cannot be sent for want of a network fails at once', async () => {
    const { wizard, table } = await open({ 'GET /setup': byToken })
    table['GET /setup'] = () => Promise.reject(new TypeError('no network'))
    dispatchEvent(new Event('offline'))
    await wizard.submitToken('right')
    // Undoes the offline event, so that the tests after this one do not start without a network.
    dispatchEvent(new Event('online'))
    expect(wizard).toMatchObject({ segment: 'token', busy: undefined, banner: { key: 'error.network' } })
  })
})

describe('the administrator step', () => {
  async function typeAdmin(created: Answers[string]) {
    sessionStorage.setItem('orvan.setupToken', 'right')
    const opened = await open({ 'GET /setup': byToken, 'POST /setup/admin': created })
    // The blank before the address is deliberate: the tests below expect the address without it.
    opened.draft.admin = { displayName: 'A', email: ' a@b.c', password: 'long enough', confirm: 'long enough' }
    return opened
  }

  test('goes on when the state cannot be read afterwards', async () => {
    const { wizard, draft, table } = await typeAdmin({})
    // The account is made, but the read that follows fails. That must not hold the wizard on the
    // step, and the password must be gone from the draft.
    table['GET /setup'] = () => refusal(500, 'internal')
    expect(await wizard.save('admin')).toBe(true)
    expect([wizard.segment, draft.admin.password, draft.email.testTo]).toEqual(['services', '', 'a@b.c'])
  })

  test('keeps the address when the server turns out to have made the account', async () => {
    // The 500 leaves open whether the account was made, so the forms remember what was asked for.
    // The later state says that it exists, and the remembered address fills the summary.
    const { wizard, table, row } = await typeAdmin(() => refusal(500, 'internal'))
    await wizard.save('admin')
    table['GET /setup'] = underWay
    await wizard.opening.load()
    expect([wizard.segment, row('admin')?.detail]).toEqual(['services', 'a@b.c'])
  })

  // The first try loses its answer, and the second is told that the account exists. With equal
  // values it was this wizard's own doing, so there is no banner and the address is kept. With
  // another password the account may not have the one typed last, so the error is shown and no
  // address is claimed.
  test.each([
    ['the same', 'long enough', undefined, 'a@b.c'],
    ['another', 'thought better', 'error.admin_exists', ''],
  ])('goes on after a lost answer, and is true about %s password', async (_, password, banner, email) => {
    const { wizard, draft, table } = await typeAdmin(() => refusal(500, 'internal'))
    expect(await wizard.save('admin')).toBe(false)
    Object.assign(table, { 'POST /setup/admin': () => refusal(409, 'admin_exists'), 'GET /setup': underWay })
    Object.assign(draft.admin, { password, confirm: password })
    await wizard.save('admin')
    expect([wizard.segment, wizard.banner?.key, draft.admin.email]).toEqual(['services', banner, email])
  })
})

test('a save without a fresh proof says so on its own page only', async () => {
  // The cancelled proof from beforeEach hands the 403 straight back, so the save ends with it. The
  // typed key has to survive.
  const { wizard, draft } = await open({ 'PUT /setup/tmdb': () => refusal(403, 'step_up_required') }, '/setup/tmdb')
  draft.tmdb.apiKey = 'key'
  expect(await wizard.save('tmdb')).toBe(false)
  expect([wizard.banner?.key, draft.tmdb.apiKey]).toEqual(['error.step_up_required', 'key'])
  router.go('/setup/email')
  expect(wizard.banner).toBeUndefined()
})

describe('the services', () => {
  const puts = (ids: readonly string[]) => ids.map((id) => `PUT /setup/services/${id}`)

  test('are sent in order up to the first failure, and after that only when changed', async () => {
    const { wizard, table, calls } = await open({
      'PUT /setup/services/requests': () => refusedField('/url', 'invalid'),
    })
    const saving = wizard.save('services')
    // Read before the first answer can arrive, so the flag has to be set as soon as the save
    // begins.
    expect(wizard.saving).toBe(true)
    expect(await saving).toBe(false)
    // The refused service is the third in serviceIds, so three requests go out and the rest wait.
    // The next save starts again at index 2, because the first two are stored by then, and a third
    // save has nothing left to send.
    expect(calls()).toEqual(puts(serviceIds.slice(0, 3)))
    expect([Object.keys(wizard.problems), wizard.banner?.key]).toEqual([['requests:/url'], 'setup.fixFields'])

    table['PUT /setup/services/requests'] = {}
    await wizard.save('services')
    expect(calls()).toEqual(puts(serviceIds.slice(2)))
    expect([await wizard.save('services'), calls()]).toEqual([true, []])
  })

  test('keep a passed check through their save, and lose it with an edit', async () => {
    const { wizard, draft, row } = await open({ 'POST /setup/services/radarr/test': passed })
    Object.assign(draft.services.radarr, { mode: 'existing', url: 'http://a', apiKey: 'key' })
    await wizard.checkService('radarr')
    await wizard.save('services')
    // Saving empties the key field, which would outdate the check if the forms did not carry its
    // result through that change.
    expect([draft.services.radarr.apiKey, row('services')?.pill?.tone]).toEqual(['', 'ok'])

    draft.services.radarr.apiKey = 'another'
    expect(summaryOf(wizard.forms).attention).toEqual(['radarr'])
    await wizard.save('services')
    // The new key is saved but was not tested, so the earlier pass no longer counts for it.
    expect(row('services')?.pill?.tone).toBe('warn')
  })

  test('that were saved are checked without being asked for', async () => {
    const services = [{ service: 'radarr', mode: 'existing', url: 'http://a' }]
    const { row } = await open({ 'GET /setup': { ...underWay, services }, 'POST /setup/services/radarr/test': passed })
    // The check starts by itself while the state is taken in, and nothing here can await it, hence
    // the poll.
    await expect.poll(() => row('services')?.pill?.tone).toBe('ok')
  })

  test('keep a newer result when an older check answers late', async () => {
    const late = deferred<object>()
    const answers = [late.promise, passed]
    const { wizard, sent } = await open({ 'POST /setup/services/radarr/test': () => answers.shift() })
    const older = wizard.forms.testService('radarr')
    // Waits until the first request is out, so that it takes the late answer and the next one
    // takes the passed check.
    await expect.poll(() => sent).toHaveLength(1)
    await wizard.checkService('radarr')
    // The older check now reports a failure, which must not replace the result of the newer one.
    late.resolve({ ok: false })
    await older
    expect(wizard.forms.checks.radarr.value?.outcome).toBe('ok')
  })
})

describe('on a second device', () => {
  const radarr = { service: 'radarr', mode: 'existing', url: 'http://theirs', api_key_set: true }
  // The state after the first device has saved: radarr is its own, the other services are bundled,
  // and it has one folder and a mail provider with a secret.
  const theirs = {
    ...underWay,
    services: [radarr, ...serviceIds.filter((id) => id !== 'radarr').map((service) => ({ service, mode: 'bundled' }))],
    libraries: [{ kind: 'movies', path: '/theirs' }],
    email: { provider: 'resend', from: 'theirs@orvan.test', secret_set: true },
  }

  test('a save sends what was changed here, on top of what the first has saved', async () => {
    const { wizard, draft, table, sent, calls } = await open({
      'PUT /setup/libraries': { items: [] },
      'PUT /setup/email': {},
    })
    Object.assign(draft.services.sonarr, { mode: 'existing', url: 'http://mine' })
    table['GET /setup'] = theirs
    await wizard.save('services')
    // The save takes in the new state first. After that the form differs from the server only in
    // sonarr, so radarr and the bundled ones are not sent again.
    expect(calls().filter((call) => call.startsWith('PUT'))).toEqual(['PUT /setup/services/sonarr'])
    await wizard.save('libraries')
    await wizard.save('email')
    // The log was emptied by calls above, so only the bodies of the last two saves are left;
    // requests without a body drop out.
    expect(sent.flatMap(({ body }) => body ?? [])).toEqual([
      { items: [{ kind: 'movies', path: '/theirs', name: 'Films' }] },
      { provider: 'resend', from: 'theirs@orvan.test' },
    ])
  })

  test('an untouched step follows the first, and a typed one and its focus stay', async () => {
    const { wizard, draft, table } = await open({ 'PUT /setup/tmdb': {} }, '/setup/libraries')
    const [row] = draft.libraries
    draft.email.from = 'mine@orvan.test'
    table['GET /setup'] = theirs
    wizard.catchUp()
    // The path comes from the other device, but the id is that of the row that stood there before,
    // which keeps the focus in place.
    await expect.poll(() => draft.libraries).toEqual([{ id: row?.id, kind: 'movies', path: '/theirs' }])
    // The merge goes field by field: the provider was untouched here and follows, while the typed
    // sender stays.
    expect(draft.email).toMatchObject({ provider: 'resend', from: 'mine@orvan.test' })
  })

  test('a changed folder joins the one that the first has changed', async () => {
    const { wizard, draft, table, sent } = await open({ 'PUT /setup/libraries': { items: [] } }, '/setup/libraries')
    // Copies, taken before the edit below, so that the other device's state still has the old path
    // of the series.
    const [films, series, music] = draft.libraries.map(({ kind, path }) => ({ kind, path }))
    Object.assign(draft.libraries[1] ?? {}, { path: '/mine' })
    table['GET /setup'] = { ...underWay, libraries: [{ ...films, path: '/theirs' }, series, music] }
    await wizard.save('libraries')
    const body = sent.find(({ call }) => call === 'PUT /setup/libraries')?.body
    // The edited row and the untouched music stay in their order. The old films row goes, because
    // the other device replaced it, and its new folder is added at the end.
    const items = [
      { kind: 'series', path: '/mine' },
      { kind: 'music', path: music?.path },
      { kind: 'movies', path: '/theirs' },
    ]
    expect(body).toMatchObject({ items })
  })

  test('an answer from before a save undoes nothing of it', async () => {
    const { wizard, draft, table, sent } = await open({ 'PUT /setup/storage': { locations: [] } }, '/setup/storage')
    // A read that starts before the save and answers after it. Its 30 days are out of date by then
    // and must not replace the 90 that were saved.
    const late = deferred<object>()
    table['GET /setup'] = () => late.promise
    wizard.catchUp()
    await expect.poll(() => sent).toHaveLength(1)
    table['GET /setup'] = underWay
    draft.retentionDays = 90
    await wizard.save('storage')
    late.resolve({ ...underWay, storage: { locations: [], retention: { offline_unused_days: 30 } } })
    // A request that is sent now is answered after it.
    await wizard.loadHardware()
    expect(draft.retentionDays).toBe(90)
  })

  test('that finishes the setup, nothing is saved any more', async () => {
    const { wizard, draft, table, calls } = await open({ 'PUT /setup/tmdb': {} }, '/setup/tmdb')
    draft.tmdb.apiKey = 'key'
    // The save learns from the state that the setup is over, so it gives up before any PUT and the
    // gate opens.
    table['GET /setup'] = { ...underWay, completed: true }
    expect(await wizard.save('tmdb')).toBe(false)
    expect([calls().filter((call) => call.startsWith('PUT')), setupGate.open]).toEqual([[], true])
  })
})

test('a refused folder is found among those that were sent', async () => {
  const { wizard, draft } = await open({ 'PUT /setup/libraries': () => refusedField('/items/1/path', 'not_found') })
  // The films row gets a blank path and is not sent, so the body holds series and music. Index 1
  // is therefore music, though it stands third on the screen.
  const [films, , music] = draft.libraries
  Object.assign(films ?? {}, { path: ' ' })
  await wizard.save('libraries')
  expect(wizard.problems).toEqual({ [`folder:${music?.id}`]: { key: 'error.field.path_not_found' } })
})

// Only '/device' has a field that can be marked, so the banner points to it. The other two paths
// have no slot, and their own message becomes the banner, or the refusal would go unseen.
test.each([
  ['hardware', '/acceleration', 'error.field.invalid', []],
  ['hardware', '/device', 'setup.fixFields', ['/device']],
  ['storage', '/retention/offline_unused_days', 'error.field.invalid', []],
] as const)('on %s a refused %s says %s', async (step, field, banner, marked) => {
  const { wizard } = await open({ [`PUT /setup/${step}`]: () => refusedField(field, 'invalid') }, `/setup/${step}`)
  await wizard.save(step)
  expect([wizard.banner?.key, Object.keys(wizard.problems)]).toEqual([banner, marked])
})

// The requests tell the cases apart. A usable device is sent on both presses. An unverified one
// stops the first press, and the second goes on without a request. One that cannot be reached is
// sent twice and stops both.
test.each([
  ['usable', [true, true], 2],
  ['unverified', [false, true], 1],
  ['not_reachable', [false, false], 2],
])('a device that is %s lets two presses of Next go on: %j', async (status, results, requests) => {
  const { wizard, calls } = await open({ 'PUT /setup/hardware': { check: { status } } })
  wizard.forms.chooseAcceleration('nvenc')
  expect([await wizard.save('hardware'), await wizard.save('hardware')]).toEqual(results)
  expect(calls()).toHaveLength(requests)
})

test('a mail secret counts as saved only when it was sent, and only for its provider', async () => {
  const { wizard, draft } = await open({ 'PUT /setup/email': {} })
  const { email } = draft
  const savedFor = (provider: typeof email.provider) => {
    email.provider = provider
    return wizard.forms.mailSecretSet
  }
  // The provider is still 'none', so the key is not part of what is sent and no secret may be
  // counted.
  email.apiKey = 'never sent'
  await wizard.save('email')
  expect(savedFor('resend')).toBe(false)
  email.apiKey = 'sent'
  await wizard.save('email')
  // The second save has an empty key field, which keeps the secret that the server holds, so the
  // flag must stay true.
  await wizard.save('email')
  expect([savedFor('resend'), savedFor('smtp')]).toEqual([true, false])
})

test('a test message needs an address and saved settings', async () => {
  const { wizard, draft, table, calls } = await open({ 'POST /setup/email/test': passed })
  Object.assign(draft.email, { provider: 'resend', apiKey: 'key', testTo: 'nobody' })
  await wizard.testEmail()
  expect([Object.keys(wizard.problems), calls()]).toEqual([['/to'], []])
  draft.email.testTo = 'a@b.c'
  await wizard.testEmail()
  // The table has no answer for the save yet, so it fails and the test message is not asked for:
  // it would go out with settings that the server does not have.
  expect(calls()).toEqual(['PUT /setup/email'])
  table['PUT /setup/email'] = {}
  await wizard.testEmail()
  expect(wizard.forms.emailCheck.value?.ok).toBe(true)
})

test('the summary tells what was saved, not what was typed', async () => {
  const { wizard, draft, row } = await open({ 'PUT /setup/tmdb': {}, 'POST /setup/services/radarr/test': passed })
  await wizard.save('services')
  Object.assign(draft.services.radarr, { mode: 'existing', url: 'http://a' })
  await wizard.checkService('radarr')
  // The check of radarr passed, but its new address was not saved, so it still counts among the
  // eight bundled services.
  expect(row('services')?.detail).toBe('8 bundled, 0 of your own')
  expect(row('storage')?.pill?.key).toBe('setup.summary.empty')

  draft.tmdb.apiKey = 'key'
  draft.google.clientId = 'id'
  const skipped = 'Skipped, can be added later'
  // A function, so that the rows are read again after the save. Only the saved key changes its
  // row; the typed client id still counts as skipped.
  const details = () => ['libraries', 'google_oauth', 'tmdb'].map((step) => row(step)?.detail)
  expect(details()).toEqual(['No folders yet', skipped, skipped])
  await wizard.save('tmdb')
  expect(details()).toEqual(['No folders yet', skipped, 'Key set'])
})

describe('finishing', () => {
  test('shows the done page at once, and brings a failure back to the summary', async () => {
    // The server names the open steps by their keys, and the banner has to turn them into the
    // words of the interface.
    const left = () => refusal(409, 'setup_incomplete', { steps: 'services, google_oauth' })
    const { wizard } = await open({ 'POST /setup/complete': left }, '/setup/summary')
    const finishing = wizard.complete()
    // Checked before the answer is awaited: the done page does not wait for the server.
    expect(wizard.segment).toBe('done')
    await finishing
    expect(router.path).toBe('/setup/summary')
    expect(wizard.banner && say(wizard.banner)).toBe('Setup cannot finish yet. Still to do: Services, Google.')
  })

  test('follows the services through a failed request until they have settled', async () => {
    const state = (state: string) => ({ ...underWay, completed: true, startup: [{ service: 'engine', state }] })
    const { wizard, table } = await open({ 'POST /setup/complete': state('pending') }, '/setup/summary')
    // The first turn fails and is passed over. The second reports 'failed', which settles the
    // services as much as 'ready' does and ends the loop.
    const answers = [refusal(500, 'internal'), state('failed')]
    table['GET /setup'] = () => answers.shift()
    // Only the timeouts are faked, so promises go on by themselves while the waits between two
    // turns are skipped.
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
    await wizard.complete()
    // The advance resolves to a truthy value, so the condition comes down to whether the services
    // have settled.
    await vi.waitUntil(async () => (await vi.advanceTimersByTimeAsync(500)) && wizard.startup.settled, {
      timeout: 20_000,
    })
    expect([wizard.startup.failures, wizard.segment, setupGate.showWizard]).toEqual([1, 'done', true])
  })

  test('by somebody else closes the wizard and leaves no secret behind', async () => {
    // Both are stored before the wizard opens, so the empty storage at the end shows that closing
    // removed them.
    sessionStorage.setItem('orvan.setupToken', 'right')
    sessionStorage.setItem('orvan.setupAdminEmail', 'a@b.c')
    const { wizard, draft } = await open({ 'PUT /setup/tmdb': () => refusal(409, 'setup_completed') })
    draft.tmdb.apiKey = 'key'
    await wizard.save('tmdb')
    expect([setupGate.open, sessionStorage.length, wizard.forms.draft.tmdb.apiKey]).toEqual([true, 0, ''])
  })
})
