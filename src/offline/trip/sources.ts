/*
 * Reads what the trip sheet plans with, in two steps. readTripLists fetches the home rows and the
 * later episodes, which do not depend on a device; loadTripTarget takes those lists and adds the
 * space, presets and holdings of one device. Changing the device therefore needs only the second
 * step.
 */
import type { Device } from '#accounts/records.ts'
import { mapLimited } from '#core/plain/map-limited.ts'
import { homeApi } from '#library/api/home.ts'
import { readSeasons } from '#library/api/seasons.ts'
import type { HomeRow, LibraryItem } from '#library/records.ts'
import { freeOn, presetsFor } from '../aimed.svelte.ts'
import { offlineApi } from '../api.ts'
import { type NextEpisodes, TRIP_GROUPS, type TripCandidate, tripCandidates, upNext } from './candidates.ts'
import { tripOffers } from './plan.ts'

/**
 * Used for the series and again for the seasons within each, so a higher number counts twice.
 */
const AT_ONCE = 3
/**
 * Together with the next episode itself this makes 10, the most that ruleLimit gives for a whole
 * season or series.
 */
const MOST_NEXT_EPISODES = 9

export interface TripLists {
  rows: HomeRow[]
  next: NextEpisodes
}

/** The unwatched episodes after this one. */
export async function nextEpisodes(seriesId: string, episodeId: string): Promise<LibraryItem[]> {
  const episodes = (await readSeasons(seriesId, AT_ONCE)).flatMap((season) => season.episodes)
  const place = episodes.findIndex(({ id }) => id === episodeId)
  // Without the check a missing episode, at -1, would give the whole series from its start.
  const later = place < 0 ? [] : episodes.slice(place + 1)
  // Watched episodes go before the cut, so they take none of the nine places.
  return later.filter(({ watch }) => !watch?.watched).slice(0, MOST_NEXT_EPISODES)
}

/** A series that cannot be read brings only its next episode. */
export async function readTripLists(): Promise<TripLists> {
  const { rows } = await homeApi().rows()
  const found = await mapLimited([...upNext(rows)], AT_ONCE, async ([seriesId, { id }]) => {
    return [seriesId, await nextEpisodes(seriesId, id).catch(() => [])] as const
  })
  return { rows, next: new Map(found) }
}

async function readHoldings({ id }: Device) {
  const [rules, downloads] = await Promise.all([offlineApi().rules(id), offlineApi().downloads(id)])
  return { rules: rules.items, itemIds: downloads.items.map(({ item_id }) => item_id) }
}

/** What a device has room for and can play; of another device also what it holds. */
export async function loadTripTarget({ rows, next }: TripLists, target: Device | undefined) {
  // Comes first because the presets are asked for with this number.
  const free = await freeOn(target)
  const holdings = target && (await readHoldings(target))
  const candidates = tripCandidates(rows, TRIP_GROUPS, next)
  // One title stands for all of its sort. Without a sample the offers are empty, and nothing of
  // that sort can be picked.
  const offersFor = async (sample: TripCandidate | undefined) =>
    tripOffers(sample && (await presetsFor(sample.id, target, free)))
  const [video, audio] = await Promise.all([
    offersFor(candidates.find(({ kind }) => kind !== 'album')),
    offersFor(candidates.find(({ kind }) => kind === 'album')),
  ])
  return { rows, next, free, holdings, video, audio }
}
