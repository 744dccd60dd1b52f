/*
 * Turns the wizard's forms into the rows of its closing summary, one for each step before it, plus
 * the services that still need a look. summaryOf reads the server's last answer and the check
 * results, and hands each part to a small helper that words it. The helpers are pure apart from
 * translation and number formatting, so a row changes only with its inputs or the language.
 */
import { translate } from '#core/i18n/i18n.svelte.ts'
import { formatters } from '#core/ui/formatters.ts'
import { GIB } from '../amounts.ts'
import type { CheckTone, ServiceId, ServiceMode } from '../services/records.ts'
import { serviceIds } from '../services/tables.ts'
import { isOptional } from './flow.ts'
import type { SetupForms } from './forms.svelte.ts'
import type { ServerStorageSettings, SetupLibrary, SetupState, SetupStep } from './records.ts'
import { takesDevice } from './tables.ts'

export interface SummaryRow {
  step: SetupStep
  detail: string
  /**
   * Left out where there is nothing to judge, as with a skipped step. Bad is ruled out, so a
   * warning is the strongest tone.
   */
  pill?: { key: string; tone: Exclude<CheckTone, 'bad'> } | undefined
}

export interface Summary {
  /** The own services that did not pass a check. */
  attention: ServiceId[]
  rows: SummaryRow[]
}

export const gigabytes = (count: number): string =>
  `${formatters().number(count, { maximumFractionDigits: 1 })} ${translate('unit.gigabyte')}`

const text = (name: string, params?: Record<string, unknown>) => translate(`setup.summary.${name}`, params)
const pill = (tone: 'ok' | 'warn', name: string) => ({ tone, key: `setup.summary.${name}` })

/**
 * A service set to none, or not saved yet, counts as neither bundled nor own. A missing download
 * client is treated like none and picks the wording without downloads.
 */
function servicesRow(modeOf: (service: ServiceId) => ServiceMode | undefined, attention: boolean) {
  const count = (mode: ServiceMode) => serviceIds.filter((service) => modeOf(service) === mode).length
  const counts = { bundled: count('bundled'), own: count('existing') }
  const downloads = (modeOf('download_client') ?? 'none') !== 'none'
  return {
    detail: text(downloads ? 'services' : 'servicesNoDownloads', counts),
    pill: attention ? pill('warn', 'check') : pill('ok', 'fine'),
  }
}

function librariesRow(folders: SetupLibrary[] = []) {
  if (folders.length === 0) return { detail: text('noFolders'), pill: pill('warn', 'empty') }
  const named = folders.map(({ kind, path }) => `${translate(`setup.libraries.kind.${kind}`)}: ${path.trim()}`)
  return { detail: named.join(', ') }
}

function storageDetail(storage: ServerStorageSettings): string {
  // Only an undefined cap drops a location, so a cap of 0 is still shown. A cap of 2.5 × GIB reads
  // as 2.5; with no caps at all the detail is empty.
  const caps = storage.locations.flatMap(({ kind, cap_bytes }) =>
    cap_bytes === undefined ? [] : `${translate(`setup.storage.${kind}`).toLowerCase()} ${gigabytes(cap_bytes / GIB)}`,
  )
  return caps.join(', ')
}

function emailDetail(email: SetupState['email']): string {
  if (email?.provider === 'smtp') return text('smtp', { host: email.host || text('noHost') })
  return email?.provider === 'resend' ? translate('setup.email.resend') : text('skipped')
}

/** Every step is told as it was saved: what was typed there may never have been sent. */
export function summaryOf(forms: SetupForms): Summary {
  const { draft, server, checks } = forms
  const hardwareCheck = forms.hardwareCheck.value
  const modeOf = (service: ServiceId) => forms.savedMode(service)
  // An ok check is not enough by itself: the service must also count as saved. Bundled services
  // never land here.
  const attention = serviceIds.filter(
    (service) => modeOf(service) === 'existing' && !(forms.isSaved(service) && checks[service].value?.tone === 'ok'),
  )
  // An optional step without an answer was skipped, which is fine; a required one gets a warning
  // instead.
  const unsaved = (step: SetupStep) =>
    isOptional(step, server.steps) ? { detail: text('skipped') } : { detail: '', pill: pill('warn', 'empty') }
  const acceleration = server.hardware?.acceleration ?? 'none'
  // Used below only when a check has run and the acceleration takes a device; otherwise the row
  // has no pill.
  const verdict = hardwareCheck?.status === 'usable' ? pill('ok', 'confirmed') : pill('warn', 'unconfirmed')

  // The mode none is a non-empty string, so services all saved as none still count as answered.
  // The administrator's address is the one detail taken from the draft, where the store puts it
  // back after a reload.
  const rows: SummaryRow[] = [
    { step: 'admin', detail: draft.admin.email || text('noEmail') },
    {
      step: 'services',
      ...(serviceIds.some(modeOf) ? servicesRow(modeOf, attention.length > 0) : unsaved('services')),
    },
    { step: 'libraries', ...librariesRow(server.libraries) },
    { step: 'storage', ...(server.storage ? { detail: storageDetail(server.storage) } : unsaved('storage')) },
    {
      step: 'hardware',
      detail: translate(`setup.hardware.${acceleration}`),
      pill: hardwareCheck && takesDevice(acceleration) ? verdict : undefined,
    },
    { step: 'email', detail: emailDetail(server.email) },
    { step: 'google_oauth', detail: text(server.google_oauth?.enabled ? 'clientSet' : 'skipped') },
    { step: 'tmdb', detail: text(server.tmdb?.configured ? 'keySet' : 'skipped') },
  ]
  return { attention, rows }
}
