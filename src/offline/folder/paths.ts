/*
 * Decides where each exported file goes. A download's fields give a planned set of paths, laid out
 * by kind, and `assignExportPaths` then numbers those whose media path belongs to another entry or
 * is occupied. Comparisons go through `pathKey`, so names that differ only in case or Unicode
 * composition count as the same. Subtitle paths are derived from the `dir` and `base` that come
 * out of this.
 */
import { extensionFor, safeFileName } from '../file-names.ts'
import type { DownloadRecord, StoredSubtitle } from '../records.ts'

export interface ExportPaths {
  dir: string
  /** The media file's name without its extension. */
  base: string
  file: string
  poster: string
}

/**
 * Gives '03' for 3, '00' for a missing or negative number, and leaves 100 at three digits.
 */
const twoDigits = (number = 0) => String(Math.max(0, Math.floor(number))).padStart(2, '0')
const withYear = (name: string, year = 0) => (year > 0 ? `${name} (${year})` : name)

/** Where media players expect a title; `poster` still lacks its extension. */
function placeOf(download: DownloadRecord, discs: number): Omit<ExportPaths, 'file'> {
  const { kind, title = '', year, seriesName, season, episode, artist, subtitle, album } = download
  if (kind === 'episode') {
    const series = `Series/${safeFileName(seriesName || title, 'Series')}`
    const base = safeFileName(`${seriesName || 'Series'} - S${twoDigits(season)}E${twoDigits(episode)} - ${title}`)
    return { dir: `${series}/Season ${twoDigits(season)}`, base, poster: `${series}/poster` }
  }
  if (kind === 'track') {
    const by = safeFileName(artist || subtitle || '', 'Unknown Artist')
    // Without an album name the year is dropped too, and the folder is the fallback name alone.
    const folder = `Music/${by}/${safeFileName(album?.name ? withYear(album.name, year) : '', 'Unknown Album')}`
    // A track that lacks its disc number goes to `Disc 1` when the album has several. The cover
    // stays one level up, shared by all discs.
    const dir = discs > 1 ? `${folder}/Disc ${download.discNumber ?? 1}` : folder
    return { dir, base: safeFileName(`${twoDigits(download.trackNumber)} - ${title}`), poster: `${folder}/cover` }
  }
  const base = safeFileName(withYear(title, year), 'Film')
  return { dir: `Films/${base}`, base, poster: `Films/${base}/poster` }
}

export function planExportPaths(download: DownloadRecord, discs = 1): ExportPaths {
  const { dir, base, poster } = placeOf(download, discs)
  return {
    dir,
    base,
    file: `${dir}/${base}.${extensionFor(download.contentType, download.kind)}`,
    poster: `${poster}.${download.poster ? extensionFor(download.poster.type, 'poster') : 'jpg'}`,
  }
}

/** The paths of a second title of the same name. */
export function numberedPaths({ dir, base, file, poster }: ExportPaths, n: number): ExportPaths {
  const mark = ` [${n}]`
  // A film has a folder named after itself, so folder and file both get the mark and the poster
  // moves along. Episodes and tracks sit in a shared folder: only their file name changes, and the
  // shared picture keeps its path.
  const ownsFolder = dir.endsWith(`/${base}`)
  const folder = ownsFolder ? dir + mark : dir
  return {
    dir: folder,
    base: base + mark,
    file: `${folder}/${base}${mark}${file.slice(file.lastIndexOf('.'))}`,
    poster: ownsFolder ? folder + poster.slice(poster.lastIndexOf('/')) : poster,
  }
}

/** Removable disks know no difference of case. */
export const pathKey = (path: string): string => path.normalize().toLowerCase()

/**
 * Finds each entry a media path of its own. `taken` has the owners of the recorded ones by `pathKey`, and `isOccupied`
 * is asked about a path that no other entry owns.
 */
export async function assignExportPaths<Entry extends { key: string; paths: ExportPaths }>(
  entries: Entry[],
  taken: ReadonlyMap<string, string>,
  isOccupied: (path: string, entry: Entry) => Promise<boolean> = async () => false,
): Promise<Map<string, ExportPaths>> {
  // A copy, so that the caller's map stays as it was while new owners are added.
  const owners = new Map(taken)
  const assigned = new Map<string, ExportPaths>()
  for (const entry of entries) {
    const isFree = async ({ file }: ExportPaths) => {
      const owner = owners.get(pathKey(file))
      // An entry may keep the path recorded under its own key, but even then `isOccupied` has the
      // last word.
      return (owner === undefined || owner === entry.key) && !(await isOccupied(file, entry))
    }
    let { paths } = entry
    // Starts from the planned paths each time, so the third title gets ` [3]` and not ` [2] [3]`.
    for (let n = 2; !(await isFree(paths)); n++) paths = numberedPaths(entry.paths, n)
    // Entries later in the list see this owner, so the order of `entries` decides who gets the
    // plain name.
    owners.set(pathKey(paths.file), entry.key)
    assigned.set(entry.key, paths)
  }
  return assigned
}

export function languageTag(language = ''): string {
  const tag = language.trim()
  // Only letters, digits and inner hyphens pass, so a tag cannot bring a slash or a dot into the
  // path.
  return /^[a-z]{2,8}(-[a-z\d]{1,8})*$/i.test(tag) ? tag : 'und'
}

export function srtPaths(
  dir: string,
  base: string,
  subtitles: Pick<StoredSubtitle, 'language' | 'forced'>[],
): string[] {
  const counts = new Map<string, number>()
  return subtitles.map(({ language, forced }) => {
    const tag = languageTag(language)
    const end = forced ? '.forced.srt' : '.srt'
    // Counted per tag and ending without regard to case: 'en' followed by 'EN' gives `.en.srt` and
    // `.EN.2.srt`.
    const n = (counts.get(pathKey(tag + end)) ?? 0) + 1
    counts.set(pathKey(tag + end), n)
    return `${dir}/${base}.${tag}${n > 1 ? `.${n}` : ''}${end}`
  })
}
