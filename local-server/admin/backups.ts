/*
 * Keeps a list of backups, newest first, that can be started, imported, downloaded and restored.
 * Only records exist: a running backup becomes complete through the passing of time, noticed when
 * the list is read through all(). Downloads pack a record into a gzip file, and imports read such
 * a file back in.
 */
import { gunzipSync, gzipSync } from 'node:zlib'
import type { Backup, BackupKind } from '#admin/backups/records.ts'
import type { BackupsExchanges } from '#admin/exchanges.ts'
import { randomId } from '../accounts/secrets.ts'
import { absent, type Handlers, refuse } from '../handlers.ts'
import { type Household, iso } from '../household.ts'
import { page } from '../library/pages.ts'
import { DAY } from '../library/titles/entries.ts'
import { HOUR } from './load.ts'

const SCHEMA = 42
const WRITING_MS = 5000
const RESTART_MS = 5000
const FORMAT = 'orvan-backup'

function sampleBackups(now: number, version: string): Backup[] {
  const versionAt = (i: number) => (i < 6 ? version : i < 12 ? '0.1.0-rc.3' : i < 22 ? '0.0.9-nightly' : undefined)
  return Array.from({ length: 26 }, (_, i) => {
    const orvan_version = versionAt(i)
    // Looked up by position: the third and the sixteenth backup failed, the others are complete.
    const failure = { 2: 'error.backup.interrupted', 15: 'error.backup.snapshot_refused' }[i]
    return {
      id: `backup-${26 - i}`,
      kind: i === 6 || i === 12 ? 'pre_update' : i % 7 === 1 ? 'manual' : 'scheduled',
      created_at: iso(now - 5 * HOUR - i * DAY),
      schema_version: SCHEMA - Math.floor(i / 6),
      ...(orvan_version && { orvan_version }),
      ...(failure
        ? { state: 'failed', error: { message_key: failure } }
        : { state: 'complete', size_bytes: 812e6 - i * 7e6 }),
    }
  })
}

/** A backup's file holds its record and nothing else. */
const pack = (backup: Backup) => new Uint8Array(gzipSync(JSON.stringify({ format: FORMAT, backup })))

async function unpack(file: Blob): Promise<Backup> {
  try {
    // The output limit keeps a small file from unpacking into a huge one. Going over it throws, as
    // do bad gzip and bad JSON, and all of them end in the same refusal below.
    const { format, backup } = JSON.parse(gunzipSync(await file.arrayBuffer(), { maxOutputLength: 1e6 }).toString())
    if (format === FORMAT && backup.state === 'complete') return backup
  } catch {}
  throw refuse(422, 'backup_invalid')
}

export type Backups = ReturnType<typeof backupsFeature>

export function backupsFeature({ now, settings, hub }: Household) {
  const backups = sampleBackups(now(), settings.version)

  /** Newest first; one that has been running long enough is complete by now. */
  function all(): Backup[] {
    // The state is brought up to date only here, so whoever needs it has to read the list through
    // this method.
    for (const backup of backups) {
      const written = backup.state === 'running' && now() - Date.parse(backup.created_at) >= WRITING_MS
      if (written) Object.assign(backup, { state: 'complete', size_bytes: 819e6 })
    }
    return backups
  }

  function complete(id: string): Backup {
    const backup = all().find((each) => each.id === id) ?? absent()
    if (backup.state !== 'complete') throw refuse(409, 'backup_not_complete')
    return backup
  }

  function add(backup: Omit<Backup, 'id' | 'created_at'>): Backup {
    // The id and time come after the spread, so an imported record cannot bring its own.
    const added = { ...backup, id: randomId(), created_at: iso(now()) }
    backups.unshift(added)
    return added
  }

  const begin = (kind: BackupKind) =>
    add({ kind, state: 'running', orvan_version: settings.version, schema_version: SCHEMA })

  const handlers: Handlers<BackupsExchanges> = {
    '/admin/backups': {
      get: ({ query }) => page(all(), ({ id }) => id, query.number('limit') ?? 20, query.text('cursor')),
      post() {
        // Going through all() matters: a backup begun five seconds ago is completed first and no
        // longer blocks the next.
        if (all().some(({ state }) => state === 'running')) throw refuse(409, 'backup_running')
        return begin('manual')
      },
    },
    '/admin/backups/import': {
      async post({ body }) {
        const backup = await unpack(body)
        // Older schemas are accepted; with the current 42, a backup of 43 is refused.
        if (backup.schema_version > SCHEMA) throw refuse(422, 'backup_newer_schema')
        return add({ ...backup, kind: 'manual' })
      },
    },
    '/admin/backups/{backup_id}/download': {
      get({ path }) {
        const backup = complete(path.backup_id)
        const name = `orvan-${backup.created_at.slice(0, 10)}.tar.gz`
        return new Response(pack(backup), {
          headers: { 'Content-Type': 'application/gzip', 'Content-Disposition': `attachment; filename="${name}"` },
        })
      },
    },
    '/admin/backups/{backup_id}/restore': {
      post({ path }) {
        // Called for its refusals alone: an unknown or unfinished backup must not take the server
        // away.
        complete(path.backup_id)
        // Acts out a restart: the server counts as away for five seconds, and dropping the
        // connections lets clients notice.
        settings.away_until = now() + RESTART_MS
        hub.dropAll()
      },
    },
  }

  return {
    begin,
    handlers,
  }
}
