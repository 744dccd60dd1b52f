import { createChain } from '../plain/chain.ts'
import { withDeadline } from '../plain/deadline.ts'
import { sleep } from '../plain/sleep.ts'
import { leaveVideo } from './video.svelte.ts'
import { GoneError, viewer } from './viewer.svelte.ts'

/*
 * Whoever began it: the server takes a change for the one who is chosen when it arrives. So the next viewer is chosen
 * when all that was begun is finished, and what takes too long goes no further.
 */

const LONGEST_MS = 5000

/** The changes that are under way, and how each is cut off. */
const underWay = new Map<Promise<unknown>, AbortController>()
/** Settles when it is known who watches next. */
let handover: Promise<unknown> | undefined

/** Changes something in the name of whoever watches now, or not at all. */
export async function begin<T>(change: (cutOff: AbortSignal) => Promise<T>): Promise<T> {
  const isStillThem = viewer.asking()
  while (handover) await handover
  if (!isStillThem()) throw new GoneError()
  const cut = new AbortController()
  const changed = change(cut.signal)
  underWay.set(changed, cut)
  return changed.finally(() => underWay.delete(changed))
}

/** One change after another, each for the viewer who asked for it. */
export function createViewerChain() {
  const inTurn = createChain()
  const begun = <T>(change: () => Promise<T>): Promise<T> => {
    const isStillThem = viewer.asking()
    return begin(() =>
      inTurn(() => {
        if (!isStillThem()) throw new GoneError()
        return change()
      }),
    )
  }
  return Object.assign(begun, { soFar: inTurn.soFar })
}

/** Two choices on their way at once could arrive in another order than they were made. */
const oneByOne = createChain()

/** Sends the choice; with `keepalive` it outlives the page. */
type Choose<T> = (keepalive: boolean) => Promise<T>

/**
 * Has the server choose who watches next, or nobody. The open video ends first: it belongs to the one before, and so does
 * the last report on it. Until the choice is known, nothing else is begun. Whoever changes their mind while it waits
 * stays, with all that they have begun.
 */
export async function handOver<T>(choose: Choose<T>, changedMind?: AbortSignal): Promise<T> {
  // Whoever closes the window meanwhile has chosen all the same, and the next one to open it must not be them.
  const onLeave = () => void (changedMind?.aborted || choose(true).catch(() => {}))
  addEventListener('pagehide', onLeave)
  const reopen = await leaveVideo()
  try {
    return await oneByOne(() => chooseNext(choose, changedMind))
  } catch (error) {
    reopen()
    throw error
  } finally {
    removeEventListener('pagehide', onLeave)
  }
}

async function chooseNext<T>(choose: Choose<T>, changedMind?: AbortSignal): Promise<T> {
  await handover
  if (underWay.size > 0) await finish(changedMind)
  changedMind?.throwIfAborted()
  const chosen = choose(false)
  handover = known(chosen).finally(() => {
    handover = undefined
  })
  return chosen
}

async function finish(changedMind?: AbortSignal): Promise<void> {
  const finished = async (tooLong: AbortSignal) => {
    while (underWay.size > 0 && !tooLong.aborted) {
      await Promise.allSettled(underWay.keys())
      // What follows from an answer is begun by then.
      await sleep(0)
    }
  }
  await withDeadline(finished, LONGEST_MS, changedMind).catch(() => {
    if (changedMind?.aborted) return
    for (const cut of underWay.values()) cut.abort()
    underWay.clear()
  })
}

/** Settles when the page has taken in the answer. When that was lost, the server has to say who it is. */
async function known(chosen: Promise<unknown>): Promise<void> {
  await Promise.allSettled([chosen])
  await sleep(0)
  if (viewer.isDoubted) await withDeadline(() => viewer.whenSure()).catch(() => {})
}
