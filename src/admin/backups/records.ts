/*
 * Describes a backup as the API sends it; size, version and error may be absent, so readers need a
 * fallback for each.
 */
import type { MessageParams } from '#core/api/errors.ts'

export type BackupState = 'running' | 'complete' | 'failed'
export type BackupKind = 'manual' | 'scheduled' | 'pre_update'

export interface Backup {
  id: string
  state: BackupState
  kind: BackupKind
  created_at: string
  size_bytes?: number
  /** Of the server that wrote it. */
  orvan_version?: string
  schema_version: number
  error?: { message_key: string; params?: MessageParams }
}
