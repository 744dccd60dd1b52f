/*
 * Holds the choices and starting values for setting up a server: library kinds, storage locations,
 * retention and hardware acceleration. The storage and device tables are the sources; the list of
 * storage kinds and the device test are derived from their keys, so an edit to a table changes
 * those too.
 */
import type { LibraryKind } from '#library/records.ts'
import type { Acceleration, ServerStorageKind } from './records.ts'

export const libraryKinds: readonly LibraryKind[] = ['movies', 'series', 'music']

/** Caps count GiB; the slider starts at its step. */
export const storageDefaults: Record<ServerStorageKind, { path: string; capGb: number; max: number; step: number }> = {
  transcode_cache: { path: '/data/transcode', capGb: 50, max: 500, step: 5 },
  offline: { path: '/data/offline', capGb: 200, max: 2000, step: 5 },
  image_cache: { path: '/data/images', capGb: 5, max: 50, step: 1 },
  database: { path: '/data/db', capGb: 2, max: 50, step: 1 },
  backups: { path: '/data/backups', capGb: 20, max: 500, step: 5 },
}

/**
 * Object.keys keeps the order in which the entries are written, so reordering the table above
 * reorders this list.
 */
export const storageKinds = Object.keys(storageDefaults) as readonly ServerStorageKind[]

/** Days that a prepared file may stay unopened; 0 is for ever. */
export const retentionChoices: readonly number[] = [30, 60, 90, 0]

export const accelerations: readonly Acceleration[] = ['none', 'vaapi', 'qsv', 'nvenc', 'videotoolbox']

export const defaultDevices: Partial<Record<Acceleration, string>> = {
  vaapi: '/dev/dri/renderD128',
  qsv: '/dev/dri/renderD128',
  nvenc: '0',
}

/**
 * Having an entry is what counts: 'vaapi' gives true, while 'none' and 'videotoolbox' give false.
 */
export const takesDevice = (acceleration: Acceleration): boolean => acceleration in defaultDevices
