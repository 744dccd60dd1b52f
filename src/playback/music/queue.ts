/*
 * Ties the page's one music state to its server queue and its watch. Both must share that state,
 * and the functions pass calls on to the watch.
 */
import { musicState } from '../music-state.svelte.ts'
import { QueueWatch } from './queue-watch.ts'
import { ServerQueue } from './server-queue.ts'

/* The music queue as this page has it. */

export const serverQueue = new ServerQueue(musicState)
export const queueWatch = new QueueWatch(musicState, serverQueue)

export const queueChanged = (version: number): void => queueWatch.changed(version)
export const refreshMusicQueue = (): void => queueWatch.refresh()
export const loadMusicQueue = (): Promise<void> => queueWatch.load()
export const forgetQueue = (): void => queueWatch.forget()
