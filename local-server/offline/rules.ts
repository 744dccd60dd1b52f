/*
 * Brings the downloads of one shelf in line with its rules. For each rule, evaluate first removes
 * watched episodes if the rule says so, then finds what is still to be watched and queues what is
 * lacking, as far as the account's limit allows.
 */
import type { OfflineRule } from '#offline/records.ts'
import type { Library } from '../library/library.ts'
import type { Entry } from '../library/titles/entries.ts'
import { nextEpisode } from '../library/viewers.ts'
import type { Downloads, Shelf } from './downloads.ts'
import { presetOf } from './presets.ts'

/** The episodes that a rule wants, out of those still to be watched. */
function wantedBy({ keep }: OfflineRule, upcoming: Entry[]): Entry[] {
  if (keep === 'all') return upcoming
  if (keep === 'season') return upcoming.filter(({ item }) => item.season_id === upcoming[0]?.item.season_id)
  return upcoming.slice(0, Number(keep))
}

/** Queues what the rules of a shelf lack, and takes away what was watched. */
export function evaluate(library: Library, downloads: Downloads, shelf: Shelf): { queued: number; removed: number } {
  const viewer = library.viewer(shelf)
  const isWatched = ({ item }: Entry) => viewer.seen.get(item.id)?.watched === true
  const counts = { queued: 0, removed: 0 }
  for (const rule of shelf.rules.values()) {
    const series = library.find(rule.series_id)
    const preset = series && presetOf(series, rule.preset)
    if (!preset) continue
    // Season 0 is left out of both steps, so its episodes are neither queued nor removed here.
    const episodes = library.leavesOf(series).filter(({ item }) => item.season_number !== 0)
    for (const { item } of rule.delete_watched ? episodes.filter(isWatched) : []) {
      // Downloads that were asked for by hand have no by_rule and stay, watched or not.
      if (shelf.downloads.get(item.id)?.by_rule && downloads.remove(shelf, item.id)) counts.removed++
    }
    const next = nextEpisode(viewer, episodes)
    const upcoming = episodes.slice(next ? episodes.indexOf(next) : 0).filter((episode) => !isWatched(episode))
    const lacking = wantedBy(rule, upcoming).filter(({ item }) => !shelf.downloads.has(item.id))
    // Room is read anew for each rule, since what earlier ones queued uses it up. With five
    // lacking and room for two, two are queued and the rule is blocked until a later run finds
    // room.
    const allowed = lacking.slice(0, Math.max(0, downloads.room(shelf)))
    for (const episode of allowed) downloads.add(shelf, episode, preset, { by_rule: true })
    counts.queued += allowed.length
    rule.blocked = allowed.length < lacking.length
  }
  return counts
}
