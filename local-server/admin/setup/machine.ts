/*
 * Checks folders and graphics settings entered during setup and answers with invented but
 * repeatable figures. The folder functions hand all refusals to `insist` in one call, keyed by
 * item index, before building an answer. The hardware check refuses a malformed device first and
 * then lets the transcoder's own answer decide the verdict.
 */
import { GIB } from '#admin/amounts.ts'
import type { HardwareCheck, ServiceCheck } from '#admin/services/records.ts'
import type { HardwareBody, HardwareProbe, ServerStorageSettings, SetupLibrary } from '#admin/setup/records.ts'
import { takesDevice } from '#admin/setup/tables.ts'
import { insist } from '../../accounts/checks.ts'
import { type FieldRefusals, invalid } from '../../handlers.ts'
import { hashOf } from '../../library/random.ts'

/*
 * The machine is made up. Every absolute folder exists, unless its path holds the word `missing`; one with `readonly`
 * cannot be written to. The transcoder uses VAAPI on the one graphics card and cannot tell anything about NVENC.
 */

const CARD = '/dev/dri/renderD128'

function checkFolder(field: string, path: string, written: boolean): FieldRefusals {
  if (!path) return { [field]: 'required' }
  if (!path.startsWith('/') || path.includes('missing')) return { [field]: 'path_not_found' }
  return written && path.includes('readonly') ? { [field]: 'not_writable' } : {}
}

/**
 * `entries` comes from the path's hash, so the same folder shows the same count, below 400, on
 * every call.
 */
export function openLibraries(items: SetupLibrary[]): SetupLibrary[] {
  insist(...items.map(({ path }, i) => checkFolder(`/items/${i}/path`, path, false)))
  return items.map(({ kind, path }) => ({ kind, path, entries: hashOf(path) % 400 }))
}

/**
 * Free space hashes the first path segment alone, so `/data/a` and `/data/b` agree as folders on
 * one disk would. A remainder of 4500 gives 300 + 450 = 750 GiB.
 */
export function openStorage({ locations, retention }: ServerStorageSettings): ServerStorageSettings {
  insist(...locations.map(({ path }, i) => checkFolder(`/locations/${i}/path`, path, true)))
  const freeOnDisk = (path: string) => Math.round((300 + (hashOf(path.split('/')[1] ?? '') % 9000) / 10) * GIB)
  return { locations: locations.map((each) => ({ ...each, free_bytes: freeOnDisk(each.path) })), retention }
}

export const probe: HardwareProbe = {
  options: [
    { acceleration: 'none' },
    { acceleration: 'vaapi', device: CARD, name: 'Intel UHD Graphics 630' },
    { acceleration: 'qsv', device: CARD, name: 'Intel UHD Graphics 630' },
  ],
}

/** `transcoder` is how the saved transcoder answers, if there is one. */
export function checkHardware(
  { acceleration, device }: HardwareBody,
  transcoder: ServiceCheck | undefined,
): HardwareCheck | undefined {
  // Nothing to check, so no verdict, for an acceleration without a device.
  if (!takesDevice(acceleration)) return
  // NVENC takes a numeric index such as `0`, the others a path below `/dev/`. A device left out
  // passes.
  if (device && !(acceleration === 'nvenc' ? /^\d+$/ : /^\/dev\//).test(device)) throw invalid({ '/device': 'invalid' })
  const verdict = (status: HardwareCheck['status'], why: string = status): HardwareCheck => ({
    status,
    message_key: `setup.hardware.check.${why}`,
    params: { service: 'Rendvik', acceleration: 'VAAPI', device: CARD },
  })
  if (!transcoder?.ok) return verdict('unverified', transcoder ? 'unreachable' : 'not_connected')
  if (acceleration === 'nvenc') return verdict('unverified', 'not_reported')
  // VAAPI without a device counts as the one card and is usable; QSV is not reachable even on that
  // card.
  return verdict(acceleration === 'vaapi' && (device ?? CARD) === CARD ? 'usable' : 'not_reachable')
}
