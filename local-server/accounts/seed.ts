/*
 * Fills a household with sample accounts, devices and invitations. seedAccounts has to be finished
 * before seedInvitations runs, because the first account becomes the inviter and without one no
 * invitation is made. Passwords and PINs stand in the sample as plain text and are hashed while
 * the accounts are built. Times are counted back from the household's clock, and ids are derived
 * from e-mails and names.
 */
import { createHash } from 'node:crypto'
import type { Share } from '#accounts/records.ts'
import type { Household } from '../household.ts'
import { newProfile } from './profiles.ts'
import { keepSecret } from './secrets.ts'
import { type Invitations, newAccount } from './sign-in/invitations.ts'
import { newDevice } from './sign-in/sign-in.ts'
import type { AccountState, ProfileState } from './state.ts'

/** An account of the sample household, as it is announced at the start. */
export interface Person {
  email: string
  /**
   * Left out for an account that has no password to sign in with.
   */
  password?: string
  /** What it is good for. */
  about: string
}

/**
 * The PIN is plain text here, where a kept profile holds a hash.
 */
type ProfileSeed = Partial<Omit<ProfileState, 'pin'>> & Pick<ProfileState, 'name' | 'color'> & { pin?: string }
type AccountSeed = Partial<Omit<AccountState, 'password' | 'profiles' | 'devices'>> & { profiles?: ProfileSeed[] }

const DAY = 86_400_000

const rule = { allowed: true, approval: 'manual' } as const
/**
 * The widest share, which the accounts below narrow by spreading it. A spread copies one level
 * only, so a change inside `requests` has to spread that as well, as Daniel's film quota does;
 * otherwise the other kinds of request would be lost.
 */
const everything: Share = {
  all_libraries: true,
  libraries: [],
  collections: [],
  folders: [],
  may_download: true,
  requests: { films: rule, series: rule, uhd: { ...rule, allowed: false }, music: rule, manage: false },
}

/**
 * The order matters. The first account invites the others, the position sets how long ago an
 * account was active, and the tests pick profiles by their place in the list.
 */
const sample: (Person & { account: AccountSeed })[] = [
  {
    email: 'anna@orvan.test',
    password: 'harbour lights',
    about: 'administrator, two profiles',
    account: {
      display_name: 'Anna Morozova',
      role: 'admin',
      profiles: [
        { name: 'Anna', color: '#6c8cff', audio_langs: ['en', 'ru'], sub_langs: ['ru'] },
        { name: 'Гости', color: '#c9c9d1' },
      ],
    },
  },
  {
    email: 'daniel@orvan.test',
    password: 'paper boats',
    about: 'a family: a profile with PIN 2468 and two for children',
    account: {
      display_name: 'Daniel Reed',
      share: { ...everything, requests: { ...everything.requests, films: { ...rule, quota_per_month: 10 } } },
      profiles: [
        { name: 'Daniel', color: '#7fd6a4', audio_langs: ['en'] },
        { name: 'Катя', color: '#d79bff', pin: '2468', audio_langs: ['ru'], sub_langs: ['ru', 'en'] },
        { name: 'Mia', color: '#ffe58f', kids: true, rating_cap: '6+' },
        { name: 'Лев', color: '#ff8a5c', kids: true, rating_cap: '12+', audio_langs: ['ru'] },
      ],
    },
  },
  {
    email: 'olga@orvan.test',
    password: 'пароль12',
    about: 'a single profile, so nothing to pick',
    account: {
      display_name: 'Ольга Петрова',
      share: { ...everything, rating_cap: 16 },
      profiles: [{ name: 'Ольга', color: '#ff7a90', audio_langs: ['ru'], sub_langs: ['ru'] }],
    },
  },
  {
    email: 'tom@orvan.test',
    password: 'slow train',
    about: 'also asks for a mailed code',
    account: {
      display_name: 'Tom Whitaker',
      share: { ...everything, may_download: false },
      signin_code: true,
      profiles: [{ name: 'Tom', color: '#5ec8e5' }],
    },
  },
  {
    email: 'vera@orvan.test',
    about: 'no password: signs in through a provider',
    account: {
      display_name: 'Вера',
      share: everything,
      identities: [
        {
          provider: 'lantern',
          subject: 'vera',
          display_name: 'Lantern',
          origin: { added_at: Date.UTC(2025, 2, 2, 18, 20), session: undefined },
        },
      ],
      profiles: [{ name: 'Вера', color: '#ff8a5c', audio_langs: ['ru'] }],
    },
  },
  {
    email: 'igor@orvan.test',
    password: 'first visit',
    about: 'just joined, address not confirmed, no profile yet',
    account: { display_name: 'Igor', share: everything, email_verified: false },
  },
  {
    email: 'marta@orvan.test',
    password: 'two folders',
    about: 'may open one library, one collection and two folders',
    account: {
      display_name: 'Marta Kowalska',
      share: {
        ...everything,
        all_libraries: false,
        libraries: ['music'],
        collections: ['collection-by-the-sea'],
        folders: ['classics/1920s', 'classics/1930s'],
      },
      profiles: [{ name: 'Marta', color: '#ffe58f' }],
    },
  },
  {
    email: 'pavel@orvan.test',
    password: 'closed door',
    about: 'access is closed',
    account: {
      display_name: 'Павел Орлов',
      share: { ...everything, rating_cap: 12 },
      suspended: true,
      profiles: [{ name: 'Павел', color: '#c9c9d1' }],
    },
  },
]

/**
 * `days` is how long ago the device was last seen, and fractions are allowed: 0.1 is 2.4 hours.
 * With `signedIn` false the device is listed but has no session.
 */
type DeviceSeed = Parameters<typeof newDevice>[0] & { days: number; signedIn: boolean }

const takesDownloads = {
  remote_target: false,
  offline_target: true,
  media: { video_codecs: ['h264'], audio_codecs: ['aac'], containers: ['mp4'] },
}

/** What the family signed in on before: the account's devices are not empty. */
const familyDevices: DeviceSeed[] = [
  { name: 'Living room', kind: 'tv', days: 0.1, signedIn: true },
  {
    name: 'Катин телефон',
    kind: 'phone',
    offline_bytes: 3_400_000_000,
    capabilities: takesDownloads,
    days: 1,
    signedIn: true,
  },
  { name: 'Old tablet', kind: 'tablet', capabilities: takesDownloads, days: 45, signedIn: false },
]

function seedDevices(account: AccountState, { now, sessions }: Household): void {
  for (const { days, signedIn, ...fields } of familyDevices) {
    const seen = now() - days * DAY
    // Every device starts on the account's first profile, so the account must have one for this to
    // be set.
    const device = { ...newDevice(fields, seen), profile: account.profiles[0] }
    account.devices.push(device)
    if (!signedIn) continue
    const { profile } = device
    // Opened as password sign-ins, these sessions are among those that end when the account closes
    // its password sign-in.
    const session = sessions.open({
      account,
      device,
      profile,
      method: 'password',
      ip: '192.168.1.24',
      new_device: false,
    })
    // Set after opening, so that the session was last seen when its device was.
    session.last_seen_at = seen
  }
}

/** The same at every start: a browser keeps its downloads by profile. */
const lastingId = (name: string) => createHash('sha1').update(name).digest('hex').slice(0, 24)

export async function seedAccounts(household: Household): Promise<Person[]> {
  // A copy for each household: what is changed in one does not reach the sample or a household
  // seeded later in the same process.
  const people = structuredClone(sample)
  // Hashing may finish in any order, but Promise.all keeps the order of the sample, which the loop
  // below and the choice of inviter rely on. The sample's fields come after the defaults, so the
  // e-mail serves as display name only where none is given. A profile's id comes from e-mail and
  // name together, so two profiles of one account need different names, and a renamed one gets a
  // new id.
  const made = await Promise.all(
    people.map(async ({ email, password, account: { profiles = [], ...fields } }) =>
      newAccount({
        id: lastingId(email),
        email,
        display_name: email,
        ...fields,
        ...(password && { password: await keepSecret(password) }),
        profiles: await Promise.all(
          profiles.map(async ({ pin, ...profile }) =>
            newProfile({
              id: lastingId(email + profile.name),
              has_past: true,
              ...profile,
              ...(pin && { pin: await keepSecret(pin) }),
            }),
          ),
        ),
      }),
    ),
  )
  for (const [i, account] of made.entries()) {
    household.accounts.set(account.id, account)
    // The gaps grow with the square of the position: 0 days for Anna, 1 for Daniel, 4 for Ольга, 9
    // for Tom. Igor has no profile yet and so gets no such time.
    if (account.profiles.length > 0) account.last_active_at = household.now() - i * i * DAY
    // Found by display name, so renaming Daniel in the sample alone would leave the family without
    // devices.
    if (account.display_name === 'Daniel Reed') seedDevices(account, household)
  }
  // Drops the account seed and keeps what is announced: e-mail, password and purpose.
  return people.map(({ account: _, ...person }) => person)
}

/** An invitation of every kind; their mails lie in the mailbox from the start. */
export function seedInvitations({ accounts, mail, now }: Household, invitations: Invitations): void {
  // Takes the account that was added first, which is the administrator of the sample.
  const [inviter] = accounts.values()
  if (!inviter) return
  // What the invitations have in common: open to anyone, valid for seven days, no proof of the
  // address. Each one below overrides what sets it apart.
  const common = { inviter, share: everything, created_at: now(), expires_at: now() + 7 * DAY, verify_address: false }
  invitations.add({ ...common, token: 'welcome-anyone' })
  invitations.add({
    ...common,
    token: 'welcome-lena',
    email: 'lena@orvan.test',
    share: { ...everything, rating_cap: 12 },
  })
  invitations.add({ ...common, token: 'welcome-proven', verify_address: true })
  // Made eight days ago and over since yesterday, so it keeps the usual life of seven days.
  invitations.add({ ...common, token: 'welcome-expired', created_at: now() - 8 * DAY, expires_at: now() - DAY })
  // Added like the others and marked as used afterwards.
  invitations.add({ ...common, token: 'welcome-used' }).status = 'used'

  // Only sends the mail and creates no invitation, so the token has to be one that was added
  // above. The expired and the used invitation get no mail and are reached by their tokens alone.
  const invite = (to: string, token: string, text: string) =>
    mail.send({ to, subject: `${inviter.display_name} invites you`, text, token, path: `/invite?token=${token}` })
  invite('neighbour@orvan.test', 'welcome-proven', 'Asks for an address and proves it first.')
  invite('lena@orvan.test', 'welcome-lena', 'Works for this address alone.')
  invite('anybody@orvan.test', 'welcome-anyone', 'Works for whoever opens it.')
}
