import type { WatchState } from '#core/api/records.ts'
import type { Fields } from '#core/platform/storage/change.ts'
import type { LibraryItem, LibraryItemDetail } from '#library/records.ts'
import type { DownloadRecord, OfflineDownload } from '../records.ts'

const JOB_STATES = ['preparing', 'ready', 'failed'] as const

/** The second line of an episode; nothing of anything else. */
export function episodeLine({ kind, series_name, season_number, episode_number = 0 }: LibraryItem): string | undefined {
  const code = season_number !== undefined && `S${season_number}·E${episode_number}`
  return (kind === 'episode' && [series_name, code].filter(Boolean).join(', ')) || undefined
}

function episodeFields(item: LibraryItemDetail): Fields {
  const { series_id, series_name, season_number, episode_number } = item
  return {
    subtitle: episodeLine(item),
    seriesId: series_id,
    seriesName: series_name,
    season: season_number,
    episode: episode_number,
  }
}

function trackFields({ artists = [], album_id, album_name, track_number, disc_number }: LibraryItemDetail): Fields {
  const artist = artists.map(({ name }) => name).join(', ') || undefined
  const album = album_id ? { id: album_id, name: album_name ?? '' } : undefined
  return { subtitle: artist, artist, album, trackNumber: track_number, discNumber: disc_number }
}

/** How far the server says that something was watched. */
export const watchFields = ({ watched = false, position_s }: WatchState = {}): Fields => ({
  watched: watched || undefined,
  positionS: position_s,
  heard: `${watched} ${position_s ?? 0}`,
})

/** The place in what `watchFields` has noted as heard. */
export const heardPlace = (heard = ''): number => Number(heard.split(' ')[1] ?? 0)

/** What a download keeps of its item, to be shown and exported without the server. */
export const fieldsOf = (item: LibraryItemDetail): Fields => ({
  title: item.name,
  kind: item.kind,
  durationS: item.runtime_s ?? 0,
  originalSize: item.file?.size_bytes,
  ...watchFields(item.watch),
  year: item.year,
  rating: typeof item.age_rating === 'number' ? `${item.age_rating}+` : item.age_rating,
  ...(item.kind === 'episode' && episodeFields(item)),
  ...(item.kind === 'track' && trackFields(item)),
})

/** What the server's preparation changes in a record; nothing when it says nothing new. */
export function withJob(record: DownloadRecord, { job }: OfflineDownload): Fields | undefined {
  if (!job) return
  const state = JOB_STATES.find((each) => each === job.state) ?? 'queued'
  const fields: Fields = {
    job: { state, progress: job.progress },
    size: record.size || (job.size_bytes ?? 0),
    sha256: record.sha256 || (job.sha256 ?? ''),
    ...(state === 'failed' && record.state !== 'ready' && { state: 'failed', reason: 'gone' }),
  }
  const isNew = (name: string) =>
    JSON.stringify(fields[name as keyof Fields]) !== JSON.stringify(record[name as keyof Fields])
  return Object.keys(fields).some(isNew) ? fields : undefined
}
