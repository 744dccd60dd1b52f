/*
 * Joins what the library and the catalogue know of a title into the one view a page shows.
 * mergeTitle chooses a source field by field, passes the facts of the top line through titleMeta,
 * which formats them, and leaves the people to mergeCast. Flags beside the pictures tell which
 * source they belong to.
 */
import type { ImageRecord } from '#core/api/records.ts'
import { ageRating, yearSpan } from '#core/ui/text.ts'
import type { CatalogueTitle } from '#discover/records.ts'
import type { LibraryItemDetail } from '../records.ts'

export interface TitlePerson {
  name: string
  /** Of the catalogue; people without one have no page. */
  ref?: string | undefined
  role?: string | undefined
  photo?: ImageRecord | undefined
  /** The photo is the catalogue's. */
  discover: boolean
}

/** What the top line of a page says about a title. */
export interface TitleMeta {
  year?: number | undefined
  /** "2019–2021" for a series that ended. */
  years: string
  /** In seconds; never of a series. */
  runtime?: number | undefined
  /** Only of a series. */
  seasons?: number | undefined
  age: string
  genres: string
}

export interface TitleView extends TitleMeta {
  name: string
  original?: string | undefined
  overview?: string | undefined
  tagline?: string | undefined
  score?: number | undefined
  poster?: ImageRecord | undefined
  /**
   * Also true when neither side has a poster, so it says nothing about whether there is one.
   */
  cataloguePoster: boolean
  /** Behind the page. */
  art?: ImageRecord | undefined
  catalogueArt: boolean
  cast: TitlePerson[]
}

/**
 * Named as in the library's records. Catalogue fields have to be renamed and converted before they
 * fit.
 */
interface MetaFields {
  kind?: string | undefined
  year?: number | undefined
  end_year?: number | undefined
  runtime_s?: number | undefined
  season_count?: number | undefined
  age_rating?: number | string | undefined
  genres?: readonly string[] | undefined
}

export function titleMeta(fields: MetaFields, genreLimit = 3): TitleMeta {
  const { kind, year, runtime_s, season_count, age_rating, genres = [] } = fields
  const series = kind === 'series'
  // A run time or season count of 0 becomes undefined here, which lets callers pass 0 for unknown.
  return {
    year,
    years: yearSpan(fields),
    runtime: series ? undefined : runtime_s || undefined,
    seasons: series ? season_count || undefined : undefined,
    age: typeof age_rating === 'string' ? age_rating : ageRating(age_rating),
    genres: genres.slice(0, genreLimit).join(', '),
  }
}

/** The catalogue's people first: it knows their pages. */
function mergeCast({ cast: own = [] }: Partial<LibraryItemDetail>, { cast = [] }: Partial<CatalogueTitle>) {
  const known = cast.map(({ name, person, character, photo }): TitlePerson => {
    // The name is all that links the two casts. The first match fills in a role or photo that the
    // catalogue lacks.
    const same = own.find((each) => each.name === name)
    return {
      name,
      ref: person,
      role: character || same?.role,
      photo: photo ?? same?.photo,
      discover: photo !== undefined,
    }
  })
  const names = new Set(cast.map(({ name }) => name))
  // A library person whose name the catalogue has was already used above and would otherwise
  // appear twice.
  return [...known, ...own.filter(({ name }) => !names.has(name)).map((person) => ({ ...person, discover: false }))]
}

/** One title from what the library and the catalogue know; the library comes first. */
export function mergeTitle(item: Partial<LibraryItemDetail> = {}, title: Partial<CatalogueTitle> = {}): TitleView {
  // Decides both the art and its flag. A plain library image goes before a catalogue backdrop.
  const own = item.backdrop ?? item.image
  // Where ?? chooses, a 0 or an empty text of the library stands, so a score of 0 is kept. Where
  // || chooses, an empty overview or tagline gives way to the catalogue. A missing run time turns
  // into 0 seconds, which titleMeta drops.
  return {
    ...titleMeta(
      {
        kind: item.kind ?? title.kind,
        year: item.year ?? title.year,
        end_year: item.end_year ?? title.end_year,
        runtime_s: item.runtime_s ?? (title.runtime_minutes ?? 0) * 60,
        season_count: item.season_count ?? title.season_count,
        age_rating: item.age_rating ?? title.age_label,
        genres: item.genres?.length ? item.genres : title.genres,
      },
      title.ref ? 4 : 3,
    ),
    name: item.name ?? title.name ?? '',
    original: item.original_title || title.original_name,
    overview: item.overview || title.overview,
    tagline: item.tagline || title.tagline,
    score: item.score ?? title.score,
    poster: item.image ?? title.poster,
    cataloguePoster: !item.image,
    art: own ?? title.backdrop ?? title.poster,
    catalogueArt: !own,
    cast: mergeCast(item, title),
  }
}
