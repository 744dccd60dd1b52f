/*
 * Turns version entries and prepared copies into translated words and joins them into one line of
 * facts. Values from fixed tables go through `labels`, which looks them up in a list of known
 * values before it builds a translation key, so an unknown value never becomes part of a key.
 */
import { type Params, translate } from '#core/i18n/i18n.svelte.ts'
import { factsLine } from '#core/plain/facts-line.ts'
import { formatters } from '#core/ui/formatters.ts'
import { versionPresets } from './model.ts'
import type { PreparedVersionJob, VersionEntry } from './records.ts'

export const text = (key: string, params?: Params): string => translate(`admin.versions.${key}`, params)

/** Words the values of a table; one that a newer server has added reads as `otherwise`, or not at all. */
const labels = (table: string, known: string[], otherwise?: string) => (value: string) => {
  const shown = known.includes(value) ? value : otherwise
  return shown ? text(`${table}.${shown}`) : ''
}

const roleText = labels('role', ['original', 'optimized', 'edition'], 'optimized')
const originText = labels('origin', ['engine', 'sidecar', 'prepared'], 'engine')
/**
 * Without a fallback: a state outside this list, such as `done`, gives an empty string.
 */
const stateText = labels('state', ['queued', 'running', 'paused', 'failed'])
const reasonText = labels('reason', ['next_up', 'continue', 'watchlist', 'lite', 'admin'], 'admin')
export const presetText = labels('preset', versionPresets, 'lite')

/**
 * Whatever is not `ignore` reads as the action that makes versions.
 */
export const actionText = (action: string): string => text(action === 'ignore' ? 'action.ignore' : 'action.versions')

export const versionFacts = ({ role, label, origin, size_bytes, state }: VersionEntry): string =>
  factsLine(
    roleText(role),
    label,
    originText(origin),
    formatters().size(size_bytes),
    state === 'ignored' && text('ignored'),
  )

/**
 * A missing size counts as 0, and neither 0 nor a missing playing time adds a fact.
 */
export const copyFacts = ({ preset, state, size_bytes = 0, reason, last_played_at }: PreparedVersionJob): string =>
  factsLine(
    presetText(preset),
    stateText(state),
    size_bytes > 0 && formatters().size(size_bytes),
    reasonText(reason),
    last_played_at && text('played', { when: formatters().dateTime(Date.parse(last_played_at)) }),
  )
