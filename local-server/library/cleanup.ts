/*
 * Deletes titles, or parts of them, and keeps a list of planned deletions. Each request item is
 * resolved by `target` into the episodes or tracks that go; `preview` adds who would miss them,
 * how much space they take and what stands in the way. Applying and scheduling both pass through
 * `check`, which refuses on the basis of that same preview before anything changes. The schedule
 * and the state of the connected apps live in the closure, so each call of `createCleanup` has its
 * own.
 */
import type { CleanupExchanges } from '#admin/cleanup/exchanges.ts'
import type { AutomationApp, CleanupPreview, CleanupRequestItem, CleanupScheduleEntry } from '#admin/cleanup/records.ts'
import type { VersionsExchanges } from '#admin/versions/exchanges.ts'
import { absent, type Handlers, refuse } from '../handlers.ts'
import type { Household } from '../household.ts'
import { iso } from '../household.ts'
import type { Library } from './library.ts'
import { DAY, type Entry } from './titles/entries.ts'
import { isBegun } from './viewers.ts'

export type UpkeepExchanges = CleanupExchanges & VersionsExchanges

const kinds = { film: 'movie', series: 'series', album: 'album' } as const
const managers = { film: 'radarr', series: 'sonarr', album: 'lidarr' } as const

/**
 * Without a known file size it is estimated from the runtime at 130,000 bytes a second: 45 minutes
 * are 2,700 s, about 351 MB. With neither, it is 0.
 */
const bytesOf = ({ item, extra }: Entry) => extra().file?.size_bytes ?? (item.runtime_s ?? 0) * 130_000

export type Cleanup = ReturnType<typeof createCleanup>

export function createCleanup({ accounts, now }: Household, library: Library) {
  const schedule = new Map<string, CleanupScheduleEntry>()
  /** No music manager is connected at first, so albums cannot go. */
  const automation: Record<AutomationApp, boolean> = {
    radarr: true,
    sonarr: true,
    lidarr: false,
    request_service: true,
    download_client: true,
  }

  /** The title a request names, and which of its episodes or tracks. */
  function target({ item_id, seasons, leaves }: CleanupRequestItem) {
    const title = library.find(item_id) ?? absent()
    const { kind } = title.item
    // Only whole titles can be named. Seasons and single episodes are turned down here; they are
    // chosen through `seasons` and `leaves`. The test also narrows `kind` for the tables above.
    if (kind !== 'film' && kind !== 'series' && kind !== 'album') throw absent()
    const all = library.leavesOf(title)
    // A selection that is left out lets everything through, while an empty list lets nothing
    // through. If both are given, a leaf has to match both.
    const going = all.filter(
      ({ item }) => (!seasons || seasons.includes(item.season_number ?? 0)) && (!leaves || leaves.includes(item.id)),
    )
    // Cartoons come two to a file.
    const pair = (item: Entry['item']) => Math.ceil((item.episode_number ?? 0) / 2)
    // Episodes that would go along because they share a file with a chosen one. Choosing episode 3
    // gives pair 2, so episode 4 of the same season is added. This is worked out only for a choice
    // by `leaves`, and what is going already is not counted again.
    const shared = leaves
      ? all.filter(
          (leaf) =>
            !going.includes(leaf) &&
            title.genres.includes('Animation') &&
            going.some(({ item }) => item.season_id === leaf.item.season_id && pair(item) === pair(leaf.item)),
        )
      : []
    return { title, kind, going, shared }
  }

  /** Everybody to whom a title matters, and why. */
  function peopleOf({ title, going }: ReturnType<typeof target>) {
    const profiles = [...accounts.values()].flatMap((account) =>
      account.profiles.map((profile) => ({ account, profile })),
    )
    return profiles.flatMap((person) => {
      const { seen, watchlist, favourites } = library.viewer(person)
      // Progress counts only for the leaves that go, but the watchlist and favourites are kept by
      // title, so they speak up even if a single season goes.
      const reasons = [
        ...(going.some(({ item }) => isBegun(seen.get(item.id))) ? ['in_progress' as const] : []),
        ...(watchlist.has(title.item.id) ? ['watchlist' as const] : []),
        ...(favourites.has(title.item.id) ? ['favourite' as const] : []),
      ]
      // The empty list makes `flatMap` drop people with no reason.
      return reasons.length > 0 ? { name: person.profile.name, reasons } : []
    })
  }

  function preview(items: CleanupRequestItem[], override: boolean): CleanupPreview {
    const targets = items.map((item) => ({ item, ...target(item) }))
    // Runs parallel to `targets`: `people[i]` belongs to target `i`, so neither list may be
    // filtered or reordered in between. Flattened later, it names a person once for each title
    // that matters to them.
    const people = targets.map(peopleOf)
    const answered = targets.map(({ item, title, kind, going, shared }, i): CleanupPreview['items'][number] => ({
      item_id: item.item_id,
      title: title.item.name,
      ...(item.seasons && { seasons: item.seasons }),
      flags: [
        ...new Set(people[i]?.flatMap(({ reasons }) => reasons)),
        ...(now() - title.added_at < 14 * DAY ? ['recent' as const] : []),
        ...(schedule.has(item.item_id) ? ['scheduled' as const] : []),
      ],
      bytes: [...going, ...shared].reduce((sum, leaf) => sum + bytesOf(leaf), 0),
      automation_connected: automation[managers[kind]],
      leaf_count: going.length,
      shared_count: shared.length,
    }))
    // Any flag but `scheduled` blocks a title, so one added 13 days ago is held back as `recent`.
    // Being planned already is no obstacle. An override empties `blocked` but leaves the flags
    // visible.
    return {
      items: answered,
      people: people.flat(),
      blocked: override
        ? []
        : answered.filter(({ flags }) => flags.some((flag) => flag !== 'scheduled')).map(({ item_id }) => item_id),
      automation,
      expected_bytes: answered.reduce((sum, { bytes }) => sum + bytes, 0),
    }
  }

  function check(items: CleanupRequestItem[], override: boolean): void {
    const { blocked, items: found } = preview(items, override)
    if (blocked.length > 0) throw refuse(409, 'protected', { params: { items: blocked } })
    // An override does not lift this one: as long as `lidarr` is not connected, an album is
    // refused in any case.
    if (found.some(({ automation_connected }) => !automation_connected)) throw refuse(409, 'automation_missing')
  }

  function remove({ title, kind, going, shared }: ReturnType<typeof target>): void {
    const leaves = [...going, ...shared]
    // If nothing would be left, the title itself is removed instead of its leaves, so that no
    // empty series stays behind. With ten episodes, nine chosen and one shared make it whole. A
    // film goes whole whatever was selected.
    const whole = kind === 'film' || leaves.length >= library.leavesOf(title).length
    for (const entry of whole ? [title] : leaves) library.remove(entry)
  }

  const handlers: Handlers<UpkeepExchanges> = {
    '/admin/cleanup/preview': { post: ({ body }) => preview(body.items, body.override) },
    '/admin/cleanup/apply': {
      post({ body }) {
        check(body.items, body.override)
        // The check has covered all items before the first one goes, and a dry run meets the same
        // refusals. Targets are resolved anew here, each against the library as the removals
        // before it left it.
        if (!body.dry_run && body.action === 'delete') for (const item of body.items) remove(target(item))
      },
    },
    '/admin/cleanup/schedule': {
      post({ body }) {
        check(body.items, body.override)
        // The check above has settled what is blocked; this second preview only supplies the
        // figures, hence the override.
        const { items, people } = preview(body.items, true)
        const made = items.map(
          ({ item_id, title, bytes, seasons }): CleanupScheduleEntry => ({
            ...{ item_id, title, bytes, people: people.length },
            kind: kinds[target({ item_id }).kind],
            delete_at: iso(now() + body.days * DAY),
            ...(seasons && { seasons }),
          }),
        )
        // Keyed by title, so planning a title again replaces its earlier entry and date.
        for (const entry of made) schedule.set(entry.item_id, entry)
        return { items: made }
      },
    },
    '/admin/versions/prepare': {
      post({ body }) {
        if (!library.find(body.item_id)) throw absent()
      },
    },
  }

  return {
    handlers,
    // Filtered at each call, because a planned title may have left the library in the meantime;
    // its entry stays in the map but is not shown.
    scheduled: () => [...schedule.values()].filter(({ item_id }) => library.find(item_id)),
    commands: { connectApps: (apps: Partial<typeof automation>) => void Object.assign(automation, apps) },
  }
}
