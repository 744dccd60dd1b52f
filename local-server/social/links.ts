/*
 * Keeps the links of all accounts in one array in memory and lets their owners make, revoke and
 * adjust them. Links that have expired or lost their owner are filtered out when read, not
 * removed, so lookups go through `all`. Links and lists depend on each other: adding a link makes
 * its list public, and a list that stops being public drops its link through the listener
 * registered here. The watch terms in a link are changed in place as PINs and devices change.
 */
import { randomUUID } from 'node:crypto'
import type { SocialExchanges } from '#social/exchanges.ts'
import type { GuestDevice, PublicLink } from '#social/records.ts'
import { adultsOnly } from '../accounts/checks.ts'
import { keepSecret, randomToken, type Secret } from '../accounts/secrets.ts'
import { absent, type Handlers, refuse } from '../handlers.ts'
import { type Household, iso } from '../household.ts'
import type { Library, Person } from '../library/library.ts'
import { DAY } from '../library/titles/entries.ts'
import type { Lists } from './lists.ts'

type LinkExchanges = Pick<SocialExchanges, Extract<keyof SocialExchanges, `/me/public-links${string}`>>

/** A device that holds a session on a link. */
export interface Guest extends GuestDevice {
  /** The digest of its key. */
  key: string
}

/**
 * Holds the state that `checkPin` works on: it changes `wrong`, `wrongFrom` and `locked` in place,
 * so callers must pass this object and not a copy.
 */
export interface ViewingPin {
  secret: Secret
  short: boolean
  locked: boolean
  /** Wrong tries since it was set or unlocked: of everybody, and lately by address. */
  wrong: number
  /**
   * By address: the wrong tries so far, and the time in milliseconds until which that address must
   * wait. The count starts again at 0 when a pause begins.
   */
  wrongFrom: Map<string, { count: number; until: number }>
}

/** The terms on which guests watch, and who does. */
export interface Watch {
  max_devices: number
  save_as_file: boolean
  pin?: ViewingPin | undefined
  guests: Guest[]
  /** How often guests have started something. */
  plays: number
}

export interface Link extends Pick<PublicLink, 'id' | 'kind' | 'ref' | 'expires_at'> {
  owner: Person
  token: string
  /** The token works, but its owner is not shown it. */
  token_lost?: boolean
  watch?: Watch | undefined
}

/**
 * A function and not a constant, so that each PIN gets a `Map` of its own. A shared one would mix
 * the tries of different links.
 */
const untried = () => ({ locked: false, wrong: 0, wrongFrom: new Map() })

/**
 * Takes a PIN of any form; `readPin` is what insists on 6 to 8 digits. The length is noted now,
 * because `view` reports it later and the digits are not kept beside the secret.
 */
export const keepPin = async (pin: string): Promise<ViewingPin> => ({
  secret: await keepSecret(pin),
  short: pin.length < 6,
  ...untried(),
})

/**
 * No PIN gives undefined, which each caller reads in its own way: a new link goes without one,
 * while the PIN handler keeps the PIN there is.
 */
function readPin(pin: string | undefined): Promise<ViewingPin> | undefined {
  if (pin === undefined) return
  if (!/^\d{6,8}$/.test(pin)) throw refuse(422, 'invalid', { fields: { '/pin': 'format' } })
  // `test` also accepts a number such as 123456, so it is made a text before it is kept.
  return keepPin(String(pin))
}

/**
 * What owners see of their link. The key of each device is left out, and so is the token when it
 * counts as lost. The PIN fields appear only when a PIN is set.
 */
const view = ({ id, kind, ref, expires_at, token, token_lost, watch }: Link): PublicLink => ({
  id,
  kind,
  ref,
  expires_at,
  ...(!token_lost && { token }),
  ...(watch && { watch: true, pin_set: !!watch.pin, devices: watch.guests.map(({ key: _, ...device }) => device) }),
  ...(watch?.pin && { pin_locked: watch.pin.locked, pin_short: watch.pin.short }),
})

export type Links = ReturnType<typeof createLinks>

/** Addresses that show titles and lists to people without an account. */
export function createLinks({ now, settings, accounts }: Household, library: Library, lists: Lists) {
  /** Newest first. */
  let links: Link[] = []

  // Compares objects and not just ids, so a new account under an old id does not take over its
  // links. Without a profile, the account alone decides.
  const exists = ({ account, profile }: Person) =>
    accounts.get(account.id) === account && (!profile || account.profiles.includes(profile))
  const all = () => links.filter(({ owner, expires_at }) => exists(owner) && Date.parse(expires_at) > now())
  // Goes by account, not by profile: all profiles of an account manage the same links.
  const linksOf = ({ account }: Person) => all().filter(({ owner }) => owner.account === account)
  // The link of another account looks the same as one that does not exist.
  const find = (person: Person, id: string) => linksOf(person).find((link) => link.id === id) ?? absent()

  function dropLinkOf(list: { id: string }): void {
    links = links.filter(({ kind, ref }) => kind !== 'list' || ref !== list.id)
  }
  // Covers lists that are made private or deleted through their own handlers, which know nothing
  // of links.
  lists.onClose(dropLinkOf)

  function add(made: Omit<Link, 'id'>): Link {
    if (made.kind === 'list') {
      // A list has one address at a time.
      const list = lists.own(made.owner, made.ref)
      // Must come before the new link is stored, or it would be dropped along with the old one.
      dropLinkOf(list)
      lists.setVisibility(list, 'public')
    }
    const link = { id: randomUUID(), ...made }
    links.unshift(link)
    return link
  }

  function revoke(link: Link): void {
    // The link goes first. Making the list private then calls `dropLinkOf`, which finds nothing
    // more of this link to remove.
    links = links.filter((each) => each !== link)
    if (link.kind === 'list') lists.setVisibility(lists.own(link.owner, link.ref), 'private')
  }

  /** Why an account may not let guests watch; nothing when it may. */
  function watchRefusal({ account }: Person) {
    // The general switch comes first and holds for admins too; the setting for members matters
    // only when it is on.
    if (!settings.guest.enabled) return 'guest_off'
    if (account.role !== 'admin' && !settings.guest.members_may_share) return 'guest_admin_only'
  }

  const handlers: Handlers<LinkExchanges> = {
    '/me/public-links': {
      get: ({ session }) => ({
        links: linksOf(session).map(view),
        guest: { allowed: !watchRefusal(session), max_lifetime_days: settings.guest.max_lifetime_days },
      }),
      async post({ session, body }) {
        const { kind, ref, expires_in_days: days, watch, max_devices = 1, save_as_file = false } = body
        adultsOnly(session)
        if (kind !== 'list') library.open(session, ref)
        else if (watch) throw refuse(422, 'invalid', { fields: { '/watch': 'invalid' } })
        const refusal = watch && watchRefusal(session)
        if (refusal) throw refuse(403, refusal)
        // Written as a negation so that undefined or NaN fails as well, since every comparison
        // with them is false. With `watch` the upper limit comes from the settings, otherwise it
        // is 90 days.
        if (!(days >= 1 && days <= (watch ? settings.guest.max_lifetime_days : 90))) {
          throw refuse(422, 'invalid', { fields: { '/expires_in_days': 'range' } })
        }
        if (!(max_devices >= 1 && max_devices <= 50)) {
          throw refuse(422, 'invalid', { fields: { '/max_devices': 'range' } })
        }
        // `readPin` is awaited while the argument is built, before `add` runs, so a refused PIN
        // leaves no link behind and the list's visibility untouched.
        const link = add({
          kind,
          ref,
          token: randomToken(),
          expires_at: iso(now() + days * DAY),
          owner: { account: session.account, profile: session.profile },
          watch: watch && { max_devices, save_as_file, pin: await readPin(body.pin), guests: [], plays: 0 },
        })
        return view(link)
      },
    },
    '/me/public-links/{link_id}': { delete: ({ session, path }) => void revoke(find(session, path.link_id)) },
    '/me/public-links/{link_id}/pin': {
      async post({ session, path, body }) {
        const watch = find(session, path.link_id).watch ?? absent()
        // A PIN in the body replaces the old one. Without one, the old secret stays but its lock
        // and counts are cleared, which is how an owner unlocks it. A link that never had a PIN
        // stays without.
        watch.pin = (await readPin(body.pin)) ?? (watch.pin && { ...watch.pin, ...untried() })
      },
    },
    '/me/public-links/{link_id}/devices/{device_id}': {
      delete({ session, path }) {
        const watch = find(session, path.link_id).watch ?? absent()
        const guest = watch.guests.find(({ id }) => id === path.device_id) ?? absent()
        watch.guests = watch.guests.filter((each) => each !== guest)
      },
    },
  }

  return {
    handlers,
    add,
    revoke,
    watchRefusal,
    /** Of every account. */
    all,
    /** The link of an address, while it works: those of a closed account rest until it is opened again. */
    byToken: (token: string) => all().find((link) => link.token === token && !link.owner.account.suspended),
  }
}
