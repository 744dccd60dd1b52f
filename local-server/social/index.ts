/*
 * Puts together the handlers for marks, the watchlist and recommendations, and joins them with
 * those for links and lists. Marks and the watchlist live in the library's viewer state of a
 * person, recommendations in the inbox of the friend who gets them. What is stored is mostly ids;
 * entries are looked up and checked again when read, so a title that may no longer be opened drops
 * out of the answers but stays stored.
 */
import { randomUUID } from 'node:crypto'
import type { SocialExchanges } from '#social/exchanges.ts'
import { absent, type Call, type Feature, refuse } from '../handlers.ts'
import type { Household } from '../household.ts'
import { iso } from '../household.ts'
import { type Library, mayOpen, type Person, profileOf } from '../library/library.ts'
import { page } from '../library/pages.ts'
import { type Friends, friendView } from './friends.ts'
import type { Links } from './links.ts'
import { type Lists, listHandlers } from './lists.ts'

/**
 * Spreading counts code points, not UTF-16 units: an emoji that takes two units counts as 1. Null
 * and undefined give 0, and spaces at the ends do not count.
 */
const lengthOf = (text: unknown) => [...String(text ?? '').trim()].length

export function socialFeature(
  household: Household,
  library: Library,
  friends: Friends,
  lists: Lists,
  links: Links,
): Feature<SocialExchanges> {
  const { now } = household

  /** A mark on titles that is kept as a set of ids: GET says whether it is there. */
  const marks = (
    of: (person: Person) => { has(id: string): boolean; delete(id: string): boolean },
    set: (person: Person, id: string) => void,
  ) => {
    type Mark = Call<SocialExchanges['/me/favourites/{item_id}']['get']>
    return {
      get({ session, path }: Mark): undefined {
        // GET has no body to give: returning normally means that the mark is there.
        if (!of(session).has(path.item_id)) throw absent()
      },
      put({ session, path }: Mark): undefined {
        // The id stored is that of the entry which `open` returns, not the text from the path.
        set(session, library.open(session, path.item_id).item.id)
      },
      delete({ session, path }: Mark): undefined {
        // Goes by the id alone, without `open`, so a mark can be removed even when its title may
        // no longer be opened. Removing one that is not there is no error.
        of(session).delete(path.item_id)
      },
    }
  }

  return {
    handlers: {
      ...links.handlers,
      ...listHandlers(library, friends, lists),

      '/me/friends': { get: ({ session, query }) => friends.activity(session, query.number('limit') ?? 50) },

      '/me/watchlist': {
        get({ session, query }) {
          // Keys come in the order in which they were added, so turning them round puts the latest
          // first.
          const ids = [...library.viewer(session).watchlist.keys()].reverse()
          // Ids that the library does not find become empty arrays and vanish in `flatMap`. This
          // filtering comes before paging, so that hidden titles do not leave gaps in a page.
          const entries = ids.flatMap((id) => library.find(id) ?? []).filter((entry) => mayOpen(session, entry))
          const { items, next_cursor } = page(
            entries,
            ({ item }) => item.id,
            query.number('limit') ?? 50,
            query.text('cursor'),
          )
          return {
            items: items.map((entry) => ({ item: library.view(session, entry) })),
            ...(next_cursor && { next_cursor }),
          }
        },
      },
      '/me/watchlist/{item_id}': marks(
        (person) => library.viewer(person).watchlist,
        (person, id) => library.viewer(person).watchlist.set(id, now()),
      ),
      '/me/favourites/{item_id}': marks(
        (person) => library.viewer(person).favourites,
        (person, id) => library.viewer(person).favourites.add(id),
      ),
      '/me/private': { get: ({ session }) => ({ item_ids: [...library.viewer(session).private] }) },
      '/me/private/{item_id}': marks(
        (person) => library.viewer(person).private,
        (person, id) => library.viewer(person).private.add(id),
      ),

      '/me/recommend/recipients': {
        get: ({ session }) => ({ profiles: friends.friendsOf(session).map(({ profile }) => friendView(profile)) }),
      },
      '/recommend': {
        post({ session, body }) {
          const from = profileOf(session)
          const { item } = library.open(session, body.item_id)
          // The limit of 1 to 20 applies to the ids as sent, before strangers and repeats are
          // dropped.
          if (!Array.isArray(body.to) || body.to.length < 1 || body.to.length > 20) {
            throw refuse(422, 'invalid', { fields: { '/to': 'length' } })
          }
          if (lengthOf(body.note) > 280) throw refuse(422, 'invalid', { fields: { '/note': 'length' } })
          // Filtering the friends, rather than walking through the ids sent, drops strangers
          // silently and delivers once to a friend named twice. Three ids of which one is a
          // stranger give `sent: 2`.
          const to = friends.friendsOf(session).filter(({ profile }) => body.to.includes(profile.id))
          for (const friend of to) {
            // A note of nothing but spaces trims to an empty text, and the inbox entry is then
            // made without a note.
            const note = body.note?.trim()
            friends
              .inbox(friend)
              .unshift({ id: randomUUID(), item_id: item.id, from, at: now(), ...(note && { note }) })
          }
          // Several profiles of one account share its notifications.
          household.notify([...new Set(to.map(({ account }) => account))], 'recommendation.received', {
            from: from.name,
            title: item.name,
            note: body.note?.trim(),
            item_id: item.id,
          })
          return { sent: to.length }
        },
      },
      '/me/recommendations': {
        get({ session, query }) {
          // The entry keeps the sender's profile and a time in milliseconds; both are turned into
          // their public form only here. Recommendations of titles that are gone or closed to this
          // person are skipped, not deleted.
          const open = friends.inbox(session).flatMap(({ item_id, from, at, ...rest }) => {
            const entry = library.find(item_id)
            if (!entry || !mayOpen(session, entry)) return []
            return { ...rest, item: library.view(session, entry), from: friendView(from), at: iso(at) }
          })
          return page(open, ({ id }) => id, query.number('limit') ?? 30, query.text('cursor'))
        },
      },
      '/me/recommendations/{recommendation_id}': {
        delete({ session, path }) {
          const inbox = friends.inbox(session)
          const at = inbox.findIndex(({ id }) => id === path.recommendation_id)
          // This check must come before `splice`, which would take -1 as the last entry and remove
          // the wrong recommendation.
          if (at < 0) throw absent()
          inbox.splice(at, 1)
        },
      },
    },
  }
}
