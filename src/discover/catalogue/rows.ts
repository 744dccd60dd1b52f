import { type DiscoverType, discoverTypes } from './query.ts'

/** The rows of the catalogue's home; each is also a category with a page of its own. */
export const catalogueRows: Record<DiscoverType, readonly [string, ...string[]]> = {
  films: ['trending_films', 'popular_films', 'upcoming_films', 'top_rated_films'],
  series: ['trending_series', 'popular_series', 'airing_series', 'top_rated_series'],
  music: ['new_releases', 'popular_albums', 'acclaimed_albums'],
}

export const typeOfCategory = (id: string): DiscoverType | undefined =>
  discoverTypes.find((type) => catalogueRows[type].includes(id))

export const rowKey = (id: string): string | undefined => typeOfCategory(id) && `discover.row.${id}`
