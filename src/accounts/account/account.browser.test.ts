/*
 * Renders the account screen in a real browser and plays a person using it, while a table of
 * canned answers takes the place of the server. Each test opens the screen through one helper,
 * works on it by labels and roles, and then checks the visible text, the request bodies and the
 * shared session, router and profile state. The answer table stays open to change while the screen
 * is shown, which is how tests imitate a server that recovers, changes its mind or loses an
 * answer. The order matters in such tests: a new answer has to be in the table before the press or
 * event that makes the screen ask for it. State shared by the modules is set anew before each
 * test, and what a test changes beyond that it has to put back itself.
 */
import { beforeEach, describe, expect, onTestFinished, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-svelte'
import { profileState } from '#core/app/profiles.svelte.ts'
import { router } from '#core/app/router.svelte.ts'
import { routeById } from '#core/app/routes.ts'
import { type Account, session } from '#core/app/session.svelte.ts'
import { i18n } from '#core/i18n/i18n.svelte.ts'
import { shellLink } from '#core/platform/native-shell.ts'
import { answerApi, refusal } from '#core/testing/api.ts'
import { deferred } from '#core/testing/deferred.ts'
import { offline } from '#offline/offline.svelte.ts'
import { PROTECTION_PATH } from '../protection-status.ts'
import type { EmailStatus, Profile, SecurityStatus } from '../records.ts'
import AccountEntry from './AccountEntry.svelte'

/**
 * The ordinary case, an account with a password and a recent sign-in. Tests spread this object and
 * override single fields, so changing a value here shifts the starting point of many of them.
 */
const email: EmailStatus = { password: true, passkey: false, fresh_sign_in: true, mail_configured: true }
const security: SecurityStatus = {
  signin_code: false,
  password_signin: true,
  has_password: true,
  mail_configured: true,
  strong_method: false,
  proofs: ['password'],
}
const account = { id: 'a', session_id: 's', email: 'Anna@example.org', email_verified: true, display_name: 'Anna' }

type Answers = Parameters<typeof answerApi>[0]

const section = (name: string) => page.getByRole('region', { name, exact: true })
const button = (name: string) => page.getByRole('button', { name, exact: true })
/**
 * The challenge id has to equal the one that the passkey login start gives out in the default
 * answers below. The credential itself is left open, since only its presence in the request
 * counts.
 */
const assertion = { challenge_id: 'p', credential: expect.anything() }

/** Opens the account screen; the answers may be changed while it is open. */
async function open(answers: Answers = {}, routeId = 'account') {
  // The spread comes last, so a test's own answers win over these defaults. The result is a new
  // object: later changes must go to the returned table, because changing the object that was
  // passed in has no effect.
  const table: Answers = {
    'GET /me/email': email,
    'GET /me/security': security,
    'GET /me/passkeys': { items: [] },
    'GET /me/identities': { items: [] },
    'GET /auth/oidc/providers': { items: [] },
    'POST /auth/passkey/login/start': { challenge_id: 'p', options: { challenge: 'AAEC' } },
    ...answers,
  }
  // The list grows with each request the screen makes, so a test can read it at any moment after
  // opening.
  const sent = answerApi(table)
  await render(AccountEntry, { props: { route: routeById(routeId) as NonNullable<ReturnType<typeof routeById>> } })
  // Gives the body of the latest request of that name, or undefined if there was none. An earlier
  // refused attempt is therefore hidden behind the one that followed it.
  const last = (call: string) => sent.filter((each) => each.call === call).at(-1)?.body
  return { table, sent, last }
}

/** The browser's prompt for a passkey. */
const bytes = new ArrayBuffer(1)
/**
 * Has to be called before the press that opens the prompt. The one-byte buffers are enough because
 * the answer table never verifies a signature.
 */
const confirmPasskey = () =>
  vi.spyOn(navigator.credentials, 'get').mockResolvedValue({
    id: 'k',
    rawId: bytes,
    type: 'public-key',
    getClientExtensionResults: () => ({}),
    response: { clientDataJSON: bytes, authenticatorData: bytes, signature: bytes, userHandle: null },
  } as unknown as Credential)
/**
 * Browsers reject with NotAllowedError when a person dismisses the prompt, so this stands for a
 * change of mind and not for a failure.
 */
const closePrompt = () =>
  vi.spyOn(navigator.credentials, 'get').mockRejectedValue(new DOMException('closed', 'NotAllowedError'))

beforeEach(async () => {
  // The tests find elements by their English words, so the texts must be loaded before anything is
  // rendered.
  await i18n.ensure('account', 'auth', 'screens', 'server')
  session.signedIn(account as Account)
  // With no profile in the list none is a kids profile, which undoes what the kids test below
  // leaves behind.
  profileState.set({ items: [], max: 5 })
  router.go('/settings/account')
})

// The sessions route is opened here, not the default one, and the empty request list shows that
// the data is not even fetched, as opposed to being fetched and hidden.
test('a kids profile sees neither the account nor its sessions', async () => {
  profileState.set({ items: [{ id: 'k', kids: true, selected: true } as Profile], max: 5 })
  const { sent } = await open({}, 'sessions')
  await expect.element(page.getByRole('status')).toHaveTextContent('A kids profile cannot change the account')
  expect(sent).toEqual([])
})

test('an app that works without a server asks nothing about an account', async () => {
  shellLink.alone = true
  // The flag is shared by the whole module and the common setup does not reset it. Registering the
  // reset before the screen opens makes it run even if an expectation fails.
  onTestFinished(() => {
    shellLink.alone = false
  })
  const { sent } = await open()
  expect([sent, page.getByRole('textbox').elements()]).toEqual([[], []])
})

describe('the name and the picture', () => {
  test('only a real change can be saved, and every view follows it', async () => {
    const { last } = await open({ 'PUT /me/profile': { ...account, display_name: 'Anna M' } })
    const field = page.getByLabelText('Name', { exact: true })
    // Surrounding spaces do not count: "  Anna " comes down to "Anna", the name the account
    // already has, so there is nothing to save.
    await field.fill('  Anna ')
    await expect.element(button('Save')).toBeDisabled()
    await field.fill('Anna   M ')
    await button('Save').click()
    await expect.element(section('Name and picture').getByRole('status')).toHaveTextContent('The name was saved.')
    // Runs of spaces inside the name shrink to one and the trailing one goes, so "Anna   M " is
    // sent as "Anna M".
    expect(last('PUT /me/profile')).toEqual({ display_name: 'Anna M' })
    expect(session.account?.display_name).toBe('Anna M')
  })

  test('a picture that is too large is not sent; the server may refuse one, too', async () => {
    const { sent } = await open({ 'PUT /me/avatar': refusal(413, 'payload_too_large') })
    const alert = section('Name and picture').getByRole('alert')
    const chooser = document.querySelector('input[type=file]') as HTMLInputElement
    // A file input accepts only a FileList, and a DataTransfer is the way to make one in script.
    // Assigning it fires no event, so the change event has to be sent by hand.
    const choose = (size: number) => {
      const files = new DataTransfer()
      files.items.add(new File([new Uint8Array(size)], 'a.png', { type: 'image/png' }))
      chooser.files = files.files
      chooser.dispatchEvent(new Event('change', { bubbles: true }))
    }
    // Three million bytes exceed 2 MB whether a megabyte is counted as 1,000,000 or 1,048,576
    // bytes, so the test does not depend on that choice.
    choose(3_000_000)
    await expect.element(alert).toHaveTextContent('The picture is larger than 2 MB.')
    expect(sent.some(({ call }) => call === 'PUT /me/avatar')).toBe(false)
    choose(10)
    // The alert from the first picture has the same words, so the next check alone could pass on
    // the old one. Waiting for the request proves that the ten-byte file got past the size check
    // and reached the server.
    await expect.poll(() => sent.filter(({ call }) => call === 'PUT /me/avatar')).toHaveLength(1)
    await expect.element(alert).toHaveTextContent('The picture is larger than 2 MB.')
  })
})

test('what could not be read is read again once the server is back', async () => {
  const { table } = await open({
    'GET /me/passkeys': refusal(503, 'unavailable'),
    'GET /me/security': refusal(503, 'unavailable'),
  })
  await expect.element(page.getByText("Couldn't load the passkeys.")).toBeVisible()
  // Changes the table in place, and before the events: the requests they set off must already find
  // the good answers.
  Object.assign(table, { 'GET /me/passkeys': { items: [] }, 'GET /me/security': security })
  dispatchEvent(new Event('offline'))
  dispatchEvent(new Event('online'))
  await expect.element(page.getByText('No passkeys yet.')).toBeVisible()
  await expect.element(section('Sign-in protection').getByText('Sign in with the password')).toBeVisible()
})

describe('the e-mail', () => {
  test('its change is confirmed by mail; a refusal stands by what it is about', async () => {
    // The handler below reads this variable at each request, so assigning it changes the next
    // answer. Once it is undefined, the handler falls through to the successful one.
    let refused: Response | undefined = refusal(422, 'validation_failed')
    const { table, last } = await open({
      'POST /me/email': () => refused ?? { new_email: 'new@example.org' },
      'DELETE /me/email': undefined,
    })
    await button('Change e-mail').click()
    await button('Send the link').click()
    await expect.element(page.getByRole('alert')).toHaveTextContent('Enter your e-mail')

    // The reply blames the address field, and the address typed next differs from the account's
    // own only in letter case. The message therefore speaks of the address and not of the
    // password.
    const fields = [{ field: '/new_email', code: 'invalid' }]
    refused = Response.json({ code: 'invalid', message_key: '', request_id: '', fields }, { status: 422 })
    await page.getByLabelText('New e-mail').fill('anna@EXAMPLE.org')
    await page.getByRole('textbox', { name: 'Password', exact: true }).fill('secret')
    await button('Send the link').click()
    await expect.element(page.getByRole('alert')).toHaveTextContent("That's already your address.")
    refused = refusal(401, 'invalid_credentials')
    await button('Send the link').click()
    await expect.element(page.getByRole('alert')).toHaveTextContent("The password didn't match.")
    // A 401 about a wrong password must not be mistaken for an expired session, which would sign
    // the person out in the middle of the form.
    expect(session.status).toBe('signedIn')

    refused = undefined
    // Set before the press, because the waiting notice comes from reading the e-mail status again
    // after the link was sent.
    table['GET /me/email'] = { ...email, pending: { new_email: 'new@example.org', expires_at: '2026-01-02T03:04:05Z' } }
    await page.getByLabelText('New e-mail').fill(' new@example.org ')
    await button('Send the link').click()
    await expect.element(page.getByText('Waiting for new@example.org to confirm.')).toBeVisible()
    await expect.element(page.getByText('A link is on its way to new@example.org.')).toBeVisible()
    // The address is sent without its surrounding spaces, and the password typed before the two
    // refusals is still in the form.
    expect(last('POST /me/email')).toEqual({ new_email: 'new@example.org', password: 'secret' })
    await expect.element(button('Ask for another address')).toHaveFocus()

    // The pending change must be gone from the status before the cancel is pressed, or the next
    // read would bring the waiting notice back.
    table['GET /me/email'] = email
    await button('Cancel the change').click()
    await expect.element(button('Change e-mail')).toBeVisible()
  })

  test('a link that was opened in another tab is no longer waited for', async () => {
    const pending = { new_email: 'new@example.org', expires_at: '2030-01-01T00:00:00Z' }
    const { table } = await open({ 'POST /me/email': { new_email: pending.new_email } })
    await button('Change e-mail').click()
    await page.getByLabelText('New e-mail').fill(pending.new_email)
    table['GET /me/email'] = { ...email, pending }
    await button('Send the link').click()
    await expect.element(page.getByText('Waiting for new@example.org')).toBeVisible()

    // Both answers change together, as they would after a confirmation elsewhere: the status loses
    // its pending change and the account carries the new address.
    table['GET /me/email'] = email
    table['GET /me'] = { ...account, email: pending.new_email }
    document.dispatchEvent(new Event('visibilitychange'))
    // As every page does that is looked at again.
    await session.refresh()
    // The exact match keeps the sentences that merely contain the address from satisfying this
    // check.
    await expect.element(page.getByText(pending.new_email, { exact: true })).toBeVisible()
    await expect.poll(() => page.getByText(/Waiting for|A link is on its way/).elements()).toEqual([])
  })

  test('an address that was confirmed in another tab needs no link any more', async () => {
    // Must come before the screen opens, since the common setup signs in an account whose address
    // is already verified. The later refresh reads the verified one from the table.
    session.signedIn({ ...account, email_verified: false } as Account)
    await open({ 'POST /auth/email/verify/resend': undefined, 'GET /me': account })
    await button('Send confirmation link').click()
    const sent = page.getByText('A confirmation link is on its way.')
    await expect.element(sent).toBeVisible()
    await session.refresh()
    await expect.poll(() => sent.elements()).toEqual([])
  })

  test('an account with only a passkey proves with it, or sends without a proof by the keyboard', async () => {
    const { last } = await open({
      'GET /me/email': { ...email, password: false, passkey: true },
      'POST /me/email': { new_email: 'new@example.org' },
    })
    await button('Change e-mail').click()
    expect(page.getByRole('textbox', { name: 'Password', exact: true }).elements()).toEqual([])
    expect(button('Send the link').elements()).toEqual([])
    await page.getByLabelText('New e-mail').fill('new@example.org')
    closePrompt()
    await button('Use a passkey').click()
    // The button becoming usable again marks the end of the cancelled attempt. Only then does the
    // immediate check for a missing alert mean anything.
    await expect.element(button('Use a passkey')).toBeEnabled()
    expect(page.getByRole('alert').elements()).toEqual([])

    confirmPasskey()
    await button('Use a passkey').click()
    await expect.poll(() => last('POST /me/email')).toEqual({ new_email: 'new@example.org', passkey: assertion })
    await button('Change e-mail').click()
    // Only Enter is typed, so the address has to be still in the field when the form reopens. The
    // body expected next has no passkey, which tells this request from the one before.
    await userEvent.type(page.getByLabelText('New e-mail'), '{Enter}')
    await expect.poll(() => last('POST /me/email')).toEqual({ new_email: 'new@example.org' })
  })

  test('a server without mail changes no address', async () => {
    await open({ 'GET /me/email': { ...email, mail_configured: false } })
    await expect.element(page.getByText("This server can't send e-mail yet")).toBeVisible()
    expect(button('Change e-mail').elements()).toEqual([])
  })
})

describe('the sign-in protection', () => {
  test('links to it lead to its heading', async () => {
    // Replaces the path from the common setup before rendering, so the screen finds the link's
    // target when it mounts.
    router.go(PROTECTION_PATH)
    await open()
    await expect.element(page.getByRole('heading', { name: 'Sign-in protection' })).toHaveFocus()
  })

  test('codes are switched on by a code, and what the server offers decides about the buttons', async () => {
    const on = { ...security, signin_code: true }
    const { last } = await open({
      'POST /me/security/code': { challenge: 'c', email: 'anna@example.org' },
      'PUT /me/security/signin-code': on,
    })
    const panel = section('Sign-in protection')
    // Codes are off at the start, so the only button named "Turn off" belongs to the password
    // sign-in. It is disabled because the account has no strong method to fall back on.
    await expect.element(panel.getByRole('button', { name: 'Turn off' })).toBeDisabled()
    await expect.element(panel.getByText('Add a passkey or link an account first.')).toBeVisible()
    await panel.getByRole('button', { name: 'Turn on' }).click()
    await userEvent.type(page.getByLabelText('Code from the e-mail'), ' 123456 {Enter}')
    await expect.element(panel.getByRole('status')).toHaveTextContent('Sign-in codes are on.')
    await expect.element(panel.getByText('E-mail codes', { exact: true })).toBeVisible()
    // The challenge from the first answer goes back with the code, and the code has lost the
    // spaces typed around it.
    expect(last('PUT /me/security/signin-code')).toEqual({ enabled: true, code: { challenge: 'c', code: '123456' } })
  })

  test('the password is switched off by a passkey, which the password panel sees at once', async () => {
    let asked = false
    const off = { ...security, password_signin: false, strong_method: true, proofs: ['passkey'] }
    const { last } = await open({
      'GET /me/security': { ...security, strong_method: true },
      'PUT /me/security/password-signin': () => {
        // The first request is refused with a demand for proof, and the second, made after the
        // passkey prompt, succeeds. The screen has to repeat the request by itself, as the test
        // presses only once.
        if (asked) return { security: off, ended_sessions: 2 }
        asked = true
        return refusal(403, 'reauth_required')
      },
    })
    confirmPasskey()
    await section('Sign-in protection').getByRole('button', { name: 'Turn off' }).click()
    await expect.element(page.getByText('were signed out: 2.')).toBeVisible()
    // A second press must not turn it on again.
    await expect.element(page.getByRole('heading', { name: 'Sign-in protection' })).toHaveFocus()
    expect(last('PUT /me/security/password-signin')).toEqual({ enabled: false, passkey: assertion })
    // The table would still answer that password sign-in is on, so the password panel can only
    // know this from the answer to the change, through state that both panels share.
    await expect.element(section('Password').getByText('Password sign-in is off.')).toBeVisible()
    expect(button('Change the password').elements()).toEqual([])
  })
})

describe('the passkeys', () => {
  const passkey = { id: 'k', name: 'Phone', synced: true, clone_warning: false, stale: false }

  test('one that the browser already knows is not taken for a lost server', async () => {
    const { sent } = await open({
      'POST /auth/passkey/register/start': { challenge_id: 'n', options: { challenge: 'AAEC', user: { id: 'AAEC' } } },
    })
    const panel = section('Passkeys')
    await expect.element(button('Add a passkey')).toBeDisabled()
    await panel.getByLabelText('Your password').fill('secret')
    const create = vi.spyOn(navigator.credentials, 'create')
    // Browsers reject with InvalidStateError when the device already holds one of the account's
    // passkeys, so the message must say that and not blame the connection.
    create.mockRejectedValue(new DOMException('known', 'InvalidStateError'))
    await button('Add a passkey').click()
    await expect.element(panel.getByRole('alert')).toHaveTextContent("This device's passkey is already registered.")
    // One read comes from opening the screen and the other follows the failed registration, so a
    // passkey missing from the list can show up.
    await expect.poll(() => sent.filter(({ call }) => call === 'GET /me/passkeys')).toHaveLength(2)

    // A dismissed prompt is no error: it shows no message of its own, and the message of the
    // earlier attempt has to go.
    create.mockRejectedValue(new DOMException('closed', 'NotAllowedError'))
    await button('Add a passkey').click()
    await expect.element(panel.getByRole('alert')).not.toBeInTheDocument()
  })

  test('a refused name ends the editing, is said, and can be given again', async () => {
    // Stands for the name stored on the server. The list is built from it at each request, so a
    // rename shows only after a successful change and a new read.
    let name = 'Phone'
    const { table, last } = await open({
      'GET /me/passkeys': () => ({ items: [{ ...passkey, name }] }),
      'PATCH /me/passkeys/k': refusal(500, 'internal'),
    })
    await expect.element(page.getByText('Not used yet, synced between your devices')).toBeVisible()
    await button('Rename passkey Phone').click()
    await page.getByLabelText('Name of the passkey').fill('Laptop')
    await section('Passkeys').getByRole('button', { name: 'Save' }).click()
    await expect.element(section('Passkeys').getByRole('alert')).toBeVisible()
    table['PATCH /me/passkeys/k'] = () => {
      name = 'Laptop'
    }
    // The button still bears the old name, which shows that the refusal closed the editor and left
    // the list as it was.
    await button('Rename passkey Phone').click()
    await page.getByLabelText('Name of the passkey').fill('Laptop')
    await section('Passkeys').getByRole('button', { name: 'Save' }).click()
    await expect.element(button('Rename passkey Laptop')).toHaveFocus()
    expect(last('PATCH /me/passkeys/k')).toEqual({ name: 'Laptop' })
  })

  test('a saved name does not close the row that was opened meanwhile', async () => {
    const other = { ...passkey, id: 'o', name: 'Tablet' }
    const { table } = await open({
      'GET /me/passkeys': { items: [passkey, other] },
      'PATCH /me/passkeys/k': () => undefined,
    })
    await button('Rename passkey Phone').click()
    const list = deferred<object>()
    // From here on the list stays unanswered until the test resolves it. That opens the gap
    // between saving one row and seeing the result, in which the other row is opened.
    table['GET /me/passkeys'] = () => list.promise
    await section('Passkeys').getByRole('button', { name: 'Save' }).click()
    await button('Rename passkey Tablet').click()
    list.resolve({ items: [{ ...passkey, name: 'Laptop' }, other] })
    // Waits until the late list is on the screen. Without this the next check could pass before
    // the list had a chance to close the editor.
    await expect.element(button('Rename passkey Laptop')).toBeVisible()
    await expect.element(page.getByLabelText('Name of the passkey')).toHaveValue('Tablet')
  })
})

test('a new password is checked, sent with the old one and signs the others out', async () => {
  const { last } = await open({ 'PUT /me/password': { ended_sessions: 1 } })
  await button('Change the password').click()
  const [fresh, again] = [
    page.getByLabelText('New password', { exact: true }),
    page.getByLabelText('New password again'),
  ]
  await page.getByLabelText('Current password').fill('old one')
  // Seven characters, one short of the minimum.
  await fresh.fill('1234567')
  await button('Save the password').click()
  await expect.element(page.getByRole('alert')).toHaveTextContent('At least 8 characters')
  // Passwords are never trimmed: the first has nine characters with its trailing space and the
  // second has eight, so they differ. The request further down must carry the space, too.
  await fresh.fill('12345678 ')
  await again.fill('12345678')
  await button('Save the password').click()
  await expect.element(page.getByRole('alert')).toHaveTextContent("The passwords don't match")
  await again.fill('12345678 ')
  await button('Save the password').click()
  await expect.element(page.getByText('The password was changed and 1 other device was signed out.')).toBeVisible()
  expect(last('PUT /me/password')).toEqual({
    new_password: '12345678 ',
    current_password: 'old one',
    sign_out_others: true,
  })
})

describe('deleting the account', () => {
  test('takes its address and ends on the sign-in page', async () => {
    let answer: Response | undefined = refusal(409, 'last_admin')
    const { sent, last } = await open({ 'POST /me/deletion': () => answer })
    await button('Delete my account').click()
    // A wrong address is caught on the screen, so no request leaves. That matters because the
    // request cannot be taken back once it succeeds.
    await page.getByLabelText('Your e-mail').fill('boris@example.org')
    await button('Delete for good').click()
    await expect.element(page.getByRole('alert')).toHaveTextContent("That isn't the e-mail of this account.")
    expect(sent.some(({ call }) => call === 'POST /me/deletion')).toBe(false)

    await page.getByLabelText('Your e-mail').fill(' anna@example.ORG ')
    await section('Delete the account').getByLabelText('Your password').fill('secret')
    await button('Delete for good').click()
    await expect.element(page.getByRole('alert')).toHaveTextContent("You're the only administrator.")
    answer = undefined
    await button('Delete for good').click()
    await expect.poll(() => [router.path, session.status]).toEqual(['/signin', 'anonymous'])
    // The comparison ignores case and outer spaces, but the request keeps the letters as typed and
    // drops only the spaces.
    expect(last('POST /me/deletion')).toEqual({ confirm_email: 'anna@example.ORG', password: 'secret' })
  })

  test('takes its downloads along, also when the answer was lost', async () => {
    // Replaces the real removal, so the test can count the calls and touches no stored downloads.
    const drop = vi.spyOn(offline, 'dropAccount').mockResolvedValue()
    const { table } = await open({
      'POST /me/deletion': () => {
        // The deletion took effect but its answer is lost: the request fails as a broken
        // connection does, and from then on the server no longer knows the session. The screen can
        // learn the outcome only by asking who is signed in.
        table['GET /me'] = refusal(401, 'unauthorized')
        throw new TypeError('connection lost')
      },
    })
    await button('Delete my account').click()
    await page.getByLabelText('Your e-mail').fill('anna@example.org')
    await section('Delete the account').getByLabelText('Your password').fill('secret')
    await button('Delete for good').click()
    await expect.poll(() => [router.path, session.status]).toEqual(['/signin', 'anonymous'])
    expect(drop).toHaveBeenCalledExactlyOnceWith(account.id)
  })

  test('asks for a new sign-in once the last one is too old, and the link to it signs out first', async () => {
    // Without a password the recent sign-in serves as the proof, so no secret has to be typed.
    const fresh = { ...email, password: false }
    const { table, sent } = await open({
      'GET /me/email': fresh,
      'POST /me/deletion': refusal(403, 'reauth_required'),
      'POST /auth/logout': refusal(401, 'unauthorized'),
    })
    await button('Delete my account').click()
    await expect.element(page.getByText('You signed in just now')).toBeVisible()
    await page.getByLabelText('Your e-mail').fill('anna@example.org')
    // The sign-in ages while the form is open. The screen still shows the old status, so it is the
    // refused deletion that brings up the link.
    table['GET /me/email'] = { ...fresh, fresh_sign_in: false }
    await button('Delete for good').click()
    await section('Delete the account').getByRole('link', { name: 'Sign in again' }).click()
    // The encoded path leads back to the account screen after the new sign-in.
    await expect.poll(() => router.path + router.search).toBe('/signin?next=%2Fsettings%2Faccount')
    // The logout itself was refused with a 401, and the person must count as signed out all the
    // same.
    expect(session.status).toBe('anonymous')
    expect(sent.at(-1)?.call).toBe('POST /auth/logout')
  })
})

describe('the linked accounts', () => {
  const lantern = { provider: 'lantern', display_name: 'Lantern', linked_at: '2025-03-02T18:20:00Z' }
  const providers = ['lantern', 'acme', 'google'].map((id) => ({ id, display_name: id }))
  // A locator searches only when it is used, so it can be made once here, before any screen
  // exists.
  const panel = section('Linked accounts')

  // Each row gives the query, the role of the message and part of its text. In the second row an
  // error stands next to a provider name and wins over it, and in the last an unknown code falls
  // back to the general message.
  test.each([
    ['linked=lantern', 'status', 'Lantern is linked.'],
    ['linked=lantern&error=identity_exists', 'alert', 'already'],
    ['error=device_limit', 'alert', 'on as many devices as it may be'],
    ['error=nobody_knows', 'alert', 'Something went wrong. Try again.'],
  ])('coming back with %s says so once', async (query, role, text) => {
    router.go(`/settings/account?${query}`)
    await open({ 'GET /me/identities': { items: [lantern] } })
    await expect.element(panel.getByRole(role)).toHaveTextContent(text)
    // The query is removed once it has been read, so a reload does not repeat the message.
    expect(router.search).toBe('')
  })

  test('the free providers are offered in order, and the last way in stays', async () => {
    await open({
      'GET /me/identities': { items: [lantern] },
      'GET /auth/oidc/providers': { items: providers },
      'DELETE /me/identities/lantern': refusal(409, 'last_sign_in_method'),
    })
    await button('Unlink Lantern').click()
    await expect.element(panel.getByRole('alert')).toHaveTextContent('This is your only way to sign in.')
    const names = panel
      .getByRole('button')
      .elements()
      .map((element) => element.getAttribute('aria-label'))
    // Lantern is already linked and is not offered again. Google comes before acme although the
    // server lists them the other way round, so the screen sorts them itself.
    expect(names).toEqual(['Unlink Lantern', 'Link google', 'Link acme'])
  })

  test('a list that does not load can be asked for again', async () => {
    const { table } = await open({ 'GET /me/identities': refusal(500, 'internal') })
    await expect.element(panel.getByRole('alert')).toHaveTextContent("Couldn't load the linked accounts.")
    table['GET /me/identities'] = { items: [] }
    await panel.getByRole('button', { name: 'Try again' }).click()
    await expect.element(panel.getByText('No account is linked yet.')).toBeVisible()
  })
})

test('an older answer does not replace a newer one', async () => {
  // Holds back the first answer about the e-mail until a newer one has been shown.
  const slow = deferred<EmailStatus>()
  const { table } = await open({
    'GET /me/email': () => slow.promise,
    'PUT /me/security/signin-code': { ...security, signin_code: false },
    'GET /me/security': { ...security, signin_code: true },
  })
  table['GET /me/email'] = { ...email, password: false }
  // Codes and password sign-in are both on, so two buttons share this name, and the first one
  // belongs to the codes. Pressing it makes the screen read the e-mail status again, this time
  // with the changed answer.
  await section('Sign-in protection').getByRole('button', { name: 'Turn off' }).first().click()
  await expect.element(button('Set a password')).toBeVisible()
  slow.resolve(email)
  // Gives the late answer time to do harm. Checked at once, the button would still be there even
  // if the old answer were about to replace it.
  await new Promise((resolve) => setTimeout(resolve, 50))
  await expect.element(button('Set a password')).toBeVisible()
})

test('a password whose change lost its answer is taken for the new one, and the old one is not asked for again', async () => {
  // An HTML page from a gateway says nothing about whether the change was made. It is a function
  // because the body of a Response can be read only once and two calls use it.
  const noAnswer = () => new Response('<h1>Bad gateway</h1>', { status: 502 })
  const { table, sent } = await open({ 'PUT /me/password': noAnswer, 'POST /me/step-up': noAnswer })
  await button('Change the password').click()
  await page.getByLabelText('Current password').fill('old one')
  for (const name of ['New password', 'New password again']) {
    await page.getByLabelText(name, { exact: true }).fill('new words')
  }
  await button('Save the password').click()
  await expect.element(page.getByRole('alert')).toHaveTextContent('answer did not arrive')
  table['PUT /me/password'] = refusal(401, 'invalid_password')
  // From now on the server behaves as if the change had gone through: it accepts only the new
  // password as proof, and a repeated change with the old one would be refused.
  table['POST /me/step-up'] = ({ body }) =>
    (body as { password: string }).password === 'new words' ? {} : refusal(401, 'invalid_password')
  await button('Save the password').click()
  await expect.element(page.getByText('The password was changed.')).toBeVisible()
  // The second press must not send the change again. It proves the new password instead, and
  // success there means that the lost change had worked.
  expect(sent.filter(({ call }) => call === 'PUT /me/password')).toHaveLength(1)
})
