/*
 * Type guards for values of unknown origin, such as parsed JSON. The small ones check single
 * fields, and `isFileRef` and `isMarker` combine them for whole objects.
 */
import type { PlaybackMarker } from '#core/api/records.ts'
import type { FileRef } from './format.ts'

export type Json = Record<string, unknown>

export const isObject = (value: unknown): value is Json =>
  typeof value === 'object' && value !== null && !Array.isArray(value)

export const isText = (value: unknown, longest: number): value is string =>
  typeof value === 'string' && value.length <= longest

/**
 * Nothing is converted: the text `5` fails, as do `NaN` and negative numbers, while 0 passes.
 */
export const isNumber = (value: unknown): value is number => Number.isFinite(value) && (value as number) >= 0
/**
 * Beyond 2^53 - 1 whole numbers are no longer exact and are refused.
 */
export const isWhole = (value: unknown): value is number => Number.isSafeInteger(value) && isNumber(value)
export const isBoolean = (value: unknown): value is boolean => typeof value === 'boolean'
/**
 * Upper-case digits are refused, so equal digests are equal strings.
 */
export const isDigest = (value: unknown): value is string => typeof value === 'string' && /^[0-9a-f]{64}$/.test(value)

/** A path that stays inside the folder on every system, and out of its hidden folders. */
export function isSafePath(path: unknown, mostSegments = 8, mayBeHidden = false): path is string {
  if (!isText(path, 1024) || (!mayBeHidden && path.startsWith('.'))) return false
  if (Array.from(path).some((character) => character < ' ' || character === '\\' || character === ':')) return false
  const segments = path.split('/')
  // An empty segment refuses `/a`, `a/` and `a//b` alike.
  return segments.length <= mostSegments && segments.every((segment) => !['', '.', '..'].includes(segment))
}

/**
 * One segment at most, so a slash is refused.
 */
export const isSidecarName = (name: unknown): name is string => isSafePath(name, 1)

export const isFileRef = (value: unknown): value is Json & FileRef =>
  isObject(value) && isSafePath(value.path) && isWhole(value.size) && isDigest(value.sha256)

export const isMarker = (value: unknown): value is PlaybackMarker =>
  isObject(value) && typeof value.kind === 'string' && Number.isFinite(value.start_s) && Number.isFinite(value.end_s)
