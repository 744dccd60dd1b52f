/*
 * Turns the JSON texts of an export folder into typed values and refuses bad ones with a
 * `RecordError`, whose fault says what kind of trouble it is. Refusals go through `need`, and the
 * functions for the parts of a record build new objects field by field, so that unknown keys fall
 * away. Essential fields are strict, while some descriptive ones are just left out when they are
 * wrong. A text that is no marker gives undefined and no error, which lets a caller tell a foreign
 * folder from one of a newer schema.
 */
import { RecordError, type RecordFault } from '#core/platform/storage/errors.ts'
import {
  isBoolean,
  isDigest,
  isFileRef,
  isNumber,
  isObject,
  isSafePath,
  isSidecarName,
  isText,
  isWhole,
  type Json,
} from './checks.ts'
import {
  type ExportMarker,
  type ExportRecord,
  type ExportSubtitle,
  type FileRef,
  FORMAT,
  isExportable,
  itemFileName,
  LIMITS,
  parseItemName,
  SCHEMA,
} from './format.ts'

/**
 * Bounds how many sidecars one record can make an import read: 64 pass, 65 refuse the record.
 */
const MOST_SUBTITLES = 64

/**
 * Tests for truthiness, so an empty string fails as well. Being an assertion, it also narrows
 * types for the lines after it, which is why the order of the calls matters.
 */
function need(holds: unknown, detail: string, fault: RecordFault = 'schema'): asserts holds {
  if (!holds) throw new RecordError(fault, detail)
}

/** A field that may be absent, but not wrong. */
function optional<T>(value: unknown, is: (value: unknown) => value is T, detail: string): T | undefined {
  // Only undefined counts as absent; a `null` in the JSON still goes through the check.
  if (value === undefined) return
  need(is(value), detail)
  return value
}

const textUpTo = (longest: number) => (value: unknown) => isText(value, longest)
/**
 * More lenient than `optional`: a wrong or overlong value is dropped and the record stays valid.
 */
const textOrNothing = (value: unknown, longest: number) => (isText(value, longest) ? value : undefined)
const wholeOrNothing = (value: unknown) => (isWhole(value) ? value : undefined)

function parse(text: string): unknown {
  try {
    return JSON.parse(text)
  } catch {
    // JSON cannot express undefined, so it can stand for text that does not parse, apart from a
    // literal `null`.
    return
  }
}

/** Nothing for what is no marker; throws for one of a newer schema. */
export function parseExportMarker(text: string): ExportMarker | undefined {
  // The length is looked at first, so that an oversized text is never parsed.
  const value = text.length > LIMITS.marker ? undefined : parse(text)
  if (!isObject(value) || value.format !== FORMAT || !isWhole(value.schema) || value.schema < 1) return
  // Comes after the format check, so that a foreign file with a high `schema` is not reported as a
  // newer export.
  need(value.schema <= SCHEMA, '', 'schema_newer')
  return {
    schema: value.schema,
    format: FORMAT,
    created_at: textOrNothing(value.created_at, 64) ?? '',
    updated_at: textOrNothing(value.updated_at, 64) ?? '',
    app: textOrNothing(value.app, 256) ?? '',
  }
}

/**
 * Gives the checked reference and, beside it, the raw object, from which the callers take and
 * check their further fields.
 */
function fileRef(value: unknown, detail: string): [FileRef, Json] {
  // Lets a value that is no object pass, which the next line then refuses. This way a bad path
  // gets the fault `path` and other trouble gets `schema`.
  need(!isObject(value) || isSafePath(value.path), detail, 'path')
  need(isFileRef(value), detail)
  return [{ path: value.path, size: value.size, sha256: value.sha256 }, value]
}

function mediaFile(value: unknown): ExportRecord['file'] {
  const [ref, { content_type, preset, duration_s }] = fileRef(value, 'file')
  need(isText(content_type, 128) && isText(preset, 64) && isNumber(duration_s), 'file')
  return { ...ref, content_type, preset, duration_s }
}

function subtitle(value: unknown): ExportSubtitle {
  need(isObject(value), 'subtitle')
  const { index, forced, default: isDefault, format, srt, sidecar, size, sha256 } = value
  need(isWhole(index) && isBoolean(forced) && isBoolean(isDefault), 'subtitle')
  need((format === 'vtt' || format === 'ass') && isWhole(size) && isDigest(sha256), 'subtitle')
  // `srt` is a path from the top of the folder, `sidecar` a bare name within the item's own
  // folder, hence the two different checks.
  need(isSafePath(srt) && isSidecarName(sidecar), 'subtitle', 'path')
  return {
    index,
    forced,
    default: isDefault,
    format,
    srt,
    sidecar,
    size,
    sha256,
    language: optional(value.language, textUpTo(64), 'language'),
    title: optional(value.title, textUpTo(256), 'title'),
    codec: optional(value.codec, textUpTo(64), 'codec'),
  }
}

function series(value: unknown): ExportRecord['series'] {
  if (value === undefined) return
  need(isObject(value), 'series')
  const { title, season, episode, id, episode_title } = value
  // A series may be absent, but one that is given needs its title and both numbers. A wrong `id`
  // or `episode_title` merely falls away.
  need(isText(title, 1024) && isWhole(season) && isWhole(episode), 'series')
  return { title, season, episode, id: textOrNothing(id, 256), episode_title: textOrNothing(episode_title, 1024) }
}

function album(value: unknown): ExportRecord['album'] {
  if (value === undefined) return
  need(isObject(value) && isText(value.title, 1024), 'album')
  return {
    title: value.title,
    id: textOrNothing(value.id, 256),
    artist: textOrNothing(value.artist, 1024),
    disc: wholeOrNothing(value.disc),
    track: wholeOrNothing(value.track),
  }
}

function markers(value: unknown): ExportRecord['markers'] {
  if (value === undefined) return
  need(isObject(value) && isWhole(value.size) && isDigest(value.sha256), 'markers')
  need(isSidecarName(value.path), 'markers', 'path')
  // Judges the declared size, before an import reads any of the list.
  need(value.size <= LIMITS.markers, 'markers', 'too_large')
  return { path: value.path, size: value.size, sha256: value.sha256 }
}

function poster(value: unknown): ExportRecord['poster'] {
  if (value === undefined) return
  const [ref, { content_type }] = fileRef(value, 'poster')
  need(ref.size <= LIMITS.poster, 'poster', 'too_large')
  return { ...ref, content_type: textOrNothing(content_type, 128) }
}

/** A record of a folder, with nothing in it but what was checked. Throws `RecordError`. */
export function validateExportRecord(text: string, fileName: string): ExportRecord {
  // Counts UTF-16 units, not bytes, and comes before the parsing.
  need(text.length <= LIMITS.record, '', 'too_large')
  const value = parse(text)
  need(value !== undefined, '', 'not_json')
  need(isObject(value), 'not an object')
  const { schema, server, item_id, title, subtitles } = value
  need(isWhole(schema) && schema >= 1, 'schema')
  // Must come before the other fields are checked: a newer schema may have changed them, and the
  // record would then be reported as malformed.
  need(schema <= SCHEMA, '', 'schema_newer')
  need(isObject(server) && isText(server.id, 256) && server.id && isText(server.name, 256), 'server')
  need(isText(item_id, 256) && item_id, 'item_id')
  const name = fileName.replace(/\.json$/, '')
  const ids = parseItemName(name)
  // The name must hold the same two ids as the content, and the ids must give back exactly this
  // name. Server `s` with item `a` is accepted from `s.a.json` alone, so one item cannot appear
  // under two spellings.
  const isNamedSo = ids?.serverId === server.id && ids.itemId === item_id && itemFileName(server.id, item_id) === name
  need(isNamedSo, '', 'ids_differ')
  // Gives back the kind itself, not a boolean, and that value goes into the record.
  const kind = isExportable(value.kind)
  need(kind, 'kind')
  need(isText(title, 1024), 'title')
  const file = mediaFile(value.file)
  need(Array.isArray(subtitles) && subtitles.length <= MOST_SUBTITLES, 'subtitles')

  const record: ExportRecord = {
    schema,
    server: { id: server.id, name: server.name },
    item_id,
    kind,
    title,
    file,
    subtitles: subtitles.map(subtitle),
    exported_at: textOrNothing(value.exported_at, 64) ?? '',
    year: optional(value.year, isWhole, 'year'),
    rating: optional(value.rating, textUpTo(32), 'rating'),
    series: series(value.series),
    album: album(value.album),
    markers: markers(value.markers),
    poster: poster(value.poster),
  }
  // One oversized sidecar refuses the whole record, not just its subtitle.
  need(!record.subtitles.some(({ size }) => size > LIMITS.sidecar), 'sidecar', 'too_large')
  return {
    ...record,
    position_s: optional(value.position_s, isNumber, 'position_s'),
    watched: optional(value.watched, isBoolean, 'watched'),
  }
}
