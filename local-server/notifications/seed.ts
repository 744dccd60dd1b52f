/*
 * Builds the notifications that the sample accounts start with. samplePayloads makes one payload
 * for each kind, partly from the sample catalogue, and sampleNotifications keeps the kinds that an
 * account's email selects and turns them into records. Position does the dating: the earlier a
 * kind stands in the payload object, the newer its notification. Both take the time as an
 * argument, so dates follow the caller's clock.
 */
import type { NotificationKind } from '#notifications/kinds.ts'
import type { NotificationRecord } from '#notifications/records.ts'
import { randomId } from '../accounts/secrets.ts'
import type { AccountState } from '../accounts/state.ts'
import { refOf } from '../discover/catalogue.ts'
import { iso } from '../household.ts'
import { sampleTitles } from '../library/library.ts'
import { DAY, type Entry } from '../library/titles/entries.ts'

/** The last one stands for what a newer server may send. */
type Samples = Record<NotificationKind | 'watch_party.invited', NotificationRecord['payload']>

/** A payload of every kind, in the order in which the administrator finds them. */
export function samplePayloads(now: number): Samples {
  const { library, elsewhere } = sampleTitles()
  // Counts films only, from 0, in the order of the given list. The cast hides a missing film, so
  // the lists must be long enough: place 31 below needs at least 32 films elsewhere, or reading
  // its item throws.
  const film = (among: Entry[], place: number) => among.filter(({ item }) => item.kind === 'film')[place] as Entry
  const [arrived, recommended, leaving, shared] = [
    film(library, 2),
    film(library, 5),
    film(library, 8),
    film(library, 1),
  ]
  // Requests name films from outside the library, except the available one, which has a library
  // entry to refer to.
  const wanted = (place: number) => film(elsewhere, place).item.name
  return {
    'request.available': { title: arrived.item.name, kind: 'film', ref: refOf(arrived) },
    'recommendation.received': {
      from: 'Вера',
      title: recommended.item.name,
      note: 'Watch it with the lights off.',
      item_id: recommended.item.id,
    },
    'request.pending': { requester: { name: 'Daniel' }, title: wanted(7) },
    'alert.firing': { alert_kind: 'free_space', subject: 'Films', value: 4.2, threshold: 5 },
    'guest.first_play': { title: shared.item.name },
    'signin.new_device': { device: 'Firefox on Windows', ip: '192.168.1.37' },
    'cleanup.leaving_soon': {
      item_id: leaving.item.id,
      kind: 'movie',
      title: leaving.item.name,
      delete_at: iso(now + 6 * DAY),
    },
    'request.approved': { title: wanted(3) },
    'download.file_ready': { download_id: '01JB8ZK3M5N7P9Q2R4S6T8V0WX' },
    'update.available': { service: 'Radarr', version: '6.1.0', blocked: true, rule: 'out_of_range' },
    'alert.resolved': { alert_kind: 'cpu_saturated', value: 31.46, threshold: 90 },
    'request.declined': { title: wanted(31), reason: 'We have the remake already.' },
    'request.failed': { title: wanted(24) },
    'signin.new_country': { country: 'PT' },
    'guest.pin_locked': { title: shared.item.name },
    'update.finished': { service: 'orvan', version: '0.1.0' },
    'update.started': { service: 'orvan', version: '0.1.0' },
    'update.drain_waiting': { service: 'orvan', version: '0.1.0' },
    'update.rolled_back': { service: 'Sonarr', version: '4.1.2', reason: 'It did not answer after the restart.' },
    'compat.warning': { service: 'Lidarr', observed: '1.0.2', needed: '2.0 or newer' },
    'signin.mailed_link': { device: 'Safari on iOS', ip: '192.168.1.52' },
    'account.email_change_reported': { reported_email: 'tom@orvan.test', current_email: 'tom@orvan.test' },
    'account.passkeys_stale': { old_host: 'earlier.orvan.test', new_host: 'localhost' },
    'server.address_changed': {
      old_origin: 'https://earlier.orvan.test',
      new_origin: 'http://localhost',
      passkey_accounts: 2,
    },
    'watch_party.invited': { host: 'Daniel' },
  }
}

const ofMembers = ['request.available', 'recommendation.received', 'signin.new_device', 'request.approved']

/** Who of the sample household has notifications from the start, and of which kinds. */
const sample: Record<string, (kind: string) => boolean> = {
  'anna@orvan.test': () => true,
  'daniel@orvan.test': (kind) => ofMembers.includes(kind),
  'tom@orvan.test': (kind) => ofMembers.includes(kind),
}

/** From a few minutes ago back to a few weeks; the newer quarter is unread. */
export function sampleNotifications({ email }: AccountState, now: number): NotificationRecord[] {
  // An account without an entry in the sample gets undefined from the optional call, which drops
  // every kind and leaves an empty list.
  const payloads = Object.entries(samplePayloads(now)).filter(([kind]) => sample[email]?.(kind))
  // The age grows with the cube of the place: 3 minutes for the first, 24 for the second, 81 for
  // the third, and about 32.5 days for the 25th. With all 25 kinds the read limit is 6.25, so
  // places 0 to 6 stay unread.
  return payloads.map(([kind, payload], i) => ({
    id: randomId(),
    kind,
    payload,
    read: i > payloads.length / 4,
    created_at: iso(now - 3 * 60_000 * (i + 1) ** 3),
  }))
}
