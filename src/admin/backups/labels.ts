/*
 * Turns a backup's state, kind and version into message keys and a tone, and leaves translating to
 * the caller. The key tables cover their whole union type, so a new state or kind does not compile
 * until it has a key.
 */
import type { Message } from '#core/api/errors.ts'
import type { Tone } from '../parts/tones.ts'
import type { Backup, BackupKind, BackupState } from './records.ts'

export const backupStateKeys: Record<BackupState, string> = {
  running: 'admin.backups.state.running',
  complete: 'admin.backups.state.complete',
  failed: 'admin.backups.state.failed',
}

const stateTones: Partial<Record<BackupState, Tone>> = { complete: 'ok', failed: 'bad' }

/**
 * `running` has no tone of its own and gets `warn`, as does a state that the type does not know.
 */
export const backupTone = (state: BackupState): Tone => stateTones[state] ?? 'warn'

export const backupKindKeys: Record<BackupKind, string> = {
  manual: 'admin.backups.kind.manual',
  scheduled: 'admin.backups.kind.scheduled',
  pre_update: 'admin.backups.kind.pre_update',
}

/**
 * Anchored at both ends: `3.0.0` and `3.0.0-rc.12` match, `3.0.0-beta` does not and is worded as a
 * build.
 */
const release = /^\d+\.\d+\.\d+(-rc\.\d+)?$/

export function versionLine(backup: Pick<Backup, 'orvan_version' | 'schema_version'>): Message {
  const { orvan_version: version, schema_version: schema } = backup
  if (!version) return { key: 'admin.backups.meta_unknown', params: { schema } }
  return { key: release.test(version) ? 'admin.backups.meta' : 'admin.backups.meta_build', params: { version, schema } }
}
