/*
 * Asks the server for its metadata and turns the outcome into lost or not lost for an observer.
 * confirmLoss starts a check or joins the one under way; a failure that counts as loss plans the
 * next check, and any other outcome clears the loss and the count of failures. A waiting recheck
 * stands for the state of being lost.
 */
import type { ServerMeta } from '#core/app/meta.svelte.ts'
import { DeadlineError } from '#core/plain/deadline.ts'
import { apiRequest, META } from './requests.ts'

const FIRST_PAUSE_MS = 3000
const LONGEST_PAUSE_MS = 60_000

interface Observer {
  onLost(lost: boolean): void
  /** The server answered; a refusal says nothing about it. */
  onAnswer(meta: ServerMeta | undefined): void
}

async function readMeta(root: string): Promise<ServerMeta | undefined> {
  const answer = await apiRequest(root, META)
  if (!answer.ok) return
  // A page of HTML fails in JSON.parse with the same kind of error that is thrown below for a
  // missing version, so both count as loss.
  const meta = JSON.parse(await answer.text())
  if (typeof meta?.version !== 'string') throw new SyntaxError('Unexpected server metadata')
  return meta
}

/** Silence, or somebody else's answer. A connection that is refused outright does not count. */
const meansLoss = (error: unknown) =>
  navigator.onLine && (error instanceof DeadlineError || error instanceof SyntaxError)

/** Finds out whether the server is lost, and while it is, asks again with backoff. */
export class Connection {
  #root: string
  #observer: Observer
  #failures = 0
  #recheck: ReturnType<typeof setTimeout> | undefined
  #checking: Promise<boolean> | undefined

  constructor(root: string, observer: Observer) {
    this.#root = root
    this.#observer = observer
  }

  confirmLoss = (): Promise<boolean> => {
    if (this.#recheck !== undefined) return Promise.resolve(true)
    if (!navigator.onLine) return Promise.resolve(false)
    this.#checking ??= this.#checkServer().then((lost) => {
      this.#checking = undefined
      return lost
    })
    return this.#checking
  }

  clearLoss = (): void => {
    clearTimeout(this.#recheck)
    this.#recheck = undefined
    this.#failures = 0
    this.#observer.onLost(false)
  }

  async #checkServer(): Promise<boolean> {
    try {
      this.#observer.onAnswer(await readMeta(this.#root))
    } catch (error) {
      if (meansLoss(error)) {
        this.#noteLoss()
        return true
      }
    }
    this.clearLoss()
    return false
  }

  #noteLoss(): void {
    this.#observer.onLost(true)
    // Failures counted from 0 give pauses of 3, 6, 12, 24 and 48 s, then 60 s.
    const pause = Math.min(LONGEST_PAUSE_MS, FIRST_PAUSE_MS * 2 ** this.#failures++)
    this.#recheck = setTimeout(() => {
      // Cleared first, or confirmLoss would take the loss for known and ask nothing.
      this.#recheck = undefined
      void this.confirmLoss()
    }, pause)
  }
}
