/*
 * Pairs library titles with the state that a request for them should show, in one inner list for
 * each account. Most pairs take their title by position from the library's `elsewhere` entries of
 * one kind; the available one comes from the listed titles. Times are counted from the `now` that
 * the caller hands in.
 */
import type { MediaRequest } from '#discover/records.ts'
import { iso } from '../household.ts'
import type { Library } from '../library/library.ts'
import type { Entry } from '../library/titles/entries.ts'

/**
 * The entry is undefined where the library has fewer titles than the index asks for.
 */
type Sample = [Entry | undefined, Partial<Omit<MediaRequest, 'requester'>>]

const waiting = { state: 'requested', observation: { wait: 'awaiting_approval' } } as const

/** Every way a request can stand, so that each can be looked at: a list for each account, newest first. */
export function sampleRequests(library: Library, now: number): Sample[][] {
  const of = (kind: string) => library.elsewhere.filter(({ item }) => item.kind === kind)
  // Positions count within one kind: films[3] is the fourth film in `elsewhere`, so another order
  // there gives the samples other titles.
  const [films, series, albums] = [of('film'), of('series'), of('album')]
  return [
    [
      [films[3], { state: 'downloading', progress: 0.42, eta: iso(now + 18 * 60_000) }],
      [films[11], { state: 'searching', uhd: true, observation: { wait: 'unreleased', backend: 'radarr' } }],
      [films[24], { state: 'failed', reason: 'download_failed', observation: { backend: 'radarr' } }],
      [series[5], { state: 'importing', progress: 0.8, seasons: [1] }],
      [series[9], waiting],
      [albums[7], { state: 'searching', observation: { wait: 'waiting_release', backend: 'lidarr' } }],
      [films[31], { state: 'declined', reason: 'We have the remake already.' }],
    ],
    [
      [films[40], waiting],
      [albums[2], waiting],
      [library.listTitles()[200], { state: 'available' }],
    ],
    [
      [series[14], { ...waiting, seasons: [1] }],
      [films[52], { state: 'failed', reason: 'library_removed' }],
    ],
    [[films[61], { state: 'failed', reason: 'waiting_release' }]],
    [[films[70], { state: 'downloading', progress: 0.16 }]],
  ]
}
