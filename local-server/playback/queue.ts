/*
 * Keeps a music queue for every profile in memory and answers the calls that read and change it. A
 * change is checked first, against the version the page knew where the call asks for that, and
 * then goes through commit, which raises the version and tells the profile's pages. Two lists
 * describe a queue: the entries as they play, and the order of their ids from which an unshuffled
 * queue is restored. Whatever adds or removes entries has to keep both in step.
 */
import { randomUUID } from 'node:crypto'
import type { MusicExchanges } from '#playback/music/exchanges.ts'
import type { MusicQueue, QueueEntry, QueueSource } from '#playback/music/records.ts'
import type { ProfileState, Session } from '../accounts/state.ts'
import { absent, type Handlers, refuse } from '../handlers.ts'
import type { Household } from '../household.ts'
import { type Library, profileOf } from '../library/library.ts'
import { lyricsOf } from './lyrics.ts'

/**
 * Extends what pages see by a list that stays on the server; view takes it out.
 */
interface Queue extends MusicQueue {
  /** The order before shuffling, by entry. */
  order: string[]
}

const fresh = (): Queue => ({
  entries: [],
  position_s: 0,
  shuffle: false,
  repeat: 'off',
  version: 1,
  resume_here: false,
  order: [],
})

/**
 * Works on a copy, so the caller's list stays in its order. Going from the end, each place swaps
 * with one at or before it, which makes all orders equally likely.
 */
function shuffled<T>(list: T[]): T[] {
  const out = [...list]
  for (let i = out.length - 1; i > 0; i--) {
    const k = Math.floor(Math.random() * (i + 1))
    ;[out[i], out[k]] = [out[k] as T, out[i] as T]
  }
  return out
}

/** The music queues, one for each profile. */
export function createQueues({ hub, accounts }: Household, library: Library) {
  // Keyed by the profile object itself, so a queue can go when its profile does.
  const queues = new WeakMap<ProfileState, Queue>()

  function queueOf(profile: ProfileState): Queue {
    const queue = queues.get(profile) ?? fresh()
    queues.set(profile, queue)
    return queue
  }

  // Hands out a copy of the list, and leaves out current_id when nothing is current.
  const view = ({ order: _, current_id, ...queue }: Queue): MusicQueue => ({
    ...queue,
    entries: [...queue.entries],
    ...(current_id && { current_id }),
  })

  /** Changes a queue for good, and tells every page of its profile, the one that asked too. */
  function commit(profile: ProfileState, change: Partial<Queue>): MusicQueue {
    // Changes the stored queue in place. Checks therefore have to be finished before commit is
    // called, since there is no way back.
    const queue = Object.assign(queueOf(profile), change)
    queue.version++
    // A profile does not lead to its account, so the account is looked up by its profiles;
    // messages then go to those of its sessions that have this profile selected.
    for (const account of accounts.values()) {
      if (!account.profiles.includes(profile)) continue
      const message = { type: 'queue.changed', data: { version: queue.version } }
      hub.send(account.id, message, (session) => session.profile === profile)
    }
    return view(queue)
  }

  /** The queue that a change was made for; another one in the meantime refuses it. */
  function forVersion({ session, headers }: { session: Session; headers: Headers }) {
    const profile = profileOf(session)
    const queue = queueOf(profile)
    // Without the header the change is accepted for whatever version there is. The value is the
    // bare number, as in 7, without quotes.
    const wanted = headers.get('If-Match')
    if (wanted !== null && wanted !== `${queue.version}`) throw refuse(412, 'conflict')
    return { profile, queue }
  }

  // Opens each id for this session and breaks it down into tracks; leaves of other kinds are
  // dropped. Every entry gets an id of its own, so the same track can stand in a queue several
  // times and still be moved or removed singly.
  function entriesOf(session: Session, source: QueueSource): QueueEntry[] {
    const ids = source.type === 'tracks' ? source.ids : [source.id]
    return ids
      .flatMap((id) => {
        const entry = library.open(session, id)
        // An artist's tracks are those of the albums.
        return entry.item.kind === 'artist'
          ? library.leavesOf(entry).flatMap(library.leavesOf)
          : library.leavesOf(entry)
      })
      .filter(({ item }) => item.kind === 'track')
      .map((entry) => ({ id: randomUUID(), item: library.view(session, entry) }))
  }

  const ids = (entries: QueueEntry[]) => entries.map(({ id }) => id)

  /** Shuffling leaves alone what has been played. */
  function order({ entries, current_id, order }: Queue, shuffle: boolean): QueueEntry[] {
    // Sorts by the place of each id in the remembered order.
    if (!shuffle) return [...entries].sort((a, b) => order.indexOf(a.id) - order.indexOf(b.id))
    // With the third entry current, next is 3 and the first three stay. When nothing is current,
    // findIndex gives -1, next is 0 and everything is shuffled.
    const next = entries.findIndex(({ id }) => id === current_id) + 1
    return [...entries.slice(0, next), ...shuffled(entries.slice(next))]
  }

  const handlers: Handlers<MusicExchanges> = {
    '/music/queue': {
      get: ({ session }) => view(queueOf(profileOf(session))),
      put(call) {
        const { profile, queue } = forVersion(call)
        const { source, shuffle, start_item_id, repeat = queue.repeat } = call.body
        const made = entriesOf(call.session, source)
        // Refused before commit, so the old queue survives a source without tracks.
        if (made.length === 0) throw absent()
        const first = made.find(({ item }) => item.id === start_item_id) ?? (shuffle ? shuffled(made)[0] : made[0])
        // Compares the entry and not its track, so a second copy of the same track stays in the
        // queue.
        const rest = made.filter((entry) => entry !== first)
        // The order is that of the source even when shuffled, which is what turning shuffle off
        // goes back to. Unshuffled, the tracks before the chosen one stay in the list and
        // current_id points past them.
        return commit(profile, {
          entries: shuffle && first ? [first, ...shuffled(rest)] : made,
          order: ids(made),
          current_id: first?.id ?? '',
          position_s: 0,
          shuffle,
          repeat,
          resume_here: false,
        })
      },
      // Does not compare versions, and fields that are absent from the body keep their value.
      patch({ session, body }) {
        const profile = profileOf(session)
        const queue = queueOf(profile)
        const { current_id, position_s, playing, shuffle, repeat } = body
        if (current_id !== undefined && !ids(queue.entries).includes(current_id)) throw refuse(409, 'conflict')
        // Shuffling has to start from the entry this same call makes current, not from the one
        // before it.
        const at = { ...queue, ...(current_id && { current_id }) }
        // A position of 0 is a real value, hence the comparison with undefined. Pausing leaves the
        // offer to resume as it is; the now-playing call withdraws it.
        return commit(profile, {
          ...(current_id && { current_id }),
          ...(position_s !== undefined && { position_s }),
          ...(playing && { resume_here: true }),
          ...(repeat && { repeat }),
          ...(shuffle !== undefined && { shuffle, entries: order(at, shuffle) }),
        })
      },
      // Shuffle and repeat outlive the emptying.
      delete: (call) =>
        commit(forVersion(call).profile, { entries: [], order: [], current_id: '', position_s: 0, resume_here: false }),
    },
    '/music/queue/now-playing': {
      delete: (call) => commit(forVersion(call).profile, { resume_here: false }),
    },
    '/music/queue/items': {
      post(call) {
        const { profile, queue } = forVersion(call)
        const made = entriesOf(call.session, call.body.source)
        if (made.length === 0) throw absent()
        const insert = <T>(list: T[], place: number, more: T[]) => [
          ...list.slice(0, place),
          ...more,
          ...list.slice(place),
        ]
        const isNext = call.body.where === 'next'
        // Looked up separately in both lists, since the current entry may have another place in a
        // shuffled queue than in its order. When nothing is current, next means the front: -1 + 1
        // = 0.
        const after = (list: string[]) => (isNext ? list.indexOf(queue.current_id ?? '') + 1 : list.length)
        // The first added track becomes current if none was.
        return commit(profile, {
          entries: insert(queue.entries, after(ids(queue.entries)), made),
          order: insert(queue.order, after(queue.order), ids(made)),
          current_id: queue.current_id || (made[0]?.id ?? ''),
        })
      },
    },
    '/music/queue/items/{entry_id}': {
      patch(call) {
        const { profile, queue } = forVersion(call)
        const moved = queue.entries.find(({ id }) => id === call.path.entry_id) ?? absent()
        const { to_index } = call.body
        // Has to be a place that is taken now, so the end is the last index and not the length.
        if (!queue.entries[to_index]) throw refuse(422, 'invalid')
        const entries = queue.entries.filter((entry) => entry !== moved)
        // The place counts in the list without the moved entry, which makes it the final one: in A
        // B C D, moving A to 2 gives B C A D.
        entries.splice(to_index, 0, moved)
        // In a queue that is not shuffled, what the listener arranged is the order.
        return commit(profile, { entries, ...(!queue.shuffle && { order: ids(entries) }) })
      },
      delete(call) {
        const { profile, queue } = forVersion(call)
        const place = queue.entries.findIndex(({ id }) => id === call.path.entry_id)
        if (place < 0) throw absent()
        const entries = queue.entries.toSpliced(place, 1)
        const wasCurrent = queue.current_id === call.path.entry_id
        // After the removal the following entry has slid into this place. Past the end the queue
        // begins again when it repeats as a whole, and otherwise nothing is current.
        const next = entries[place] ?? (queue.repeat === 'all' ? entries[0] : undefined)
        // The position goes back to zero only when the entry that played was removed.
        return commit(profile, {
          entries,
          order: queue.order.filter((id) => id !== call.path.entry_id),
          ...(wasCurrent && { current_id: next?.id ?? '', position_s: 0 }),
        })
      },
    },
    '/music/tracks/{item_id}/lyrics': {
      get: ({ session, path }) => lyricsOf(library.open(session, path.item_id)) ?? absent(),
    },
  }

  return {
    handlers,
    control: {
      /** Whether the server offers to go on with a profile's music. */
      offerMusic({ profile_id, resume_here }: { profile_id: string; resume_here: boolean }) {
        const profiles = [...accounts.values()].flatMap((account) => account.profiles)
        const profile = profiles.find(({ id }) => id === profile_id)
        // Goes through commit like any other change, so open pages hear of it and the version
        // rises. An unknown profile is passed over without an error.
        if (profile) commit(profile, { resume_here })
      },
    },
  }
}
