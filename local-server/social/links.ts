import { randomBytes, randomUUID } from 'node:crypto'
import type { SocialExchanges } from '#social/exchanges.ts'
import type { PublicLink } from '#social/records.ts'
import { absent, type Handlers, refuse } from '../handlers.ts'
import type { Household } from '../household.ts'
import { iso } from '../household.ts'
import type { Library, Person } from '../library/library.ts'
import { DAY } from '../library/titles/entries.ts'

type LinkExchanges = Pick<SocialExchanges, Extract<keyof SocialExchanges, `/me/public-links${string}`>>

const LONGEST_WATCH_DAYS = 30
const isPin = (pin: string) => /^\d{6,8}$/.test(pin)

/** Addresses that show titles and lists to people without an account. */
export function linkHandlers({ now }: Household, library: Library): Handlers<LinkExchanges> {
  const byAccount = new Map<string, PublicLink[]>()

  /** Those that still work. */
  function linksOf({ account }: Person): PublicLink[] {
    const links = (byAccount.get(account.id) ?? []).filter(({ expires_at }) => Date.parse(expires_at) > now())
    byAccount.set(account.id, links)
    return links
  }
  const find = (person: Person, id: string) => linksOf(person).find((link) => link.id === id) ?? absent()

  return {
    '/me/public-links': {
      get: ({ session }) => ({
        links: linksOf(session),
        guest: { allowed: session.account.role === 'admin', max_lifetime_days: LONGEST_WATCH_DAYS },
      }),
      post({ session, body: { kind, ref, expires_in_days: days, watch, pin, max_devices = 1 } }) {
        if (kind === 'title') library.open(session, ref)
        if (watch && session.account.role !== 'admin') throw refuse(403, 'guest_admin_only')
        if (!(days >= 1 && days <= (watch ? LONGEST_WATCH_DAYS : 90))) {
          throw refuse(422, 'invalid', { fields: { '/expires_in_days': 'range' } })
        }
        if (pin !== undefined && !isPin(pin)) throw refuse(422, 'invalid', { fields: { '/pin': 'format' } })
        if (!(max_devices >= 1 && max_devices <= 50)) {
          throw refuse(422, 'invalid', { fields: { '/max_devices': 'range' } })
        }
        const link: PublicLink = {
          ...{ id: randomUUID(), kind, ref, token: randomBytes(32).toString('base64url') },
          expires_at: iso(now() + days * DAY),
          ...(watch && { watch, pin_set: pin !== undefined, devices: [] }),
        }
        // A list has one address at a time.
        const others = linksOf(session).filter((each) => kind !== 'list' || each.kind !== 'list' || each.ref !== ref)
        byAccount.set(session.account.id, [link, ...others])
        return link
      },
    },
    '/me/public-links/{link_id}': {
      delete({ session, path }) {
        const link = find(session, path.link_id)
        byAccount.set(
          session.account.id,
          linksOf(session).filter((each) => each !== link),
        )
      },
    },
    '/me/public-links/{link_id}/pin': {
      post({ session, path, body: { pin } }) {
        const link = find(session, path.link_id)
        if (pin !== undefined && !isPin(pin)) throw refuse(422, 'invalid', { fields: { '/pin': 'format' } })
        Object.assign(link, { pin_locked: false, ...(pin && { pin_set: true, pin_short: false }) })
      },
    },
    '/me/public-links/{link_id}/devices/{device_id}': {
      delete({ session, path }) {
        const link = find(session, path.link_id)
        if (!link.devices?.some(({ id }) => id === path.device_id)) throw absent()
        link.devices = link.devices.filter(({ id }) => id !== path.device_id)
      },
    },
  }
}
