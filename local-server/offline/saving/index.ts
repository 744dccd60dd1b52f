/*
 * Answers requests to save titles as ordinary files, and gives tests the means to delay, fail or
 * expire them. An order passes `allowedTitle`, then `optionsOf`, and must name something offered
 * there before it is added to the account's downloads. Handlers reach the store through `seeded`,
 * which fills it on first use. The file route shares the same store and the same `settings`
 * object. Orders that need preparation wait in `unannounced` until `announce` finds them ready.
 */
import type { MediaCaps } from '#core/media/records.ts'
import type { FileAuditExchanges, FileExchanges } from '#offline/files/exchanges.ts'
import type { FileDownloadOptions, FileRequest } from '#offline/files/records.ts'
import { adultsOnly } from '../../accounts/checks.ts'
import type { Session } from '../../accounts/state.ts'
import { mayDownloadFiles } from '../../accounts/views.ts'
import { absent, type Feature, invalid, refuse } from '../../handlers.ts'
import type { Household } from '../../household.ts'
import type { Library } from '../../library/library.ts'
import { page } from '../../library/pages.ts'
import type { Entry } from '../../library/titles/entries.ts'
import { versionsOf } from '../../playback/files.ts'
import type { Line } from '../../playback/serve.ts'
import { isMusic, offer, presetOf } from '../presets.ts'
import { auditHandlers } from './audit.ts'
import { createDownloads, type Download } from './downloads.ts'
import { seedDownloads } from './seed.ts'
import { serveFiles } from './serve.ts'

/** The server keeps every title ready in these. */
const ALWAYS_PREPARED = ['data_saver', 'audio_high']

/** Titles as ordinary files: what can be had, each account's downloads, and the audit of them all. */
export function filesFeature(household: Household, library: Library) {
  const { now, notify } = household
  // `setFileDownloads` changes this object in place. `serveFiles` holds the same reference and
  // reads `line` for each file it sends, so a replaced object would not reach it.
  const settings = { prepare_ms: 5000, convert: true, line: {} as Line }
  const downloads = createDownloads(household)
  const unannounced = new Set<Download>()
  let isSeeded = false

  /** The household's people come after the features. */
  function seeded() {
    // `seedDownloads` gets the bare store. If it called `seeded` itself, it would start over
    // without end, as the flag is set only afterwards.
    if (!isSeeded) seedDownloads(household, library, downloads)
    isSeeded = true
    return downloads
  }

  function announce(): void {
    for (const download of unannounced) {
      if (now() < download.ready_at) continue
      // Taken out before the next check, so a download that failed or was removed meanwhile is
      // dropped without a message, and a ready one is announced once. Deleting the current entry
      // does not disturb the walk over a Set.
      unannounced.delete(download)
      if (downloads.stateOf(download) !== 'ready' || download.removed) continue
      notify(download.account, 'download.file_ready', { download_id: download.id })
    }
  }
  // Both a moved clock and the timer set by an order lead to `announce`; whichever comes first at
  // the due time empties the entry.
  household.onAdvance(announce)

  function allowedTitle(session: Session, id: string): Entry {
    // Asked before the title is looked up, so a member without the right gets 403 whatever the id.
    if (!downloads.isEnabled() || !mayDownloadFiles(session.account)) throw refuse(403, 'download_not_allowed')
    const title = library.open(session, id)
    if (!['film', 'episode', 'season', 'album'].includes(title.item.kind)) throw invalid({ '/item_id': 'invalid' })
    return title
  }

  // The search covers the downloads of every account, removed ones too: once a preset of a title
  // has been prepared for somebody, the next order for it does not wait.
  const isPrepared = (title: Entry, presetId: string) =>
    ALWAYS_PREPARED.includes(presetId) ||
    seeded().all.some(
      (each) => each.title === title && each.kind === 'preset' && each.preset.id === presetId && each.ready_at <= now(),
    )

  function optionsOf(title: Entry, { device, version_id }: FileRequest & { device: MediaCaps }): FileDownloadOptions {
    const leaves = library.leavesOf(title)
    // The offer mixes the title as it is (`copy`) with real conversions. Only the latter are
    // listed as presets; the copy serves below as a source for the original's size.
    const offered = offer(title, leaves, device).presets.filter(({ offered }) => offered)
    const formats = offered.filter(({ copy }) => !copy)
    // A title that is its own only leaf, such as a film, has versions to choose from. A season or
    // an album consists of other entries and gets an empty list.
    const versions = (leaves[0] === title ? versionsOf(title) : []).map(({ id, label, file }) => ({
      id,
      label,
      container: file.container,
      size_bytes: file.size_bytes ?? 0,
    }))
    const version = version_id ? versions.find(({ id }) => id === version_id) : versions[0]
    if (version_id && !version) throw invalid({ '/version_id': 'invalid' })
    // Without a version, as for a season, the container stays undefined and the size comes from
    // the offered copy, if there is one.
    const { container, size_bytes } = version ?? { size_bytes: offered.find(({ copy }) => copy)?.size_bytes }
    // `conversion_presets` holds at most the first two formats and is empty when `convert` is off.
    // The order handler checks against it, so switching `convert` off also refuses `on_the_fly`.
    return {
      presets: formats.map(({ preset: { id }, size_bytes }) => ({ id, size_bytes, ready: isPrepared(title, id) })),
      conversion_presets: settings.convert ? formats.slice(0, 2).map(({ preset }) => preset.id) : [],
      convert: settings.convert,
      versions,
      original: { container, size_bytes },
      count: leaves.length,
    }
  }

  function own(session: Session, id: string): Download {
    // A foreign, an unknown and a removed download all fail this test alike and end in the same
    // `absent()`.
    const isOwn = (each: Download) => each.id === id && each.account === session.account && !each.removed
    const download = seeded().all.find(isOwn) ?? absent()
    // A child follows its own downloads, not those of films that are closed to it.
    if (session.profile?.kids) library.open(session, download.title.item.id)
    return download
  }

  // For the controls only: unlike `own`, it ignores the account and also finds removed downloads.
  const byId = (id: string) => seeded().all.find((each) => each.id === id) ?? absent()

  return {
    media: serveFiles(household, downloads, settings),
    control: {
      /** A `line` that ends early interrupts a conversion. */
      setFileDownloads: (some: Partial<typeof settings>) => void Object.assign(settings, some),
      /** Fails the next file of a download with one of the server's reasons. */
      failFile({ id, error }: { id: string; error: string }) {
        const file = byId(id).files.find(({ served_at }) => !served_at) ?? absent()
        file.error = error
      },
      expireFileDownload(id: string) {
        // `refusalOf` compares with `>=`, so the download is expired at this very moment, without
        // the clock moving on.
        byId(id).expires_at = now()
      },
    },
    handlers: {
      ...auditHandlers(seeded),
      '/downloads/files/presets': { post: ({ session, body }) => optionsOf(allowedTitle(session, body.item_id), body) },
      '/downloads/files': {
        get({ session, query }) {
          // The list is closed to children, though a child can still read its own download by id.
          adultsOnly(session)
          const mine = seeded().all.filter(({ account, removed }) => account === session.account && !removed)
          return page(mine.map(downloads.view), ({ id }) => id, query.number('limit') ?? 30, query.text('cursor'))
        },
        post({ session, body }) {
          const title = allowedTitle(session, body.item_id)
          const { presets, conversion_presets } = optionsOf(title, body)
          const { kind } = body
          const asItIs = isMusic(title) ? 'audio_original' : 'original'
          const wanted = kind === 'original' ? asItIs : (body.preset ?? '')
          const offered = { original: [asItIs], preset: presets.map(({ id }) => id), on_the_fly: conversion_presets }
          // For `kind: 'preset', preset: 'tablet'`, `wanted` is `tablet` and must be among the
          // offered presets. A missing preset becomes an empty name that has to be in the list
          // too, and an unknown kind has no list; both end as invalid.
          const preset = offered[kind]?.includes(wanted) && presetOf(title, wanted)
          if (!preset) throw invalid({ '/preset': 'invalid' })
          // Only an unprepared preset waits. With `prepare_ms` 5000 it is ready 5 seconds from
          // now, whereas `data_saver`, an original or a conversion on the fly is ready at once.
          const wait = kind === 'preset' && !isPrepared(title, wanted) ? settings.prepare_ms : 0
          const order = { account: session.account, title, kind, preset, ready_at: now() + wait }
          const download = seeded().add(order, library.leavesOf(title))
          if (wait > 0) {
            // Has to be in the set before the timer fires, since `announce` looks nowhere else.
            // The timer is unreferenced and does not keep the process alive.
            unannounced.add(download)
            // A timer may come a moment before the clock says so.
            setTimeout(announce, wait + 10).unref()
          }
          return downloads.view(download)
        },
      },
      '/downloads/files/{id}': {
        get: ({ session, path }) => downloads.view(own(session, path.id)),
        delete({ session, path }) {
          adultsOnly(session)
          // Marked, not deleted: the audit still finds it, while its address answers 410 and
          // `announce` passes over it.
          own(session, path.id).removed = true
        },
      },
    },
  } satisfies Feature<FileExchanges & FileAuditExchanges>
}
