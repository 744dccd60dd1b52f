/*
 * Turns a link into what its visitors see: titles cut down to a public view and, when guests may
 * watch, an offer of playable items. Page data is worked out from the library, the lists and the
 * links at each call, so nothing is stored here. The token is resolved to a link first, and the
 * rest works with that link and its owner. Entries leave without their library ids; posters and
 * watch items go by the link's own keys.
 */
import type { GuestWatchOffer, PublicItem, PublicPageData } from '#social/public/records.ts'
import { digest } from '../../accounts/secrets.ts'
import { mayDownloadFiles } from '../../accounts/views.ts'
import { videosOf } from '../../discover/catalogue.ts'
import { absent } from '../../handlers.ts'
import { type Library, mayOpen } from '../../library/library.ts'
import type { Entry } from '../../library/titles/entries.ts'
import type { Link, Links, Watch } from '../links.ts'
import type { Lists } from '../lists.ts'

export const trailerOf = (entry: Entry) => videosOf(entry).find(({ type }) => type === 'trailer')

/** Names an item within one link, and nowhere else. */
export const keyOf = (link: Link, { item }: Entry): string => digest(`${link.id} ${item.id}`).slice(0, 16)

/** Nobody lets guests do what they may not do themselves. */
export const maySave = ({ owner: { account } }: Link, watch: Watch): boolean =>
  watch.save_as_file && mayDownloadFiles(account)

function itemView(link: Link, entry: Entry): PublicItem {
  const { name, kind, year, end_year, overview, runtime_s, image } = entry.item
  return {
    name,
    kind,
    year,
    end_year,
    overview,
    runtime_s,
    age_rating: entry.age,
    score: entry.score,
    genres: entry.genres,
    tagline: entry.extra().tagline,
    trailer: kind === 'film' || kind === 'series' ? trailerOf(entry) : undefined,
    poster: image && `/p/${link.token}/poster/${keyOf(link, entry)}`,
  }
}

export type Pages = ReturnType<typeof createPages>

/** What links show: never more than their owners may open by now. */
export function createPages(library: Library, lists: Lists, links: Links) {
  // Both branches ask on behalf of the link's owner, not of the visitor. For a list that means the
  // titles its owner may open now.
  function shown({ kind, ref, owner }: Link): Entry[] {
    if (kind === 'list') return lists.titlesOf(lists.own(owner, ref), owner)
    // A season or an episode is shown as its series.
    const entry = library.open(owner, ref)
    // An entry without a series, or whose series is not found, stands for itself.
    return [library.find(entry.item.series_id ?? '') ?? entry]
  }

  // An entry that the library no longer finds gives an empty offer instead of a failure.
  function watchable({ ref, owner }: Link): Entry[] {
    const entry = library.find(ref)
    const leaves = entry ? library.leavesOf(entry) : []
    // Each leaf is checked against the owner by itself, so a series may offer just some of its
    // episodes.
    return leaves.filter((leaf) => ['film', 'episode'].includes(leaf.item.kind) && mayOpen(owner, leaf))
  }

  const offer = (link: Link, watch: Watch): GuestWatchOffer => ({
    items: watchable(link).map((entry) => {
      const { name, season_number: season, episode_number: episode } = entry.item
      return { key: keyOf(link, entry), name, season, episode }
    }),
    pin_required: watch.pin !== undefined,
    save_as_file: maySave(link, watch),
  })

  return {
    shown,
    watchable,
    // The watch offer is spread in only while the owner may let guests watch. When that right
    // goes, the page still shows its items, without the offer.
    page(token: string): PublicPageData {
      const link = links.byToken(token) ?? absent()
      const { kind, ref, owner, expires_at, watch } = link
      return {
        kind,
        ...(kind === 'list' && { title: lists.own(owner, ref).title }),
        items: shown(link).map((entry) => itemView(link, entry)),
        expires_at,
        ...(watch && !links.watchRefusal(owner) && { watch: offer(link, watch) }),
      }
    },
  }
}
