/*
 * Runs the panel of public links in a real browser against scripted API answers, and checks what
 * it shows, sends and focuses. `open` renders the panel for one series and hands back the requests
 * sent, the ids of the rows and a way to press buttons by name. Answers given as functions are
 * asked at each request, so a test can change what the server says between two presses. Much of
 * this is about order: answers that are lost, late or refused must leave the rows as the server
 * has them.
 */
import { expect, test, vi } from 'vitest'
import { render } from 'vitest-browser-svelte'
import { i18n } from '#core/i18n/i18n.svelte.ts'
import { answerApi, refusal } from '#core/testing/api.ts'
import PublicLinks from '../PublicLinks.svelte'
import type { PublicLink } from '../records.ts'

// The tests find controls by their words, so the texts have to be there before the first render.
await i18n.ready()
await i18n.ensure('social')

const ALL = 'GET /me/public-links'
const MAKE = 'POST /me/public-links'
/**
 * By default a plain link to the series itself, with neither watching nor a PIN; a test names only
 * what differs.
 */
const link = (id: string, more: Partial<PublicLink> = {}): PublicLink => ({
  id,
  kind: 'title',
  ref: 's',
  token: `${id} token`,
  expires_at: '2026-06-01T00:00:00Z',
  ...more,
})
/**
 * The seven days cut the choices of `watchDays` from 1, 7 and 30 down to 1 and 7.
 */
const guest = { allowed: true, max_lifetime_days: 7 }
const series = { kind: 'title', id: 's', watchable: true, scope: [{ id: 's1', name: 'Season 1' }] } as const

async function open(answers: Parameters<typeof answerApi>[0]) {
  const sent = answerApi(answers)
  const screen = await render(PublicLinks, series)
  // Until the first reading is through there are no rows to judge, and an empty panel would prove
  // nothing.
  await expect.element(screen.getByText('Loading')).not.toBeInTheDocument()
  const rows = () => [...screen.container.querySelectorAll('[data-link]')].map((row) => row.getAttribute('data-link'))
  return { ...screen, sent, rows, press: (name: string) => screen.getByRole('button', { name }).click() }
}

test('a title shows its links and those for watching parts of it', async () => {
  // Season 1 is in the scope, so "part" belongs here because it lets people watch, while "plain
  // part" does not. "list" has the same ref as the series but another kind.
  const links = [
    link('part', { ref: 's1', watch: true, pin_set: true }),
    link('plain part', { ref: 's1' }),
    link('own', { token: undefined }),
    link('list', { kind: 'list' }),
  ]
  const panel = await open({ [ALL]: { links, guest } })
  // Links to the title itself come before those to its parts, whatever order the server sent:
  // "own" was third.
  expect(panel.rows()).toEqual(['own', 'part'])
  expect(panel.container.textContent).toContain('Watching allowed · Season 1')
  expect(panel.container.textContent).toContain('address cannot be shown any more')
  // The space in the token "part token" has to be encoded to stay within one segment of the path.
  const address = panel.container.querySelector<HTMLInputElement>('[data-link=part] input')
  expect(address?.value).toMatch(/\/p\/part%20token$/)

  vi.spyOn(navigator.clipboard, 'writeText').mockRejectedValue(new Error('refused'))
  await panel.press('Copy')
  await expect.element(panel.getByText('Select the address and copy it by hand.')).toBeVisible()
  // The whole address is selected, so copying by hand takes one key press.
  expect([address?.selectionStart, address?.selectionEnd]).toEqual([0, address?.value.length])
})

test('a link whose making lost its answer is listed, for it lets people in', async () => {
  const answers = { [ALL]: { links: [] as PublicLink[], guest }, [MAKE]: () => Promise.reject(new TypeError('lost')) }
  const panel = await open(answers)
  // Changed before the press, because the failed attempt starts a new reading by itself. The row
  // can come only from there, as the POST gave no link back.
  answers[ALL] = { links: [link('made')], guest }
  await panel.press('Create link')
  await expect.poll(panel.rows).toEqual(['made'])
})

test('a link to watch through has terms of its own', async () => {
  let answer: unknown = refusal(500, 'internal')
  const panel = await open({ [ALL]: { links: [], guest }, [MAKE]: () => answer })
  await panel.press('Create link')
  await expect.element(panel.getByRole('alert')).toHaveTextContent('The link was not changed.')
  await expect.element(panel.getByRole('button', { name: 'Create link' })).toHaveFocus()
  // Without watching, the thirty days stand although guests are held to seven: that limit is for
  // watching only.
  expect(panel.sent.find(({ call }) => call === MAKE)?.body).toEqual({
    kind: 'title',
    ref: 's',
    expires_in_days: 30,
  })

  // The same form is sent again after the refusal, this time with an answer that succeeds.
  answer = link('new', { watch: true })
  await panel.getByRole('checkbox', { name: 'Allow watching' }).click()
  // Thirty days are more than guests may have, so the choice falls to the longest that is allowed.
  await expect.element(panel.getByRole('radio', { name: '7 days' })).toBeChecked()
  expect(panel.getByRole('radio').elements()).toHaveLength(2)
  await panel.getByRole('combobox').selectOptions('Season 1')
  await panel.getByLabelText('Viewing PIN').fill('123456')
  await panel.press('Create link')
  await vi.waitFor(() => expect(panel.rows()).toEqual(['new']))
  // The chosen season takes the place of the series as `ref`. The number of devices and
  // `save_as_file` go along although the test did not touch them.
  expect(panel.sent.at(-1)?.body).toEqual({
    kind: 'title',
    ref: 's1',
    expires_in_days: 7,
    watch: true,
    max_devices: 3,
    pin: '123456',
    save_as_file: false,
  })
  // A PIN that has been used must not slip into the next link.
  await expect.element(panel.getByLabelText('Viewing PIN')).toHaveValue('')
})

test('a new link comes into sight below a form that fills the screen', async () => {
  const panel = await open({ [ALL]: { links: [link('old')], guest }, [MAKE]: link('new', { watch: true }) })
  // The low frame lets the form push the rows out of sight, so the button can be in view only if
  // the panel scrolls to it.
  panel.container.style.cssText = 'height: 20rem; overflow: auto'
  await panel.getByRole('checkbox', { name: 'Allow watching' }).click()
  await panel.press('Create link')
  // The new link is put in front, so the first of these buttons is its own; a ratio of 1 asks for
  // the whole button.
  await expect.element(panel.getByRole('button', { name: 'Revoke' }).first()).toBeInViewport({ ratio: 1 })
  expect(panel.rows()).toEqual(['new', 'old'])
})

test('a locked PIN is replaced, which shows who has come to watch meanwhile; they and the link itself go', async () => {
  const locked = link('a', { watch: true, pin_set: true, pin_locked: true })
  // Both variables are read at each request, so setting them later changes the next answer.
  let links = [locked]
  let pin: unknown = refusal(500, 'internal')
  const panel = await open({
    [ALL]: () => ({ links, guest }),
    'POST /me/public-links/a/pin': () => pin,
    'DELETE /me/public-links/a/devices/d': undefined,
    'DELETE /me/public-links/a': undefined,
  })
  await panel.press('New PIN')
  await expect.element(panel.getByLabelText('New PIN')).toHaveFocus()
  await panel.getByLabelText('New PIN').fill('654321')
  await panel.press('Set PIN')
  await expect.element(panel.getByRole('alert').getByText('The link was not changed.')).toBeVisible()
  // A refused PIN stays in the field, to be sent again without typing.
  await expect.element(panel.getByLabelText('New PIN')).toHaveValue('654321')
  pin = undefined
  // Has to be in place before the press: a PIN that was set starts a new reading, and only that
  // brings the device.
  links = [{ ...locked, pin_locked: false, devices: [{ id: 'd', last_seen_at: locked.expires_at }] }]
  await panel.press('Set PIN')
  await expect.element(panel.getByRole('button', { name: 'Unlock PIN' })).not.toBeInTheDocument()
  await panel.press('Remove')
  await expect.element(panel.getByText('A guest device')).not.toBeInTheDocument()
  // The pressed button goes with its device, so the focus is handed to a control that remains.
  await expect.element(panel.getByRole('button', { name: 'Copy' })).toHaveFocus()
  await panel.press('Revoke')
  await expect.element(panel.getByText('No links yet.')).toBeVisible()
  // The browser drops the focus to the body when the focused element is removed; here it must have
  // been moved on.
  expect(document.activeElement).not.toBe(document.body)
})

test('a first reading that comes late neither drops a link made meanwhile nor brings back a revoked one', async () => {
  let answer: (all: object) => void = () => {}
  // Each creation takes the next one: the first press gets "revoked", the third gets "new".
  const made = [link('revoked'), link('new')]
  answerApi({
    [ALL]: () => new Promise((resolve) => (answer = resolve)),
    [MAKE]: () => made.shift(),
    'DELETE /me/public-links/revoked': undefined,
  })
  const screen = await render(PublicLinks, series)
  const addresses = () => screen.getByLabelText('Address of the link').elements()
  // All three changes are made while the first reading is still open, so they are kept as edits on
  // top of nothing.
  for (const name of ['Create link', 'Revoke', 'Create link']) await screen.getByRole('button', { name }).click()
  await expect.poll(addresses).toHaveLength(1)
  // This answer is older than the edits, so they are applied to it again: "revoked" is added and
  // taken out, "new" goes in front, and "old" stays, which makes two.
  answer({ links: [link('revoked'), link('old')], guest })
  await expect.poll(addresses).toHaveLength(2)
})

test('a link that has ended meanwhile goes when it is given a new PIN', async () => {
  let links = [link('ended', { watch: true }), link('other')]
  const panel = await open({
    [ALL]: () => ({ links, guest }),
    'POST /me/public-links/ended/pin': refusal(404, 'not_found'),
  })
  // The server has dropped the link before the PIN is sent. The 404 starts a reading, which takes
  // the row away while the message stays.
  links = links.slice(1)
  await panel.press('New PIN')
  await panel.getByLabelText('New PIN').fill('123456')
  await panel.press('Set PIN')
  await expect.element(panel.getByRole('alert')).toHaveTextContent('The link was not changed.')
  await expect.poll(panel.rows).toEqual(['other'])
})

test('a copy that failed is forgotten when another link is copied', async () => {
  const panel = await open({ [ALL]: { links: [link('a'), link('b')], guest } })
  // Only the first copy is refused; those after it succeed.
  vi.spyOn(navigator.clipboard, 'writeText').mockRejectedValueOnce(new Error('refused')).mockResolvedValue()
  await panel.getByRole('button', { name: 'Copy' }).first().click()
  await expect.element(panel.getByText('copy it by hand')).toBeVisible()
  await panel.getByRole('button', { name: 'Copy' }).last().click()
  await expect.element(panel.getByRole('button', { name: 'Copied' })).toBeVisible()
  await expect.element(panel.getByText('copy it by hand')).not.toBeInTheDocument()
})
