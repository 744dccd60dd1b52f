import { musicState } from '../../music-state.svelte.ts'
import { Slot } from './slot.ts'

/** One plays; the other one holds the next track in memory, so that it follows without a gap. */
export const slots = { current: new Slot(), next: new Slot() }

export function swapSlots(): void {
  const { current, next } = slots
  slots.current = next
  slots.next = current
}

let generation = 0

/** Everything that is asked of the player starts a new command; what is still on its way for an older one gives way. */
export function newCommand(): () => boolean {
  const mine = ++generation
  return isLatestSince(mine)
}

const isLatestSince = (mine: number) => () => mine === generation

/** Tells later whether a command came since now. */
export const noCommandSince = (): (() => boolean) => isLatestSince(generation)

export function measureAhead(): void {
  const { current, next } = slots
  const ahead = (current.buffered()?.end ?? 0) - current.element.currentTime
  const { duration } = next.element
  const following = next.ready && Number.isFinite(duration) ? duration : 0
  musicState.loadedAhead(Math.round(Math.max(0, ahead) + following))
}
