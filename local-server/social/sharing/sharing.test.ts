/*
 * Exercises account administration, shares and invitations end to end through the API of a sample
 * household. `open` signs in `anna`, who administers, and `olga`, a member, and selects a profile
 * for both. It also hands out the stored account of `olga`, so a test can look at or alter state
 * that no request reaches. Each test opens a household of its own, and within a test the order of
 * the steps matters, since later expectations build on earlier requests.
 */
import { expect, test } from 'vitest'
import type { Share } from '#accounts/records.ts'
import { everythingShare, nothingShare, withoutRequests } from '#social/shares.ts'
import { type Ask, openHousehold } from '../../testing.ts'

const OLGA = ['olga@orvan.test', 'пароль12'] as const

/**
 * Selects the profile at a place in the list and answers the same asker, so that signing in and
 * choosing fit into one expression.
 */
async function choose(ask: Ask, index = 0): Promise<Ask> {
  await ask('POST', `/profiles/${(await ask('GET', '/profiles')).body.items[index].id}/select`, {})
  return ask
}

async function open() {
  const house = await openHousehold()
  const [anna, olga] = [await choose(await house.anna()), await choose(await house.signedIn(...OLGA))]
  const account = house.household.accountByEmail(OLGA[0])
  if (!account) throw new Error('no such account')
  return { ...house, anna, olga, account, user: `/admin/users/${account.id}` }
}

const ids = ({ items }: { items: { id: string }[] }) => items.map(({ id }) => id)

test('a member opens exactly what the share names, as soon as it is saved', async () => {
  const { anna, olga, account, user } = await open()
  const titles = ['metropolis', 'night-ferry', 'greyfriars-lane-s1e03']
  // Asks for the titles side by side but filters the original list, so the result keeps its order
  // and can be compared with `toEqual`. Any status other than 200 counts as closed.
  const opened = async () => {
    const answers = await Promise.all(titles.map((id) => olga('GET', `/items/${id}`)))
    return titles.filter((_, i) => answers[i]?.status === 200)
  }
  // The folder is named after the decade of the series: a year of 1987 would give 1987 - 7 = 1980
  // and so `series/1980s`.
  const { year } = (await anna('GET', '/items/greyfriars-lane')).body
  const cases: [Partial<Share>, string[]][] = [
    [{ all_libraries: true }, titles],
    [{ all_libraries: true, rating_cap: 0 }, []],
    [{ libraries: ['classics'] }, ['metropolis']],
    [{ folders: [`series/${year - (year % 10)}s`] }, ['greyfriars-lane-s1e03']],
    [{ collections: ['collection-night-ferry'] }, ['night-ferry']],
  ]
  for (const [share, expected] of cases) {
    // Every case is laid over `nothingShare` and replaces the whole share, so nothing given by the
    // case before can make this one pass.
    await anna('PUT', `${user}/share`, { ...nothingShare, ...share })
    expect(await opened(), JSON.stringify(share)).toEqual(expected)
  }
  // The share of the last case is still in force here, and it names a single collection.
  const collections = ids((await olga('GET', '/collections?limit=100')).body)
  expect(collections).toContain('collection-night-ferry')
  expect(collections).not.toContain('collection-paper-tigers')
  expect((await olga('GET', '/collections/collection-paper-tigers')).status).toBe(404)

  // The share handler cannot bring about this state, because `readShare` refuses a missing share.
  // It is therefore made on the stored account, and has to open nothing.
  delete account.share
  expect(await opened()).toEqual([])
  expect((await olga('GET', '/libraries')).body.items).toEqual([])
})

test('closing access, restoring the sign-in and removing each end the sessions', async () => {
  const { anna, olga, user, signedIn, lastMail } = await open()
  const isIn = async (ask: Ask) => (await ask('GET', '/me')).status === 200

  await anna('POST', `${user}/suspend`)
  // The first answer is for the session that was already open, the second for a new attempt with
  // the right password.
  expect([await isIn(olga), await isIn(await signedIn(...OLGA))]).toEqual([false, false])
  await anna('POST', `${user}/unsuspend`)
  const again = await signedIn(...OLGA)
  expect(await isIn(again)).toBe(true)

  await anna('POST', `${user}/restore-sign-in`)
  // The account is not suspended this time. The new attempt fails because restoring the sign-in
  // deleted the password.
  expect([await isIn(again), await isIn(await signedIn(...OLGA))]).toEqual([false, false])
  expect(lastMail(OLGA[0])?.subject).toBe('Your sign-in was restored')

  // The address of somebody else does not confirm the removal, while the right one does in any
  // case. The 404 afterwards shows that the account is gone.
  expect((await anna('DELETE', `${user}?confirm_email=tom@orvan.test`)).status).toBe(422)
  expect((await anna('DELETE', `${user}?confirm_email=OLGA@orvan.test`)).status).toBe(204)
  expect((await anna('POST', `${user}/unsuspend`)).status).toBe(404)
})

test('an administrator locks nobody out of the administration and takes no address away', async () => {
  const { anna, olga, user } = await open()
  const own = `/admin/users/${(await anna('GET', '/me')).body.id}`
  expect((await olga('POST', `${own}/suspend`)).status).toBe(403)
  expect((await anna('PUT', `${own}/role`, { role: 'member' })).body.code).toBe('last_admin')
  expect((await anna('PUT', `${user}/email`, { email: 'Tom@orvan.test' })).body.fields).toMatchObject([
    { field: '/email', code: 'taken' },
  ])
  // With a second administrator, the refusal to act on oneself changes from `last_admin` to
  // `own_account`. The same step puts the e-mail of `olga` out of reach, hence `admin_account`.
  await anna('PUT', `${user}/role`, { role: 'admin' })
  expect((await anna('POST', `${own}/suspend`)).body.code).toBe('own_account')
  expect((await anna('PUT', `${user}/email`, { email: 'new@orvan.test' })).body.code).toBe('admin_account')
})

test('an invite with a template signs somebody up with its share, once', async () => {
  const { anna, browser, household, lastMail } = await open()
  const request = { expires_in_days: 7, locale: 'ru', email: 'new@orvan.test', template_id: 'template-classics' }
  const { invite, token, url, mail_sent } = (await anna('POST', '/me/invites', request)).body
  expect([url, mail_sent]).toEqual([`http://localhost/invite?token=${token}`, true])
  expect(lastMail('new@orvan.test')?.token).toBe(token)
  // The token is known from the answer and the mail. Searching the whole text of the list finds it
  // under whatever key it might stand.
  expect(JSON.stringify((await anna('GET', '/admin/invites')).body)).not.toContain(token)

  await browser()('POST', `/invites/${token}`, { display_name: 'New', password: 'long enough' })
  // Both values come from the template `template-classics`, since the request itself carried no
  // share.
  expect(household.accountByEmail('new@orvan.test')?.share).toMatchObject({ libraries: ['classics'], rating_cap: 12 })
  expect((await anna('DELETE', `/admin/invites/${invite.id}`)).body.code).toBe('invite_used')

  // Without a public address the invitation is still made, only without a link. Without mail, one
  // that names an address is refused.
  household.settings.public_url = undefined
  household.mail.configured = false
  const plain = { expires_in_days: 1, share: everythingShare }
  expect((await anna('POST', '/me/invites', plain)).body).not.toHaveProperty('url')
  expect((await anna('POST', '/me/invites', { ...plain, email: 'x@orvan.test' })).body.code).toBe('mail_not_configured')
})

test('members invite only when allowed, with no more than they have, and not after their access is closed', async () => {
  const { anna, olga, account, user, daniel, browser } = await open()
  const own = withoutRequests(account.share ?? nothingShare)
  const invite = (share: Share, ask = olga) => ask('POST', '/me/invites', { expires_in_days: 7, share })
  expect((await olga('GET', '/me/invites')).status).toBe(403)
  expect((await invite(own)).body.code).toBe('invites_disabled')

  await anna('PUT', '/admin/invite-settings', { members_may_invite: true })
  expect((await olga('GET', '/me')).body.may_invite).toBe(true)
  expect((await invite(everythingShare)).body.code).toBe('exceeds_own')
  // The rest of the share fits, so the right to manage requests is enough by itself to exceed.
  expect((await invite({ ...own, requests: { ...own.requests, manage: true } })).body.code).toBe('exceeds_own')
  // Even a share that gives nothing is refused, so the reason is the chosen profile and not the
  // share.
  expect((await invite(nothingShare, await choose(await daniel(), 2))).body.code).toBe('kids_restricted')
  const [others] = ids((await anna('GET', '/admin/invites')).body)
  // The first invitation in the administrators' list is not hers, and to her it answers as if it
  // did not exist.
  expect((await olga('DELETE', `/me/invites/${others}`)).status).toBe(404)

  const { token } = (await invite(own)).body
  expect((await browser()('GET', `/invites/${token}`)).status).toBe(200)
  await anna('POST', `${user}/suspend`)
  // Suspending the inviter revoked the invitation that was still pending, so the same token that
  // just answered 200 is now turned down.
  expect((await browser()('GET', `/invites/${token}`)).body.code).toBe('invite_revoked')
})
