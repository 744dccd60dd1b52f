/*
 * Drives the admin pages for outside connections in a real browser, with the API replaced by a
 * table of answers. `open` fills that table, mounts the list or the edit page of one connection,
 * and hands back the means to change answers later and to read which bodies were sent. Tests hold
 * an answer back with `deferred` to act while a request is under way, or swap an answer after
 * opening to play a second administrator. The table is shared with the running page, so the order
 * of an edit, a swapped answer and a press is part of what each test checks.
 */
import { tick } from 'svelte'
import { beforeEach, describe, expect, test } from 'vitest'
import { page } from 'vitest/browser'
import { render } from 'vitest-browser-svelte'
import { i18n } from '#core/i18n/i18n.svelte.ts'
import { answerApi, refusal } from '#core/testing/api.ts'
import { deferred } from '#core/testing/deferred.ts'
import { AdminStore } from '../store.svelte.ts'
import IntegrationEdit from './IntegrationEdit.svelte'
import Integrations from './Integrations.svelte'
import { hostOf } from './summaries.ts'

/**
 * Both the API paths and the links of the list begin with this.
 */
const AT = '/admin/integrations'
const deployment = { public_url: 'https://orvan.test', trusted_proxies: [], cookie_domain: '' }
const overview = { items: [], deployment, catalogue_source: 'none' }
/**
 * The saved settings that most service tests start from. They also serve as the answer to a save,
 * and for the download client.
 */
const radarr = { mode: 'existing', url: 'http://old', api_key_set: true, password_set: false }
const passed = { ok: true, reason: 'ok' }

/**
 * The match is exact because a loose "Save" would also find "Reveal saved credential" and "Keep
 * the saved value".
 */
const button = (name: string) => page.getByRole('button', { name, exact: true })
const field = (name: string) => page.getByLabelText(name, { exact: true })
/**
 * Matches part of a text too, so a test can name just the telling words of a sentence.
 */
const text = (words: string) => page.getByText(words)

/** Paths are those below the integrations. The answers may be changed while the page is open. */
async function open(id: string, answers: Parameters<typeof answerApi>[0]) {
  // Only the first space is replaced, the one after the method: `GET mail` becomes `GET
  // /admin/integrations/mail`.
  const full = (call: string) => call.replace(' ', ` ${AT}/`)
  // The answers of the test are spread last, so they win over the overview and the empty audit
  // list given here.
  const given = { 'GET overview': overview, [`GET audit?service=${id}&limit=10`]: { items: [] }, ...answers }
  const table = Object.fromEntries(Object.entries(given).map(([call, answer]) => [full(call), answer]))
  const sent = answerApi(table)
  const store = new AdminStore()
  // An empty id mounts the list; any other id mounts its edit page.
  await (id ? render(IntegrationEdit, { store, id }) : render(Integrations, { store }))
  return {
    store,
    table,
    // Changes the very object that was given to `answerApi`; a copy would leave the open page with
    // the old answers.
    answer: (call: string, answer: (typeof table)[string]) => void Object.assign(table, { [full(call)]: answer }),
    // Bodies come in the order of sending. The call must be spelled with its query string, as for
    // the audit list.
    bodies: (call: string) => sent.filter((each) => each.call === full(call)).map(({ body }) => body),
  }
}

// The tests find buttons and fields by their words, so the texts must be loaded before anything is
// mounted.
beforeEach(async () => {
  await i18n.ready()
  await i18n.ensure('admin', 'server')
})

test('the list has one row for each page, and does not wait for the settings', async () => {
  const connection = {
    product: 'radarr',
    mode: 'bundled',
    reachable: true,
    compat: { status: 'untested', version: '9' },
  }
  // Six items become five connections. `musicbrainz` shares a page with `cover_art_archive` and is
  // dropped as the later one, so its `unreachable` is not counted. In order are cover art, mail
  // and Lantern; radarr has the warning, and the updater, being unavailable, is not used.
  const items = [
    { id: 'radarr', service: 'radarr', status: 'connected', connection },
    { id: 'cover_art_archive', status: 'not_checked' },
    { id: 'musicbrainz', status: 'unreachable' },
    { id: 'mail', status: 'configured' },
    { id: 'oidc:a', name: 'Lantern', status: 'configured' },
    { id: 'updater', status: 'unavailable' },
  ]
  // Held back until the end: the count and the links must already be there while the mail settings
  // are still unread.
  const mail = deferred<object>()
  await open('', { 'GET overview': { ...overview, items }, 'GET mail': () => mail.promise })
  await expect.element(text('5 connections: 3 in order, 1 with a warning, 1 not used.')).toBeVisible()
  await expect.element(text('Version not tested')).toBeVisible()
  // Only the common prefix is cut off, so links that lead out of these pages keep their whole
  // path.
  const paths = page
    .getByRole('link')
    .elements()
    .map((link) => link.getAttribute('href')?.replace(`${AT}/`, ''))
  expect(paths).toEqual([
    'radarr',
    'musicbrainz',
    'mail',
    '/admin?tab=signin',
    '/admin?tab=signin',
    'update_feed',
    'env',
  ])
  mail.resolve({ provider: 'smtp', sender_address: 'a@b.c' })
  await expect.element(text('SMTP, sender a@b.c')).toBeVisible()
})

// The second address parses with `registry.example:` as its scheme and has no host, and the third
// does not parse at all. Both come back as they were given.
test('an address without a scheme is its own host', () => {
  const addresses = ['https://a.b:8/c', 'registry.example:5000/feed', 'a.b/c', undefined]
  expect(addresses.map((url) => hostOf(url))).toEqual(['a.b:8', 'registry.example:5000/feed', 'a.b/c', ''])
})

describe('a service', () => {
  // Opens radarr with a test that passes; `more` adds answers or replaces these.
  const openRadarr = (more = {}) =>
    open('radarr', { 'GET radarr/settings': radarr, 'POST radarr/test': passed, ...more })

  test.each([
    ['passes', passed],
    ['fails', refusal(500, 'internal')],
  ])('that is edited during its test hears nothing when that %s', async (_, outcome) => {
    // The address is edited before the answer arrives, so the outcome belongs to values that are
    // no longer in the form. A pass must not enable Save, and a failure must not raise an alert.
    const late = deferred<object>()
    await openRadarr({ 'POST radarr/test': () => late.promise })
    await button('Test connection').click()
    await field('Address').fill('http://new')
    late.resolve(outcome)
    await expect.element(button('Test connection')).toBeEnabled()
    await expect.element(button('Save')).toBeDisabled()
    // This query looks once and does not retry, so it stands after the two checks that wait.
    expect(document.querySelector('[data-outcome], [role=alert]')).toBeNull()
  })

  test('must be tested again when the tested key is thrown away', async () => {
    await openRadarr()
    await button('Replace').click()
    await field('API key').fill('new key')
    await button('Test connection').click()
    await expect.element(text('The test passed, you can save.')).toBeVisible()
    // The test passed with the typed key. Going back to the stored one makes a combination that
    // was never tested, so the pass no longer counts.
    await button('Keep the saved value').click()
    await expect.element(button('Save')).toBeDisabled()
  })

  test('is read-only while it is saved, and keeps what was typed through a conflict', async () => {
    // Keeps the save under way long enough to see the field locked.
    const saving = deferred<Response>()
    await openRadarr({ 'PUT radarr': () => saving.promise })
    await field('Address').fill('http://new')
    await button('Test connection').click()
    await button('Save').click()
    await expect.element(field('Address')).toHaveAttribute('readonly')
    saving.resolve(refusal(409, 'conflict'))
    await expect.element(page.getByRole('alert')).toHaveTextContent('The previous connection is kept.')
    await expect.element(field('Address')).toHaveValue('http://new')
    // What was typed survives the conflict, but the earlier pass does not: Save stays disabled
    // until another test.
    await expect.element(button('Save')).toBeDisabled()
  })

  test('shows no secret unasked: neither after a save nor when a reveal answers late', async () => {
    const late = deferred<object>()
    const { bodies } = await openRadarr({ 'POST radarr/reveal': () => late.promise, 'PUT radarr': radarr })
    // Replace is pressed while the reveal is still unanswered, so the old key arrives when the
    // field is already open for a new one.
    await button('Reveal saved credential').click()
    await button('Replace').click()
    late.resolve({ credential: 'the old key' })
    // The second read of the audit list is the sign that the late reveal has been dealt with.
    // Checking for the hidden value earlier would prove nothing.
    await expect.poll(() => bodies('GET audit?service=radarr&limit=10')).toHaveLength(2)
    await button('Keep the saved value').click()
    await expect.element(field('The saved value is hidden')).toBeVisible()

    // Show is left switched on through the save. The next Replace must open a masked field again,
    // not inherit that choice.
    await button('Replace').click()
    await page.getByText('Show', { exact: true }).click()
    await button('Test connection').click()
    await button('Save').click()
    await button('Replace').click()
    await expect.element(field('API key')).toHaveAttribute('type', 'password')
  })

  test('hides a revealed credential again with a save', async () => {
    await openRadarr({ 'POST radarr/reveal': { credential: 'the key' }, 'PUT radarr': radarr })
    await button('Reveal saved credential').click()
    await expect.element(button('Hide credential')).toBeVisible()
    // A test alone is enough to save here, without any edit.
    await button('Test connection').click()
    await button('Save').click()
    await expect.element(field('The saved value is hidden')).toBeVisible()
  })

  test('that is saved shows in the health list at once', async () => {
    const items = [{ id: 'radarr', service: 'radarr', status: 'disconnected' }]
    const { store, table } = await openRadarr({ 'GET overview': { ...overview, items }, 'PUT radarr': radarr })
    // Written into the table directly, because `answer` would add a slash and a path below the
    // integrations, and the health list is read at the bare path. The store has to read it again
    // after the save for the one item to appear.
    table[`GET ${AT}`] = { items: [{ service: 'radarr' }] }
    await button('Test connection').click()
    await button('Save').click()
    await expect.poll(() => store.integrations.data?.items).toHaveLength(1)
  })

  test('is removed by the second press in a row', async () => {
    const { bodies } = await open('download_client', {
      'GET download_client/settings': radarr,
      'PUT download_client': { mode: 'none' },
    })
    // The first Save only asks. Going to Built in and back to Not used withdraws the question, so
    // the next Save asks again instead of removing.
    await button('Not used').click()
    await button('Save').click()
    await button('Built in').click()
    await button('Not used').click()
    await button('Save').click()
    await expect.element(page.getByRole('alert')).toHaveTextContent('Remove this connection?')
    await expect.element(text('The test passed')).not.toBeInTheDocument()
    expect(bodies('PUT download_client')).toEqual([])
    // With nothing changed since the question, this press confirms it, and the one body holds just
    // the mode.
    await button('Save').click()
    await expect.element(text('Saved.')).toBeVisible()
    expect(bodies('PUT download_client')).toEqual([{ mode: 'none' }])
  })
})

test.each([
  {
    id: 'radarr',
    saved: 'radarr/settings',
    before: radarr,
    theirs: { ...radarr, url: 'http://theirs' },
    async edit() {
      await button('Replace').click()
      await field('API key').fill('new key')
    },
    test: 'Test connection',
    sends: { mode: 'existing', url: 'http://theirs', api_key: 'new key' },
  },
  {
    id: 'mail',
    saved: 'mail',
    before: { provider: 'resend', sender_name: 'Orvan', sender_address: 'a@b.c', secret_set: true },
    theirs: { provider: 'resend', sender_name: 'Theirs', sender_address: 'theirs@b.c', secret_set: true },
    // Only the reply-to address is touched, so the name and the sender must come from the other
    // administrator. No key is typed, so none is sent.
    edit: () => field('Reply-to address').fill('me@b.c'),
    test: 'Send a test email',
    sends: { provider: 'resend', sender_name: 'Theirs', sender_address: 'theirs@b.c', reply_to: 'me@b.c' },
  },
])(
  'the settings of $id are tested and saved over what another administrator has saved meanwhile',
  async ({ id, saved, before, theirs, edit, test: press, sends }) => {
    // A mail test wraps its result in `connection`; a service test answers with the result itself.
    const { answer, bodies } = await open(id, {
      [`GET ${saved}`]: before,
      [`POST ${id}/test`]: id === 'mail' ? { connection: passed } : passed,
      [`PUT ${id}`]: theirs,
    })
    // The edit is made on the old settings, and only then does the server begin to answer with the
    // new ones. The page can learn of them only by reading the settings again at the press.
    await edit()
    answer(`GET ${saved}`, theirs)
    await button(press).click()
    await button('Save').click()
    await expect.element(text('Saved.')).toBeVisible()
    // Test and save must send the same body, so that what is saved is what was tested.
    expect([...bodies(`POST ${id}/test`), ...bodies(`PUT ${id}`)]).toEqual([sends, sends])
  },
)

test('a mail test shows the provider’s words as text, and a mistyped sender stops it', async () => {
  const { bodies } = await open('mail', {
    'GET mail': { provider: 'resend', sender_address: 'a@b', secret_set: true },
    'POST mail/test': { connection: { ok: false }, provider_error: '<b>no</b>' },
  })
  // The saved sender `a@b` is stopped in the page. That is why two presses give a single request
  // at the end.
  await button('Send a test email').click()
  await expect.element(text('The address looks mistyped')).toBeVisible()
  await field('Sender address').fill('a@b.c')
  await button('Send a test email').click()
  // The tags are found as characters, which they would not be if the words were inserted as
  // markup.
  await expect.element(text('<b>no</b>')).toBeVisible()
  await expect.element(button('Save')).toBeDisabled()
  expect(bodies('POST mail/test')).toHaveLength(1)
})

test('mail is turned off by the second press, not by a double click', async () => {
  const { bodies } = await open('mail', { 'GET mail': { provider: 'resend' }, 'PUT mail': { provider: 'none' } })
  await page.getByRole('radio', { name: /^Disabled/ }).click()
  // The first click raises the question, and the second follows too fast to count as the answer. A
  // separate press afterwards does.
  await button('Save').dblClick()
  await expect.element(page.getByRole('alert')).toHaveTextContent('Turn e-mail off?')
  expect(bodies('PUT mail')).toEqual([])
  await button('Save').click()
  // The body has the provider alone, without the rest of the mail settings.
  await expect.poll(() => bodies('PUT mail')).toEqual([{ provider: 'none' }])
})

test('a TMDB key is saved only after its test has passed', async () => {
  const { answer } = await open('tmdb', { 'GET tmdb': { key_saved: false }, 'POST tmdb/test': { ok: false } })
  const key = page.getByRole('textbox')
  await key.fill('one')
  await expect.element(button('Save')).toBeDisabled()
  await button('Test the key').click()
  await expect.element(page.getByText('The check failed')).toBeVisible()
  await expect.element(button('Save')).toBeDisabled()
  // The same key passes on a second try. Typing another one afterwards takes the pass away, as it
  // was for the key that was tested.
  answer('POST tmdb/test', passed)
  await button('Test the key').click()
  await expect.element(button('Save')).toBeEnabled()
  await key.fill('another')
  await expect.element(button('Save')).toBeDisabled()
})

test('each refused field is marked with its reason until it is edited', async () => {
  // The refusal names the fields of the request. `/password` has no input of that name: its mark
  // appears on `mail-secret`.
  const fields = ['/host', '/password'].map((field) => ({ field, code: 'required' }))
  const refused = { code: 'validation_failed', message_key: 'error.validation_failed', request_id: 'r', fields }
  await open('mail', {
    'GET mail': { provider: 'smtp', sender_address: 'a@b.c' },
    'POST mail/test': Response.json({ ...refused, params: { count: 2 } }, { status: 422 }),
  })
  await button('Send a test email').click()
  await expect.element(text('2 fields need attention')).toBeVisible()
  // A function, so that the poll below reads the page afresh each time. The names come in document
  // order.
  const marked = () => [...document.querySelectorAll('[aria-invalid]')].map((input) => input.getAttribute('name'))
  expect(marked()).toEqual(['mail-host', 'mail-secret'])
  // Editing the host alone clears both marks, the one on the secret too.
  await field('SMTP host').fill('mail.lan')
  await expect.poll(marked).toEqual([])
})

test('the question before removing the TMDB key waits through a failure', async () => {
  const saved = { key_saved: true, catalogue_source: 'tmdb' }
  // The refusal is made anew for each call. The server fails the first removal, and the question
  // must stay open for another try.
  const { answer, bodies } = await open('tmdb', { 'GET tmdb': saved, 'PUT tmdb': () => refusal(500, 'internal') })
  await button('Remove saved key').click()
  await button('Confirm removal').click()
  // Two alerts: the question and the failure beside it.
  await expect.poll(() => page.getByRole('alert').elements()).toHaveLength(2)
  // The overview still says `none`, so the Seerr line can only come from this answer.
  answer('PUT tmdb', { key_saved: false, catalogue_source: 'seerr' })
  await button('Confirm removal').click()
  await expect.element(text('Catalogue source: Seerr')).toBeVisible()
  expect(bodies('PUT tmdb')).toEqual([{ api_key: '' }, { api_key: '' }])
})

test('another Google client has no stored secret, and none at all cannot be saved', async () => {
  const google = { enabled: true, client_id: 'one', client_secret_set: true, redirect_uri: 'https://back' }
  const { bodies } = await open('google', { 'GET google': google, 'PUT google': google })
  // A client ID of blanks counts as none, so Save is disabled although a secret is stored.
  await field('Client ID').fill(' ')
  await expect.element(button('Save')).toBeDisabled()
  // The stored secret belongs to client `one`. With another ID the secret field opens empty
  // without a press on Replace, and saving without a secret is allowed. The ID is sent trimmed, as
  // `two`.
  await field('Client ID').fill('two ')
  await expect.element(field('Client secret')).toHaveValue('')
  await button('Save').click()
  await expect.poll(() => bodies('PUT google')).toEqual([{ enabled: true, client_id: 'two' }])
})

test('new push keys do not make an edited contact saved', async () => {
  // The answer to the regeneration carries no contact, so it must neither overwrite the typed one
  // nor report it as saved.
  const { bodies } = await open('web_push', {
    'GET web-push': { subject: '', key_set: false },
    'POST web-push/regenerate': { key_set: true },
  })
  await field('VAPID contact URI').fill('mailto:a@b')
  await button('Regenerate keys').click()
  await button('Confirm replacement').click()
  await expect.element(text('VAPID keys are ready.')).toBeVisible()
  await expect.element(text('Saved.')).not.toBeInTheDocument()
  await expect.element(field('VAPID contact URI')).toHaveValue('mailto:a@b')
  expect(bodies('POST web-push/regenerate')).toHaveLength(1)
})

test('a new webhook token stays on show when the overview fails afterwards', async () => {
  const { answer } = await open('jellyfin_webhook', {
    'GET webhook': { url: 'https://hook', token_set: false },
    'POST webhook/rotate': { token: 'only once' },
  })
  await button('Rotate token').click()
  // Swapped after opening, since the page needs a working overview to start. The token comes with
  // the answer to the rotation, and a failed refresh afterwards must raise an alert without taking
  // the token off the screen.
  answer('GET overview', () => refusal(500, 'internal'))
  await button('Confirm replacement').click()
  await expect.element(page.getByRole('alert')).toBeVisible()
  await expect.element(text('only once')).toBeVisible()
  await expect.element(button('Hide credential')).toBeVisible()
})

test('a webhook token goes with the press that replaces it, although the answer is lost', async () => {
  await open('jellyfin_webhook', {
    'GET webhook': { url: 'https://hook', token_set: true },
    'POST webhook/reveal': { token: 'old' },
    'POST webhook/rotate': () => Promise.reject(new TypeError('lost')),
  })
  await button('Reveal saved credential').click()
  await expect.element(text('old')).toBeVisible()
  await button('Rotate token').click()
  await button('Confirm replacement').click()
  await expect.element(page.getByRole('alert')).toBeVisible()
  await expect.element(text('old')).not.toBeInTheDocument()
})

test('a double click only asks', async () => {
  const { bodies } = await open('jellyfin_webhook', {
    'GET webhook': { url: 'https://hook', token_set: false },
    'POST webhook/rotate': { token: 'new' },
  })
  // Both clicks fall on the same spot in quick succession. The question appears, but nothing is
  // sent.
  await button('Rotate token').dblClick()
  await expect.element(button('Confirm replacement')).toBeEnabled()
  expect(bodies('POST webhook/rotate')).toEqual([])
})

test.each([
  { id: 'jellyfin_webhook', first: 'Rotate token', second: 'Confirm replacement', sends: 'POST webhook/rotate' },
  { id: 'download_client', first: 'Save', second: 'Save', sends: 'PUT download_client' },
])('a press that began before $first has asked does not answer', async ({ id, first, second, sends }) => {
  const { bodies } = await open(id, {
    'GET webhook': { url: 'https://hook', token_set: false },
    'GET download_client/settings': radarr,
    'POST webhook/rotate': { token: 'new' },
    'PUT download_client': { mode: 'none' },
  })
  // Only the download client needs this: Save has something to ask once the mode is Not used.
  if (first === 'Save') await button('Not used').click()
  await expect.element(button(first)).toBeEnabled()
  // Looked up once, so that both dispatched presses reach the same element, whatever its label has
  // become.
  const control = button(first).element()
  // The events are dispatched by hand to leave no more than a tick between two presses. `detail:
  // 1` marks each click as a first one, not as the second of a double click.
  const press = (clientX: number) => {
    control.dispatchEvent(new PointerEvent('pointerdown', { bubbles: true, clientX }))
    control.dispatchEvent(new MouseEvent('click', { bubbles: true, clientX, detail: 1 }))
  }
  press(0)
  await tick()
  // At its other end, where it is no double press.
  press(90)
  // A real press gives the answer, and one request is expected from the three presses together.
  await button(second).click()
  await expect.poll(() => bodies(sends)).toHaveLength(1)
})

test('a pinned feed sends its channel alone', async () => {
  const feed = { available: true, pinned: true, repository: 'r', channel: 'stable' }
  const { bodies } = await open('updater', { 'GET update-feed': feed, 'PUT update-feed': feed })
  await button('Beta').click()
  await button('Save').click()
  // The repository is pinned by the server's configuration, so it is left out although the
  // settings contain it.
  await expect.poll(() => bodies('PUT update-feed')).toEqual([{ channel: 'beta' }])
})

test('a changed channel leaves the feed that another administrator has saved meanwhile', async () => {
  const feed = { available: true, pinned: false, repository: 'r', channel: 'stable' }
  const { answer, bodies } = await open('updater', { 'GET update-feed': feed, 'PUT update-feed': feed })
  await button('Beta').click()
  // The repository and the key change on the server after Beta was chosen. The save must carry
  // both along, or it would undo the other administrator's feed.
  answer('GET update-feed', { ...feed, repository: 'theirs', signing_key: 'their key' })
  await button('Save').click()
  const sent = { channel: 'beta', repository: 'theirs', signing_key: 'their key' }
  await expect.poll(() => bodies('PUT update-feed')).toEqual([sent])
})

test('a Google client and its secret stay together, whoever has saved one meanwhile', async () => {
  const google = { enabled: true, client_id: 'one', client_secret_set: true, redirect_uri: 'https://back' }
  const { answer, bodies } = await open('google', { 'GET google': google, 'PUT google': google })
  // Changes only the client that the server reports; the secret still counts as stored.
  const theirs = (client_id: string) => answer('GET google', { ...google, client_id })
  const enabled = page.getByRole('switch', { name: 'Enable Google sign-in' })
  await enabled.click()
  // Neither the ID nor the secret was touched here, so the pair follows the server: `two` is sent,
  // without a secret.
  theirs('two')
  answer('PUT google', { ...google, enabled: false, client_id: 'two' })
  await button('Save').click()
  await expect.element(text('Saved.')).toBeVisible()

  await enabled.click()
  await button('Replace').click()
  await field('Client secret').fill('for two')
  // Now a secret has been typed for `two`. It would not fit `three`, so the ID on screen is sent
  // with it instead of the newer one.
  theirs('three')
  await button('Save').click()
  await expect
    .poll(() => bodies('PUT google'))
    .toEqual([
      { enabled: false, client_id: 'two' },
      { enabled: true, client_id: 'two', client_secret: 'for two' },
    ])
})
