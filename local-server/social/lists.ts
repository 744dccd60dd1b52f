/*
 * Keeps each profile's lists in memory and serves them to their owner and to friends. Changes go
 * through `own`, which finds only lists of the person asking, while reading also reaches what
 * friends share. Visibility must be changed through `setVisibility`, since that is what tells the
 * listeners when a list closes. What a list contains is filtered for each viewer, so stored ids
 * may outnumber the titles shown.
 */
import { randomUUID } from 'node:crypto'
import { checkListName } from '#social/checks.ts'
import type { SocialExchanges } from '#social/exchanges.ts'
import type { ListVisibility, TitleList } from '#social/records.ts'
import type { ProfileState } from '../accounts/state.ts'
import { absent, type Handlers, refuse } from '../handlers.ts'
import { type Library, mayOpen, type Person, profileOf } from '../library/library.ts'
import type { Friends } from './friends.ts'
import { sampleLists } from './sample-lists.ts'

export interface List {
  id: string
  title: string
  visibility: ListVisibility
  owner: ProfileState
  item_ids: string[]
}

export type Lists = ReturnType<typeof createLists>

/** The named lists of every profile. */
export function createLists(library: Library) {
  // Keyed weakly by the profile object, so the lists can be freed together with their profile.
  const byOwner = new WeakMap<ProfileState, List[]>()
  const closeListeners: ((list: List) => void)[] = []

  /** Newest first. */
  function of(person: Person): List[] {
    const owner = profileOf(person)
    const known = byOwner.get(owner)
    if (known) return known
    // Runs only at a profile's first access. Sample lists are then filled from titles this person
    // may open at that moment.
    const titles = library.listTitles().filter((entry) => mayOpen(person, entry))
    const made = owner.has_past ? sampleLists(owner.name, titles).map((list) => ({ ...list, owner })) : []
    byOwner.set(owner, made)
    // This is the stored array itself, not a copy: the handlers add and remove lists by changing
    // it in place.
    return made
  }

  function setVisibility(list: List, visibility: ListVisibility): void {
    // Worked out before the field is overwritten. Only a change away from public counts, so going
    // from `users` to `private` tells nobody.
    const closes = list.visibility === 'public' && visibility !== 'public'
    list.visibility = visibility
    // Listeners run after the new value is set, so they see the list as already closed.
    if (closes) for (const listener of closeListeners) listener(list)
  }

  return {
    of,
    setVisibility,
    own: (person: Person, id: string) => of(person).find((list) => list.id === id) ?? absent(),
    /** As far as somebody may open them. */
    titlesOf: (list: List, person: Person) =>
      list.item_ids.flatMap((id) => library.find(id) ?? []).filter((entry) => mayOpen(person, entry)),
    /** A list stopped being public, or a public one was deleted. */
    onClose: (listener: (list: List) => void): void => void closeListeners.push(listener),
  }
}

type ListExchanges = Pick<
  SocialExchanges,
  Extract<keyof SocialExchanges, `/lists/${string}` | '/me/lists' | '/me/friends/lists'>
>

/**
 * Null and undefined are read as an empty text. The name that `checkListName` returns is the one
 * stored, not the text as sent.
 */
function readTitle(title: unknown): string {
  const name = checkListName(String(title ?? ''))
  if (!name) throw refuse(422, 'invalid', { fields: { '/title': 'length' } })
  return name
}

function readVisibility(visibility: ListVisibility, { profile }: Person): ListVisibility {
  if (!['private', 'users', 'public'].includes(visibility)) {
    throw refuse(422, 'invalid', { fields: { '/visibility': 'invalid' } })
  }
  // A kids profile may only have private lists, both when it makes one and when it changes one.
  if (profile?.kids && visibility !== 'private') throw refuse(403, 'kids_restricted')
  return visibility
}

export function listHandlers(library: Library, friends: Friends, lists: Lists): Handlers<ListExchanges> {
  // The count is that of the titles this person may open, so one list of five may show 5 to its
  // owner and 3 to a friend. The owner is named only on lists of others.
  const view = (list: List, person: Person): TitleList => ({
    id: list.id,
    title: list.title,
    visibility: list.visibility,
    item_count: lists.titlesOf(list, person).length,
    ...(list.owner !== person.profile && { owner: { name: list.owner.name } }),
  })

  // A friend who hides either lists or activity drops out altogether, whatever the visibility of
  // each list. From the rest, `users` and `public` lists are taken.
  const sharedWith = (person: Person) =>
    friends
      .friendsOf(person)
      .filter(({ profile: { privacy } }) => !privacy.hide_lists && !privacy.hide_activity)
      .flatMap(lists.of)
      .filter(({ visibility }) => visibility !== 'private')

  return {
    '/me/friends/lists': {
      get: ({ session, query }) => ({
        lists: sharedWith(session)
          .slice(0, query.number('limit') ?? 50)
          .map((list) => view(list, session)),
      }),
    },
    '/me/lists': {
      get: ({ session }) => ({ lists: lists.of(session).map((list) => view(list, session)) }),
      post({ session, body: { title, visibility = 'private' } }) {
        // Title and visibility are checked while the object is built, so a refused request stores
        // nothing.
        const list: List = {
          id: randomUUID(),
          title: readTitle(title),
          visibility: readVisibility(visibility, session),
          owner: profileOf(session),
          item_ids: [],
        }
        lists.of(session).unshift(list)
        return view(list, session)
      },
    },
    '/lists/{list_id}': {
      get({ session, path }) {
        // Own lists come first and include private ones. A friend's private list is answered as if
        // it did not exist.
        const list = [...lists.of(session), ...sharedWith(session)].find(({ id }) => id === path.list_id) ?? absent()
        const items = lists.titlesOf(list, session).map((entry) => ({ item: library.view(session, entry) }))
        return { list: view(list, session), items }
      },
      patch({ session, path, body }) {
        const list = lists.own(session, path.list_id)
        // One change for each request: when a title is sent, a visibility beside it is ignored.
        if ('title' in body) list.title = readTitle(body.title)
        else lists.setVisibility(list, readVisibility(body.visibility, session))
        return view(list, session)
      },
      delete({ session, path }) {
        const [all, list] = [lists.of(session), lists.own(session, path.list_id)]
        // Closing the list before it is removed makes the listeners drop a public link to it.
        lists.setVisibility(list, 'private')
        all.splice(all.indexOf(list), 1)
      },
    },
    '/lists/{list_id}/items/{item_id}': {
      put({ session, path }) {
        const { item_ids } = lists.own(session, path.list_id)
        const { id } = library.open(session, path.item_id).item
        // Adding a title again leaves it at its old place.
        if (!item_ids.includes(id)) item_ids.push(id)
      },
      delete({ session, path }) {
        const list = lists.own(session, path.list_id)
        // Needs no right to open the title, so one that has since been closed to the owner can
        // still be taken out.
        list.item_ids = list.item_ids.filter((id) => id !== path.item_id)
      },
    },
    '/lists/{list_id}/order': {
      put({ session, path, body }) {
        const list = lists.own(session, path.list_id)
        const known = body.item_ids.filter((id) => list.item_ids.includes(id))
        // Ids that the list lacks are ignored, and those not sent follow in their old order, so no
        // title is lost or added. With a, b, c, d stored and c, x, a sent, `known` is c, a and the
        // result c, a, b, d. The set keeps the first of each repeat.
        list.item_ids = [...new Set([...known, ...list.item_ids])]
      },
    },
  }
}
