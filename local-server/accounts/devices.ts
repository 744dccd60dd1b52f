/*
 * Lists, changes and removes the devices of the signed-in account, and lists and ends its
 * sessions. Devices hang on the account record while sessions come from the household's session
 * store, and a device counts as signed in when a session holds the very same object, so matching
 * is by reference and not by id. Handlers that alter something finish by sending devices.changed
 * to the account through the hub; a refused request throws before that point.
 */
import type { AccountExchanges, DeviceExchanges } from '#accounts/exchanges.ts'
import type { DeviceKind } from '#accounts/records.ts'
import { absent, type Handlers, invalid } from '../handlers.ts'
import { type Household, iso } from '../household.ts'
import type { Session } from './state.ts'

type Exchanges = DeviceExchanges & Pick<AccountExchanges, '/me/sessions' | '/me/sessions/{session_id}'>

const kinds: DeviceKind[] = ['browser', 'phone', 'tablet', 'tv', 'desktop', 'car', 'other']

export function deviceHandlers({ hub, sessions }: Household): Handlers<Exchanges> {
  const changed = ({ account }: Session) => hub.send(account.id, { type: 'devices.changed' })
  return {
    '/devices': {
      get({ session }) {
        const signedIn = new Set(sessions.of(session.account.id).map(({ device }) => device))
        return {
          items: session.account.devices.map((device) => {
            // Takes key out of the record so that it stays out of the response, and swaps the
            // profile object for its id. A device without a profile gets no profile_id at all.
            const { key: _, profile, ...shown } = device
            return {
              ...shown,
              online: hub.online(device.id),
              signed_in: signedIn.has(device),
              current: device === session.device,
              ...(profile && { profile_id: profile.id }),
            }
          }),
        }
      },
    },
    '/devices/{device_id}': {
      patch({ session, path, body }) {
        const device = session.account.devices.find(({ id }) => id === path.device_id) ?? absent()
        // When a kind is present it decides the branch, and a name sent along with it is ignored.
        if ('kind' in body) {
          if (!kinds.includes(body.kind)) throw invalid({ '/kind': 'invalid' })
          device.kind = body.kind
        } else {
          const name = body.name.trim()
          // After trimming, 1 to 64 code points are allowed, at least one of them a letter or
          // digit. "TV 2" passes; "---" and a name with a tab inside do not.
          if (!/^(?=.*[\p{L}\p{N}])[\p{L}\p{M}\p{N}\p{P}\p{S} ]{1,64}$/u.test(name))
            throw invalid({ '/name': 'invalid' })
          device.name = name
        }
        changed(session)
      },
      delete({ session, path }) {
        const { account } = session
        const device = account.devices.find(({ id }) => id === path.device_id) ?? absent()
        account.devices = account.devices.filter((each) => each !== device)
        // Sessions keep their own reference to the device, so taking it off the account would not
        // sign it out.
        for (const each of sessions.of(account.id)) if (each.device === device) sessions.end(each)
        changed(session)
      },
    },
    '/me/device/capabilities': {
      put({ session, body }) {
        session.device.capabilities = body
        changed(session)
      },
    },
    '/me/sessions': {
      get: ({ session }) => ({
        items: sessions.of(session.account.id).map((each) => ({
          id: each.id,
          device_name: each.device.name,
          device_kind: each.device.kind,
          last_seen_at: iso(each.last_seen_at),
          ip: each.ip,
          current: each === session,
          signin_link: each.method === 'signin_link',
          new_device: each.new_device,
        })),
      }),
      delete({ session }) {
        sessions.endAll(session.account.id, session)
        changed(session)
      },
    },
    '/me/sessions/{session_id}': {
      delete({ session, path }) {
        sessions.end(sessions.of(session.account.id).find(({ id }) => id === path.session_id) ?? absent())
        changed(session)
      },
    },
  }
}
