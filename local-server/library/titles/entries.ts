import type { ImageRecord } from '#core/api/records.ts'
import type { LibraryItem, LibraryItemDetail, SubtitleTrack } from '#library/records.ts'
import type { Scene } from '../artwork/scenes.ts'
import { table } from './tables.ts'

/** Subtitles in a file: their format decides how they reach the screen. */
export interface FileSubtitle extends SubtitleTrack {
  codec: 'subrip' | 'webvtt' | 'ass' | 'hdmv_pgs_subtitle'
}

export type DetailExtra = Omit<LibraryItemDetail, keyof LibraryItem | 'subtitle_tracks'> & {
  subtitle_tracks?: FileSubtitle[]
}

/** What the server holds of an item beside the records it sends; nothing here belongs to a profile. */
export interface Entry {
  /** As lists carry it. */
  item: LibraryItem
  /** What only its page shows. */
  extra(): DetailExtra
  library: string
  /** From what age it may be seen. */
  age: number
  added_at: number
  /** When its latest episode came. */
  updated_at: number
  language: 'en' | 'ru'
  genres: string[]
  score: number
  scene: Scene
  /** The title whose composition its pictures share; its own id, unless it is one of thousands. */
  art: string
  hdr?: boolean
  airing?: boolean
  /** A lighter copy was prepared, or removed; else it has one when its file counts several versions. */
  has_copy?: boolean
  /** Seasons, episodes, albums or tracks, in their order. */
  children: Entry[]
  /** Seasons that exist but are not here. */
  missing?: Entry[]
}

const cyrillic: Record<string, string> = Object.fromEntries(
  'а:a б:b в:v г:g д:d е:e ё:e ж:zh з:z и:i й:y к:k л:l м:m н:n о:o п:p р:r с:s т:t у:u ф:f х:kh ц:ts ч:ch ш:sh щ:shch ъ: ы:y ь: э:e ю:yu я:ya'
    .split(' ')
    .map((pair) => pair.split(':')),
)

/** Readable ids: "Тихая вода" is `tikhaya-voda`. */
export const slug = (name: string): string =>
  name
    .toLowerCase()
    .replace(/[а-яё]/g, (letter) => cyrillic[letter] ?? '')
    .normalize('NFD')
    .replace(/\p{M}|['’]/gu, '')
    .replace(/ø/g, 'o')
    .replace(/[^a-z0-9]+/g, '-')
    .replace(/^-|-$/g, '')
    .slice(0, 60)

/** Hands out each id once: a second item of the same name gets a number. */
export function createIds(): (name: string) => string {
  const taken = new Set<string>()
  return (name) => {
    const wanted = slug(name)
    let id = wanted
    for (let i = 2; taken.has(id); i++) id = `${wanted}-${i}`
    taken.add(id)
    return id
  }
}

const placeholders = new Map(table<'ref' | 'hash'>('placeholders').map(({ ref, hash }) => [ref, hash]))

/** The record of a picture; `like` names one of the same composition. */
export function picture(ref: string, like = ref): ImageRecord {
  const placeholder = placeholders.get(like)
  return { ref, ...(placeholder && { placeholder }) }
}

export const DAY = 86_400_000
