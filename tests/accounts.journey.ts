/*
 * Walks the pages through the ways into an account and the links that mails carry. A test makes
 * the page ask for a mail, waits until the page shows that it was sent, and then reads its code or
 * path through `house.control`. The tests share one house, since that fixture lasts for the whole
 * file, so a changed password, a paused sign-in or an old mail stays behind for the tests further
 * down. Several sign-ins are judged twice: by the address reached, and by the old form having left
 * the page.
 */
import type { Page } from 'playwright-core'
import { describe, expect } from 'vitest'
import type { House } from '../scripts/visit.ts'
import { it } from './app.ts'
import { signIn } from './sign-in.ts'

/**
 * Either address ends a sign-in. The pattern wants the path to stop there: `/media/home?x=1`
 * matches, `/media/home/x` does not.
 */
const home = (page: Page) => page.waitForURL(/\/(home|who)(\?|$)/)

/**
 * Takes the first mail and does not wait for one, so a caller that causes a mail has to see it
 * sent before. The test with marta reads two different mails to one address in turn, which works
 * only while the newest comes first.
 */
const mailTo = (house: House, address: string) => {
  const mail = house.control.mails(address)[0]
  if (!mail) throw new Error(`no mail to ${address}`)
  return mail
}

/** Mails name paths below the server's address; the application lies deeper. */
const linkIn = (house: House, address: string) => (mailTo(house, address).path ?? '').slice(1)

it('Back from the account finds the settings as they were left', async ({ visit }) => {
  const page = await visit({ as: 'daniel@orvan.test', device: 'phone' })
  await page.goto('settings')
  const account = page.locator('main a[href$="/settings/account"]')
  // The longest group, which is read from the server.
  const kinds = page.locator('main .kinds')
  // Both have to be there before leaving; otherwise the page left behind would be shorter than the
  // one to come back to.
  await Promise.all([account, kinds].map((each) => each.waitFor()))
  await account.click()
  await page.waitForURL(/settings\/account$/)
  await page.goBack()
  await kinds.waitFor()
  // The box is measured from the top of the viewport, so a positive `y` means that the link has
  // not been scrolled out above it. Polled, because the position may settle after the list has
  // come.
  await expect.poll(async () => (await account.boundingBox())?.y).toBeGreaterThan(0)
})

describe('signing in', () => {
  it('with a mailed code after the password', async ({ house, visit }) => {
    const page = await visit()
    await page.goto('signin')
    await signIn(page, 'tom@orvan.test', 'slow train')
    // Without the space and the dash these are five digits, one short, so the form has to ask for
    // six instead of signing in.
    await page.getByLabel('Code from the e-mail').fill('12 34-5')
    await page.getByRole('button', { name: 'Sign in', exact: true }).click()
    await page.getByText('Enter the six digits from the e-mail').waitFor()
    const { code = '' } = mailTo(house, 'tom@orvan.test')
    // A code such as 123456 is typed as "123 456": a space between the halves must not matter.
    await page.getByLabel('Code from the e-mail').fill(`${code.slice(0, 3)} ${code.slice(3)}`)
    await page.getByRole('button', { name: 'Sign in', exact: true }).click()
    await home(page)
    // The address can change before the old view is gone, so its absence is polled and not read
    // once.
    await expect.poll(() => page.getByText('Enter the code').count()).toBe(0)
  })

  it('with a mailed link while the password is paused', async ({ house, visit }) => {
    const page = await visit()
    await page.goto('signin')
    const data = { email: 'anna@orvan.test', password: 'wrong' }
    // Each poll is one more wrong attempt, repeated until the server answers 429. The number of
    // attempts it allows is therefore not written down here.
    await expect.poll(async () => (await page.request.post('api/v1/auth/password/login', { data })).status()).toBe(429)
    // This password is the right one, and the pause has to hold against it as well.
    await signIn(page, 'anna@orvan.test', 'harbour lights')
    await page.getByRole('heading', { name: 'Password sign-in is paused' }).waitFor()
    await page.getByRole('button', { name: 'E-mail me a sign-in link' }).click()
    await page.getByRole('heading', { name: 'Check your e-mail' }).waitFor()
    await page.goto(linkIn(house, 'anna@orvan.test'))
    await home(page)
    // The token came in the address of the link and must not stay there after the sign-in.
    expect(page.url()).not.toContain('token')
  })

  it('with a passkey, once one was added', async ({ visit }) => {
    const page = await visit({ as: 'olga@orvan.test' })
    // Virtual authenticators exist only in the DevTools protocol, so this test needs a Chromium
    // browser. `WebAuthn.enable` has to come before the authenticator is added. With the options
    // below it stores the passkey itself and confirms presence and user at once, so no prompt
    // waits for a hand.
    const devtools = await page.context().newCDPSession(page)
    await devtools.send('WebAuthn.enable')
    await devtools.send('WebAuthn.addVirtualAuthenticator', {
      options: {
        protocol: 'ctap2',
        transport: 'internal',
        hasResidentKey: true,
        hasUserVerification: true,
        isUserVerified: true,
        automaticPresenceSimulation: true,
      },
    })
    // This authenticator would answer the autofill by itself, before anybody saw the sign-in page.
    await page.addInitScript(() => {
      PublicKeyCredential.isConditionalMediationAvailable = () => Promise.resolve(false)
    })
    // An init script runs in documents opened after it was added, so this navigation has to follow
    // it.
    await page.goto('settings/account')
    const passkeys = page.getByRole('region', { name: 'Passkeys' })
    await passkeys.getByLabel('Your password', { exact: true }).fill('пароль12')
    await passkeys.getByRole('button', { name: 'Add a passkey' }).click()
    // The button to remove it shows that the passkey was stored; signing out earlier could leave
    // nothing to sign in with.
    await passkeys.getByRole('button', { name: /^Remove/ }).waitFor()
    await page.getByRole('button', { name: /Profile menu/ }).click()
    await page.getByRole('button', { name: 'Sign out' }).click()
    await page.getByRole('heading', { name: 'Welcome' }).waitFor()
    await page.getByRole('button', { name: 'Use a passkey' }).click()
    await home(page)
    await expect.poll(() => page.getByRole('heading', { name: 'Welcome' }).count()).toBe(0)
  })

  it('with a provider', async ({ visit }) => {
    const page = await visit()
    await page.goto('signin?next=%2Ffriends')
    await page.getByRole('link', { name: 'Continue with Lantern' }).click()
    // The start address holds `%2Ffriends`, without a plain slash, so it does not match and the
    // wait really lasts until the provider has sent the browser back.
    await page.waitForURL(/\/(friends|who)/)
    expect(page.url()).not.toContain('error')
  })

  it('on a TV, with a code that a phone approves', async ({ visit }) => {
    const tv = await visit({ device: 'tv' })
    await tv.goto('signin')
    // The code is two groups of four, such as AB12-CD34, and is read from the screen as a person
    // would do it.
    const code = (
      await tv
        .getByText(/^[A-Z0-9]{4}-[A-Z0-9]{4}$/)
        .first()
        .innerText()
    ).trim()
    const phone = await visit({ device: 'phone', as: 'olga@orvan.test' })
    await phone.goto(`link?code=${code}`)
    await phone.getByRole('button', { name: 'Continue' }).click()
    await phone.getByRole('button', { name: 'Sign it in' }).click()
    await phone.getByRole('heading', { name: /is signed in/ }).waitFor()
    // Nothing is pressed on the TV: it has to notice the approval by itself.
    await home(tv)
    await expect.poll(() => tv.getByText(code).count()).toBe(0)
  })
})

describe('mailed links', () => {
  it('an invitation proves its address, creates the account and opens the library', async ({ house, visit }) => {
    const page = await visit()
    // The invitation went to one address and is accepted for another, which is why the new address
    // has to be proved by a code of its own.
    await page.goto(linkIn(house, 'neighbour@orvan.test'))
    await page.getByLabel('E-mail').fill('sasha@orvan.test')
    await page.getByRole('button', { name: 'Send the link' }).click()
    await page.getByLabel('Code from the e-mail').waitFor()
    await page.getByLabel('Code from the e-mail').fill(mailTo(house, 'sasha@orvan.test').code ?? '')
    await page.getByRole('button', { name: 'Continue', exact: true }).click()
    await page.getByLabel('What should we call you').fill('Саша')
    // Five characters, where eight are needed. The refusal must leave the form usable, as the same
    // button is pressed again with a longer password.
    await page.getByLabel('Password', { exact: true }).fill('seven')
    await page.getByRole('button', { name: 'Accept the invitation' }).click()
    await page.getByText('At least 8 characters', { exact: true }).waitFor()
    await page.getByLabel('Password', { exact: true }).fill('long enough')
    await page.getByRole('button', { name: 'Accept the invitation' }).click()
    await home(page)
    // `getItem` gives null for a missing key, so the invitation kept for this tab must be removed,
    // not just emptied.
    expect(await page.evaluate(() => sessionStorage.getItem('orvan.invite'))).toBeNull()
  })

  it('a new password signs every device out', async ({ house, visit }) => {
    const elsewhere = await visit({ as: 'daniel@orvan.test' })
    await elsewhere.goto('friends')
    // The second device has to be up and signed in before the password changes, or its way to the
    // sign-in page would prove nothing.
    await elsewhere.getByRole('navigation', { name: 'Main navigation' }).waitFor()

    const page = await visit()
    await page.goto('signin')
    await page.getByRole('link', { name: 'Forgot your password?' }).click()
    await page.getByLabel('E-mail').fill('daniel@orvan.test')
    await page.getByRole('button', { name: 'Send link' }).click()
    await page.getByRole('heading', { name: 'Check your e-mail' }).waitFor()
    await page.goto(linkIn(house, 'daniel@orvan.test'))
    await page.locator('form').getByLabel('New password').fill('снова дома')
    await page.getByLabel('Once more').fill('снова дома')
    await page.getByRole('button', { name: 'Save password' }).click()
    await page.getByRole('heading', { name: 'Password updated' }).waitFor()
    await page.getByRole('link', { name: 'Sign in' }).click()
    await signIn(page, 'daniel@orvan.test', 'снова дома')
    await home(page)
    // This page is not touched after the reset. It has to leave by itself, and to keep the place
    // it was at as `next`.
    await elsewhere.waitForURL(/signin/)
    expect(elsewhere.url()).toContain('next=%2Ffriends')
  })

  it('a link that ends the sign-in still says what it has done', async ({ house, visit }) => {
    const email = 'marta@orvan.test'
    const page = await visit({ as: email })
    // Reads the mail anew at each call, so the second call opens the later one. It waits until the
    // page marks its hub as open, so that the sign-in ends under a page that is connected.
    const openLink = async () => {
      await page.goto(linkIn(house, email))
      await page.waitForFunction(() => document.documentElement.dataset.hub === 'open')
    }
    await page.request.post('api/v1/auth/password/reset', { data: { email } })
    await openLink()
    await page.locator('form').getByLabel('New password').fill('long enough')
    await page.getByLabel('Once more').fill('long enough')
    await page.getByRole('button', { name: 'Save password' }).click()
    await page.getByRole('heading', { name: 'Password updated' }).waitFor()

    await page.getByRole('link', { name: 'Sign in' }).click()
    await signIn(page, email, 'long enough')
    await home(page)
    const data = { new_email: 'stolen@orvan.test', password: 'long enough' }
    // Were this request refused, `openLink` would find the older reset mail again and fail in a
    // misleading place. The mail is looked up under the present address, not under `new_email`.
    expect((await page.request.post('api/v1/me/email', { data })).ok()).toBe(true)
    await openLink()
    await page.getByRole('button', { name: 'This was not me' }).click()
    // Pressing the button ends the sign-in of this very page, and the outcome has to be shown all
    // the same.
    await page.getByRole('heading', { name: 'Thank you' }).waitFor()
  })

  it('the link below a notification stops the mails', async ({ house, visit }) => {
    const page = await visit()
    // Searches by path instead of taking the first mail, because the sign-in test above leaves tom
    // a mail with a code in the same house.
    const { path } = house.control.mails('tom@orvan.test').find((mail) => mail.path?.includes('unsubscribe')) ?? {}
    await page.goto(`${path}`.slice(1))
    await page.getByRole('button', { name: 'Unsubscribe' }).click()
    await page.getByRole('heading', { name: 'You are unsubscribed' }).waitFor()
    // The button is offered for a made-up token too; the answer to pressing it tells that the link
    // is void, and then the button has to go.
    await page.goto('unsubscribe?t=guessed')
    await page.getByRole('button', { name: 'Unsubscribe' }).click()
    await page.getByRole('heading', { name: 'This link does not work' }).waitFor()
    expect(await page.getByRole('button', { name: 'Unsubscribe' }).count()).toBe(0)
  })

  it('a dead link says so', async ({ visit }) => {
    const page = await visit()
    await page.goto('email-change/confirm?token=gone')
    await page.getByRole('heading', { name: 'This link no longer works' }).waitFor()
    // The token leaves the address even when it was of no use.
    expect(page.url()).not.toContain('gone')
  })
})
