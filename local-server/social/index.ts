import { randomUUID } from 'node:crypto'
import type { SocialExchanges } from '#social/exchanges.ts'
import type { ListVisibility, TitleList } from '#social/records.ts'
import type { ProfileState } from '../accounts/state.ts'
import { absent, type Call, type Feature, refuse } from '../handlers.ts'
import type { Household } from '../household.ts'
import { iso } from '../household.ts'
import { type Library, mayOpen, type Person, profileOf } from '../library/library.ts'
import { page } from '../library/pages.ts'
import { type Friends, friendView } from './friends.ts'
import { linkHandlers } from './links.ts'

interface List {
  id: string
  title: string
  visibility: ListVisibility
  owner: ProfileState
  item_ids: string[]
}

const lengthOf = (text: unknown) => [...String(text ?? '').trim()].length

export function socialFeature(household: Household, library: Library, friends: Friends): Feature<SocialExchanges> {
  const { now } = household
  const lists: List[] = []
  const seeded = new WeakSet<ProfileState>()

  function listsOf(person: Person): List[] {
    const owner = profileOf(person)
    if (!seeded.has(owner)) {
      seeded.add(owner)
      const watched = [...library.viewer(person).favourites]
      const own = owner.kids ? [] : (['Rainy Sunday', 'С детьми', 'Show to Mum'] as const)
      for (const [i, title] of own.entries()) {
        const visibility = (['users', 'private', 'public'] as const)[i] ?? 'private'
        lists.push({ id: randomUUID(), title, visibility, owner, item_ids: watched.slice(i, i * 2 + 3) })
      }
    }
    return lists.filter((list) => list.owner === owner)
  }

  const titlesOf = (list: List, person: Person) =>
    list.item_ids.flatMap((id) => library.find(id) ?? []).filter((entry) => mayOpen(person, entry))

  const view = (list: List, person: Person): TitleList => ({
    id: list.id,
    title: list.title,
    visibility: list.visibility,
    item_count: titlesOf(list, person).length,
    ...(list.owner !== person.profile && { owner: { name: list.owner.name } }),
  })

  const sharedWith = (person: Person) =>
    friends
      .friendsOf(person)
      .filter(({ profile: { privacy } }) => !privacy.hide_lists && !privacy.hide_activity)
      .flatMap(listsOf)
      .filter(({ visibility }) => visibility !== 'private')

  const ownList = (person: Person, id: string) => listsOf(person).find((list) => list.id === id) ?? absent()

  function check({ title, visibility }: { title?: string; visibility?: ListVisibility }, { profile }: Person): void {
    if (title !== undefined && (lengthOf(title) < 1 || lengthOf(title) > 80)) {
      throw refuse(422, 'invalid', { fields: { '/title': 'length' } })
    }
    if (profile?.kids && visibility !== undefined && visibility !== 'private') throw refuse(403, 'kids_restricted')
  }

  /** A mark on titles that is kept as a set of ids: GET says whether it is there. */
  const marks = (
    of: (person: Person) => { has(id: string): boolean; delete(id: string): boolean },
    set: (person: Person, id: string) => void,
  ) => {
    type Mark = Call<SocialExchanges['/me/favourites/{item_id}']['get']>
    return {
      get({ session, path }: Mark): undefined {
        if (!of(session).has(path.item_id)) throw absent()
      },
      put({ session, path }: Mark): undefined {
        set(session, library.open(session, path.item_id).item.id)
      },
      delete({ session, path }: Mark): undefined {
        of(session).delete(path.item_id)
      },
    }
  }

  return {
    handlers: {
      ...linkHandlers(household, library),

      '/me/friends': { get: ({ session, query }) => friends.activity(session, query.number('limit') ?? 50) },
      '/me/friends/lists': {
        get: ({ session, query }) => ({
          lists: sharedWith(session)
            .slice(0, query.number('limit') ?? 50)
            .map((list) => view(list, session)),
        }),
      },

      '/me/watchlist': {
        get({ session, query }) {
          const ids = [...library.viewer(session).watchlist.keys()].reverse()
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

      '/me/lists': {
        get: ({ session }) => ({ lists: listsOf(session).map((list) => view(list, session)) }),
        post({ session, body: { title, visibility = 'private' } }) {
          check({ title: title ?? '', visibility }, session)
          const list: List = {
            id: randomUUID(),
            title: title.trim(),
            visibility,
            owner: profileOf(session),
            item_ids: [],
          }
          lists.push(list)
          return view(list, session)
        },
      },
      '/lists/{list_id}': {
        get({ session, path }) {
          const list = [...listsOf(session), ...sharedWith(session)].find(({ id }) => id === path.list_id) ?? absent()
          const items = titlesOf(list, session).map((entry) => ({ item: library.view(session, entry) }))
          return { list: view(list, session), items }
        },
        patch({ session, path, body }) {
          const list = ownList(session, path.list_id)
          check(body, session)
          return view(
            Object.assign(list, 'title' in body ? { title: body.title.trim() } : { visibility: body.visibility }),
            session,
          )
        },
        delete({ session, path }) {
          lists.splice(lists.indexOf(ownList(session, path.list_id)), 1)
        },
      },
      '/lists/{list_id}/items/{item_id}': {
        put({ session, path }) {
          const { item_ids } = ownList(session, path.list_id)
          const { id } = library.open(session, path.item_id).item
          if (!item_ids.includes(id)) item_ids.push(id)
        },
        delete({ session, path }) {
          const list = ownList(session, path.list_id)
          list.item_ids = list.item_ids.filter((id) => id !== path.item_id)
        },
      },
      '/lists/{list_id}/order': {
        put({ session, path, body }) {
          const list = ownList(session, path.list_id)
          const known = body.item_ids.filter((id) => list.item_ids.includes(id))
          list.item_ids = [...new Set([...known, ...list.item_ids])]
        },
      },

      '/me/recommend/recipients': {
        get: ({ session }) => ({ profiles: friends.friendsOf(session).map(({ profile }) => friendView(profile)) }),
      },
      '/recommend': {
        post({ session, body }) {
          const from = profileOf(session)
          const { item } = library.open(session, body.item_id)
          if (!Array.isArray(body.to) || body.to.length < 1 || body.to.length > 20) {
            throw refuse(422, 'invalid', { fields: { '/to': 'length' } })
          }
          if (lengthOf(body.note) > 280) throw refuse(422, 'invalid', { fields: { '/note': 'length' } })
          const to = friends.friendsOf(session).filter(({ profile }) => body.to.includes(profile.id))
          for (const friend of to) {
            const note = body.note?.trim()
            friends
              .inbox(friend)
              .unshift({ id: randomUUID(), item_id: item.id, from, at: now(), ...(note && { note }) })
          }
          return { sent: to.length }
        },
      },
      '/me/recommendations': {
        get({ session, query }) {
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
          if (at < 0) throw absent()
          inbox.splice(at, 1)
        },
      },
    },
  }
}
