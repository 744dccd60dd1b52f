/*
 * Translates between a download and the record that describes it in an exported folder.
 * `buildExportRecord` joins the download's fields with what was written for it, and
 * `downloadFields` turns a record back into fields for a download. A field added to one direction
 * has to be added to the other, or it is lost on the way through a folder.
 */
import type { Fields } from '#core/platform/storage/change.ts'
import type { DownloadRecord } from '../records.ts'
import { type ExportRecord, isExportable, SCHEMA } from './format.ts'

/** What an export has put into the folder for one item. */
export type Written = { path: string } & Pick<ExportRecord, 'subtitles' | 'markers' | 'poster'>

export function buildExportRecord(
  download: DownloadRecord,
  server: ExportRecord['server'],
  { path, subtitles, markers, poster }: Written,
  exported_at: string,
): ExportRecord {
  const { itemId, title = '', size, sha256, contentType, preset = '', durationS, seriesName = '', album } = download
  const { season = 0, episode = 0, seriesId, discNumber: disc, trackNumber: track } = download
  const kind = isExportable(download.kind)
  // Narrows the kind for the record; any kind other than film, episode or track ends here.
  if (!kind) throw new Error(`not exportable: ${download.kind}`)
  // An empty artist falls through to the subtitle, and two empty ones leave the key out of the
  // JSON, since `JSON.stringify` drops undefined values.
  const artist = download.artist || download.subtitle || undefined
  return {
    schema: SCHEMA,
    server,
    item_id: itemId,
    kind,
    title,
    file: { path, size, sha256, content_type: contentType, preset, duration_s: durationS },
    subtitles,
    exported_at,
    year: download.year || undefined,
    rating: download.rating || undefined,
    ...(kind === 'episode' && { series: { title: seriesName, season, episode, episode_title: title, id: seriesId } }),
    ...(kind === 'track' && { album: { title: album?.name ?? '', id: album?.id || undefined, artist, disc, track } }),
    markers,
    poster,
    position_s: download.positionS,
    watched: download.watched,
  }
}

/** The way back: what a folder's record says of the download. */
export function downloadFields({ file, series, album, ...record }: ExportRecord): Fields {
  // Markers, subtitles, poster and the server's ids are not among these fields. An episode's
  // subtitle is rebuilt as `Ebb, S1·E3`, or just `S1·E3` when the series has no title.
  return {
    title: record.title,
    kind: record.kind,
    year: record.year,
    rating: record.rating,
    size: file.size,
    sha256: file.sha256,
    contentType: file.content_type,
    preset: file.preset,
    durationS: file.duration_s,
    positionS: record.position_s,
    watched: record.watched,
    ...(series && {
      seriesId: series.id,
      seriesName: series.title,
      season: series.season,
      episode: series.episode,
      subtitle: [series.title, `S${series.season}·E${series.episode}`].filter(Boolean).join(', '),
    }),
    ...(album && {
      album: { id: album.id ?? '', name: album.title },
      artist: album.artist,
      subtitle: album.artist,
      trackNumber: album.track,
      discNumber: album.disc,
    }),
  }
}
