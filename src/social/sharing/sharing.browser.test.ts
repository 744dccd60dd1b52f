/*
 * Drives the whole Sharing screen in a browser, as an administrator or a member, against scripted
 * answers. Each test begins with open, which sets the answers, signs in and renders, and then
 * compares what is on screen with the writes that were sent. Answers given as functions are worked
 * out per request, so a test can change what the server holds halfway through. Deferred answers
 * keep a request waiting while a sheet is closed or the screen is left.
 */
import { expect, test, vi } from 'vitest'
import { userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-svelte'
import { type Account, session } from '#core/app/session.svelte.ts'
import { i18n } from '#core/i18n/i18n.svelte.ts'
import { answerApi, refusal } from '#core/testing/api.ts'
import { deferred } from '#core/testing/deferred.ts'
import Sharing from '../Sharing.svelte'
import { everythingShare, nothingShare } from '../shares.ts'
import type { AdminUser, InviteRecord } from './records.ts'

await i18n.ready()

/**
 * Differs from both the empty and the full share in several fields, so a field that is lost or
 * reset on the way shows up in the compared bodies. The library unknown is deliberately not among
 * those that GET /libraries answers.
 */
const share = {
  ...everythingShare,
  all_libraries: false,
  libraries: ['unknown'],
  folders: ['f1', 'f2'],
  rating_cap: 16,
  requests: {
    ...everythingShare.requests,
    films: { allowed: true, approval: 'auto', quota_per_month: 3 },
    manage: true,
  },
} as const satisfies AdminUser['share']

const user = (name: string, more: Partial<AdminUser> = {}): AdminUser => ({
  id: name,
  email: `${name}@x.test`,
  display_name: name,
  role: 'member',
  suspended: false,
  ...more,
})
const invite = (id: string): InviteRecord => ({
  id,
  email: `${id}@x.test`,
  status: 'pending',
  share: nothingShare,
  created_at: '2026-05-01T00:00:00Z',
  expires_at: '2026-05-08T00:00:00Z',
})
const made = { invite: invite('new'), url: 'https://x.test/invite?token=t', token: 't', mail_sent: false }

/**
 * A test's own answers are spread last and replace the defaults with the same key. Users and
 * collections come in two pages, so eve and "Second page" appear only if the screen follows the
 * cursor.
 */
async function open(role: Account['role'], answers: Parameters<typeof answerApi>[0] = {}) {
  const sent = answerApi({
    'GET /admin/users?limit=100': { items: [user('bob', { share }), user('me', { role: 'admin' })], next_cursor: 'n' },
    'GET /admin/users?limit=100&cursor=n': { items: [user('eve')] },
    'GET /admin/invites?limit=100': { items: [invite('old'), { ...invite('used'), status: 'used' }] },
    'GET /admin/invite-settings': { members_may_invite: false },
    'GET /admin/sharing-templates': { items: [{ id: 't1', name: 'Family', share }] },
    'GET /libraries': { items: [{ id: 'films', name: 'Films' }] },
    'GET /collections?limit=60': { items: [{ id: 'c1', name: 'First page' }], next_cursor: 'n' },
    'GET /collections?limit=60&cursor=n': { items: [{ id: 'c2', name: 'Second page' }] },
    ...answers,
  })
  session.signedIn({ id: 'me', session_id: role, role } as Account)
  const screen = await render(Sharing)
  const texts = (selector: string) => [...screen.container.querySelectorAll(selector)].map((each) => each.textContent)
  return {
    ...screen,
    // Leaves out the reads, so reloading a list does not disturb the expected writes.
    changes: () => sent.filter(({ call }) => !call.startsWith('GET')).map(({ call, body }) => [call, body]),
    people: () => texts('li strong'),
    invites: () => texts('li .name').map((text) => text?.replace(/Invite for |@.*/g, '')),
    // Without the exact match, Invite would also find "Create invite", and "Close access" would
    // find "Close access for bob".
    button: (name: string) => screen.getByRole('button', { name, exact: true }),
    press: (name: string) => screen.getByRole('button', { name, exact: true }).click(),
  }
}

test('a member is told that invites are off only for a 403, and passes on no more than their own access', async () => {
  // Read anew at each request: first a plain failure, then a refusal, then an empty list.
  let invites: unknown = refusal(500, 'internal')
  const answers = { 'GET /me': { id: 'me' }, 'GET /me/invites?limit=100': () => invites, 'POST /me/invites': made }
  const first = await open('member', answers)
  await expect.element(first.getByRole('alert')).toHaveTextContent('Sharing could not be loaded.')
  invites = refusal(403, 'forbidden')
  // The button inside the alert loads again, and this time the 403 arrives.
  await first.getByRole('alert').getByRole('button').click()
  await expect.element(first.getByText('Invites are off')).toBeVisible()
  expect(first.button('Invite').elements()).toEqual([])
  await first.unmount()

  invites = { items: [] }
  const screen = await open('member', answers)
  await screen.press('Invite')
  await screen.press('Create invite')
  await expect.element(screen.getByLabelText('Invite link')).toHaveValue(made.url)
  // GET /me answers without a share, so there is nothing for this member to pass on.
  expect(screen.changes()).toEqual([['POST /me/invites', { expires_in_days: 7, locale: 'en', share: nothingShare }]])
  expect(screen.invites()).toEqual(['new'])
})

test('an invite names a template or carries a share, and each choice keeps its own request rules', async () => {
  // Creating is refused every time, which keeps the sheet open so that the same form can be sent
  // with three different choices.
  const screen = await open('admin', { 'POST /me/invites': refusal(409, 'mail_not_configured') })
  const create = async () => {
    // The alert of the previous refusal may still be there, so the count of writes is what proves
    // that a new request went out.
    const before = screen.changes().length
    await screen.press('Create invite')
    await vi.waitFor(() => expect(screen.changes()).toHaveLength(before + 1))
    await expect.element(screen.getByRole('alert')).toHaveTextContent('No e-mail provider is set up')
    return screen.changes().at(-1)?.[1]
  }
  await screen.press('Invite')
  await screen.getByRole('radiogroup').first().getByRole('radio').last().click()
  await screen.press('Family')
  await screen.press('30 days')
  // An exact comparison: with a template chosen, no share may be sent beside its id.
  expect(await create()).toEqual({ expires_in_days: 30, locale: 'en', template_id: 't1' })
  await screen.press('Choose what to open')
  await screen.press('Films')
  // Choosing by hand starts from everything; pressing Films narrows that to one library and keeps
  // the other fields, request rules included.
  expect(await create()).toHaveProperty('share', { ...everythingShare, all_libraries: false, libraries: ['films'] })
  await screen.press('Everything, downloads on')
  expect(await create()).toMatchObject({ share: { all_libraries: true, requests: { films: { allowed: true } } } })
})

test('a renewed invite is listed even when the old one cannot be revoked, and else shows its link', async () => {
  let revoked: unknown = refusal(409, 'invite_used')
  let created = made
  const items = [invite('old')]
  const screen = await open('admin', {
    'GET /admin/invites?limit=100': () => ({ items }),
    'POST /me/invites': () => {
      // The new invite is put first in the list that later reads answer with, as a server would
      // have it.
      items.unshift(created.invite)
      return created
    },
    'DELETE /admin/invites/old': () => revoked,
  })
  await screen.press('Make a new link for the invite to old@x.test')
  await expect.element(screen.getByRole('alert')).toHaveTextContent('That invite was already accepted.')
  expect(screen.invites()).toEqual(['new', 'old'])
  // The new invite is made before the old one is revoked. The other way round, a failure in
  // between would leave the person with no invite at all.
  expect(screen.changes().map(([call]) => call)).toEqual(['POST /me/invites', 'DELETE /admin/invites/old'])

  revoked = undefined
  created = { ...made, invite: invite('newer') }
  await screen.press('Make a new link for the invite to old@x.test')
  await expect.element(screen.getByLabelText('Invite link')).toHaveValue(made.url)
  // The scripted list still contains old, so its row has to go because the revocation succeeded,
  // not because of a reload.
  expect(screen.invites()).toEqual(['newer', 'new'])
  await screen.press('Done')
  // The row that was pressed has gone.
  await expect.poll(() => document.activeElement?.tagName).toBe('LI')
  // Opening the sheet again starts a new invite and does not bring back the link from before.
  await screen.press('Invite')
  await expect.element(screen.getByRole('dialog', { name: 'New invite' })).toBeVisible()
})

test('an invite whose sheet was closed too soon still shows its link, after the sheet that is open by then', async () => {
  const answer = deferred<typeof made>()
  const screen = await open('admin', { 'POST /me/invites': () => answer.promise })
  await screen.press('Invite')
  await screen.press('Create invite')
  await screen.press('Cancel')
  await screen.press('Manage eve')
  // The answer arrives while the sheet of eve is open. The list grows at once, but the link waits
  // until Escape has closed that sheet.
  answer.resolve(made)
  await expect.poll(screen.invites).toEqual(['new', 'old'])
  await expect.element(screen.getByRole('dialog', { name: 'eve' })).toBeVisible()
  await userEvent.keyboard('{Escape}')
  await expect.element(screen.getByLabelText('Invite link')).toHaveValue(made.url)
  await screen.press('Done')
  await expect.element(screen.getByRole('dialog')).not.toBeInTheDocument()
})

test('an invite whose screen was left too soon shows its link on the next visit, but not to somebody else', async () => {
  // One answer for each visit that is cut short. The copy is used up by shift, while the original
  // keeps both within reach for resolving later.
  const answers = [deferred<typeof made>(), deferred<typeof made>()]
  const waiting = [...answers]
  const invites = { 'POST /me/invites': () => waiting.shift()?.promise }
  async function leaveTooSoon() {
    const screen = await open('admin', invites)
    await screen.press('Invite')
    await screen.press('Create invite')
    // The disabled button shows that the request is under way; leaving earlier might mean that
    // nothing was sent.
    await expect.element(screen.button('Create invite')).toBeDisabled()
    await screen.unmount()
  }
  await leaveTooSoon()
  answers[0]?.resolve(made)
  const back = await open('admin', invites)
  await expect.element(back.getByLabelText('Invite link')).toHaveValue(made.url)
  await back.press('Done')
  await back.unmount()

  await leaveTooSoon()
  // open signs in the same id again, so it is the sign-out in between that must discard the
  // waiting link.
  session.anonymous()
  const other = await open('admin', invites)
  answers[1]?.resolve(made)
  // Waits until the screen has loaded, since a check for a missing dialog would pass too easily
  // before that.
  await expect.element(other.button('Invite')).toBeVisible()
  expect(other.getByRole('dialog').elements()).toEqual([])
})

// A member lists and revokes under /me/invites, not under the /admin paths that the other tests
// use.
test('members revoke their invites themselves', async () => {
  const screen = await open('member', {
    'GET /me': { id: 'me' },
    'GET /me/invites?limit=100': { items: [invite('old')] },
    'DELETE /me/invites/old': undefined,
  })
  await screen.press('Revoke the invite for old@x.test')
  await expect.poll(screen.invites).toEqual([])
  expect(screen.changes()).toEqual([['DELETE /me/invites/old', undefined]])
})

test('a member without a share starts with nothing opened', async () => {
  // The body is sent back as the answer. As eve has no share, the expected body is the empty share
  // plus the one library pressed.
  const screen = await open('admin', { 'PUT /admin/users/eve/share': ({ body }) => body })
  await screen.press('Manage eve')
  await screen.press('Films')
  await screen.press('Save access')
  await expect.element(screen.getByText('Saved', { exact: true })).toBeVisible()
  expect(screen.changes()).toEqual([['PUT /admin/users/eve/share', { ...nothingShare, libraries: ['films'] }]])
})

test('saving a share changes what was pressed and sends the rest back as it is stored by then', async () => {
  // The sheet opens with manage off, while the server has it on by the time of saving. Nobody
  // pressed it, so the body must say on.
  let stored: AdminUser['share'] = { ...share, requests: { ...share.requests, manage: false } }
  const screen = await open('admin', {
    'GET /admin/users?limit=100': () => ({ items: [user('bob', { share: stored })] }),
    'PUT /admin/users/bob/share': ({ body }) => body,
  })
  await screen.press('Manage bob')
  // Another administrator was faster.
  stored = share
  // In turn these add c2, take f1 away so that f2 remains, and switch file downloads off.
  for (const name of ['Second page', 'Folder 1', 'Download as file']) await screen.press(name)
  await screen.getByRole('radio', { name: 'No age limit' }).click()
  await screen.press('Save access')
  await expect.element(screen.getByText('Saved', { exact: true })).toBeVisible()
  // No age limit is sent as a missing rating_cap, so the cap of 16 is taken out of the expected
  // body.
  const { rating_cap: _, ...kept } = share
  expect(screen.changes()).toEqual([
    ['PUT /admin/users/bob/share', { ...kept, collections: ['c2'], folders: ['f2'], may_download_file: false }],
  ])
  await expect.element(screen.getByText('1 folder')).toBeInTheDocument()
})

test('who takes a library away does not open all of them, though somebody else has meanwhile', async () => {
  let stored: AdminUser['share'] = { ...share, libraries: ['films', 'music'] }
  const screen = await open('admin', {
    'GET /admin/users?limit=100': () => ({ items: [user('bob', { share: stored })] }),
    'PUT /admin/users/bob/share': ({ body }) => body,
  })
  await screen.press('Manage bob')
  await screen.press('Films')
  stored = { ...share, all_libraries: true, libraries: [] }
  await screen.press('Save access')
  await expect.element(screen.getByText('Saved', { exact: true })).toBeVisible()
  // Which libraries are open is one choice: all_libraries and the list are sent together as
  // edited. Mixing the edited list with the stored flag would open everything.
  expect(screen.changes()).toEqual([['PUT /admin/users/bob/share', { ...share, libraries: ['music'] }]])
})

test('the focus outlives the last folder and a revoked invite', async () => {
  const screen = await open('admin', { 'DELETE /admin/invites/old': undefined })
  // This is the last pending invite, so no other row can take the focus and it goes to the Invite
  // button.
  await screen.press('Revoke the invite for old@x.test')
  await expect.element(screen.button('Invite')).toHaveFocus()
  await screen.press('Manage bob')
  // Taking f2 away moves the focus to the folder that is left; once that is gone too, it moves on
  // to the next control.
  await screen.press('Folder 2')
  await expect.element(screen.button('Folder 1')).toHaveFocus()
  await screen.press('Folder 1')
  await expect.element(screen.button('Can download')).toHaveFocus()
})

test('a closed account moves to the end with the focus, and the own one cannot be closed', async () => {
  const screen = await open('admin', { 'POST /admin/users/bob/suspend': undefined })
  await screen.press('Close access for bob')
  // A second press of the same key closes nobody's access.
  await expect.element(screen.button('Keep access')).toHaveFocus()
  await screen.press('Close access')
  await expect.element(screen.button('Restore access for bob')).toHaveFocus()
  // Before this the order was me, bob, eve; a suspended account sorts behind the open ones.
  expect(screen.people()).toEqual(['me', 'eve', 'bob'])
  expect(screen.button('Close access for me').elements()).toEqual([])
  await screen.press('Manage me')
  // The sheet of one's own account opens but offers no button at all.
  expect(screen.getByRole('dialog').getByRole('button').elements()).toEqual([])
})

test('removing wants the address, in any case, and sends it as typed', async () => {
  // The capitals in the key matter: the address has to be sent as typed, not as stored.
  const screen = await open('admin', { 'DELETE /admin/users/eve?confirm_email=EVE%40x.test': undefined })
  await screen.press('Manage eve')
  await screen.press('Remove account')
  await screen.getByLabelText('Type eve@x.test to confirm').fill('bob@x.test')
  await expect.element(screen.button('Remove for good')).toBeDisabled()
  await screen.getByLabelText('Type eve@x.test to confirm').fill('EVE@x.test')
  await screen.press('Remove for good')
  await vi.waitFor(() => expect(screen.people()).toEqual(['me', 'bob']))
  expect(screen.getByRole('dialog').elements()).toEqual([])
  // The sheet and the row are both gone, and a browser would then drop the focus on the body.
  expect(document.activeElement).not.toBe(document.body)
})

test('a late answer changes its own row and leaves the sheet that is open by then, which writes nothing untouched', async () => {
  const answer = deferred<AdminUser>()
  const screen = await open('admin', { 'PUT /admin/users/eve/role': () => answer.promise })
  await screen.press('Manage eve')
  await screen.getByRole('radio', { name: 'Administrator' }).click()
  await screen.press('Make administrator')
  await userEvent.keyboard('{Escape}')
  await screen.getByTitle('Change the e-mail of bob').click()
  answer.resolve(user('eve', { role: 'admin' }))
  // As an administrator eve now sorts before bob, though bob's sheet is the one that is open.
  await vi.waitFor(() => expect(screen.people()).toEqual(['me', 'eve', 'bob']))
  const address = screen.getByLabelText('New e-mail')
  await expect.element(address).toHaveValue('bob@x.test')
  await address.click()
  // Sending the address unchanged closes the sheet without a request, so the role change remains
  // the only write.
  await userEvent.keyboard('{Enter}')
  await expect.element(address).not.toBeInTheDocument()
  expect(screen.changes()).toHaveLength(1)
})

test('an account that another administrator has removed leaves the list once an action is refused', async () => {
  const both = { items: [user('bob', { share }), user('eve'), user('me', { role: 'admin' })] }
  let stored = both
  const screen = await open('admin', { 'GET /admin/users?limit=100': () => stored })
  await screen.press('Manage eve')
  // From here on eve is missing from the list, so the read that comes before saving a share no
  // longer finds the account.
  stored = { items: both.items.filter(({ id }) => id !== 'eve') }
  await screen.press('Save access')
  // The sheet stays, with the reason.
  await expect.element(screen.getByRole('alert')).toHaveTextContent('That did not work.')
  await userEvent.keyboard('{Escape}')
  await vi.waitFor(() => expect(screen.people()).toEqual(['me', 'bob']))
  // Now the action starts from the list itself. No answer to a suspend is scripted, so it fails,
  // and the row of bob has to go.
  stored = { items: stored.items.filter(({ id }) => id !== 'bob') }
  await screen.press('Close access for bob')
  await screen.press('Close access')
  await vi.waitFor(() => expect(screen.people()).toEqual(['me']))
})

test('a chosen template is updated, and keeps the form when that fails', async () => {
  let answer: unknown = refusal(500, 'internal')
  const screen = await open('admin', { 'PUT /admin/sharing-templates/t1': () => answer })
  await screen.press('Sharing templates')
  await expect.element(screen.button('Save template')).toBeDisabled()
  await screen.getByRole('combobox').selectOptions('Family')
  await screen.getByLabelText('Template name').fill(' Cousins ')
  await screen.press('Save template')
  await expect.element(screen.getByRole('alert')).toHaveTextContent('That did not work.')
  // An answer now counts as success. The form is not filled in again, so the second press proves
  // that it was kept.
  answer = {}
  await screen.press('Save template')
  await expect.element(screen.getByRole('dialog')).not.toBeInTheDocument()
  // The name is trimmed, and the share goes along whole although only the name was edited.
  expect(screen.changes().at(-1)?.[1]).toEqual({ name: 'Cousins', share })
})
