import { aloud } from '#core/api/aloud.ts'
import type { Message } from '#core/api/errors.ts'
import { failureMessage } from '#core/api/present.ts'
import { settled } from '#core/api/settled.ts'
import { createViewerChain } from '#core/app/begun.ts'
import { logRejection } from '#core/plain/log-rejection.ts'
import { homeApi } from '../api/home.ts'
import type { HomeLayout, HomeLayoutRow } from '../records.ts'

const orderOf = (rows: HomeLayoutRow[]): string => rows.map(({ id, hidden }) => `${id} ${hidden}`).join()

/**
 * The layout of the home screen while it is changed. Optimistic: every change shows at once and is saved in its turn.
 */
export class LayoutEditor {
  shown: HomeLayout
  /** Why the last change was not saved, or may not have been. */
  failure = $state.raw<Message>()
  /** Something was changed, saved or not. */
  changed = false

  #confirmed: HomeLayout
  readonly #inTurn = createViewerChain()
  #waiting = 0
  #failures = 0

  constructor(layout: HomeLayout) {
    this.shown = $state.raw(layout)
    this.#confirmed = layout
  }

  /** The saves on their way, if there are any. */
  get saving(): Promise<unknown> | undefined {
    return this.#waiting > 0 ? this.#inTurn.soFar() : undefined
  }

  edit(rows: HomeLayoutRow[]): void {
    this.shown = { rows, customized: true }
    this.#send(
      () => homeApi().save(rows),
      (stored) => orderOf(stored.rows) === orderOf(rows),
      () => this.#waiting === 1,
    )
  }

  reset(): void {
    this.#send(
      () => homeApi().reset(),
      (stored) => !stored.customized,
      () => true,
    )
  }

  /** One at a time, in the order of the edits; a failure drops what was waiting behind it. */
  #send(send: () => Promise<HomeLayout>, isIt: (stored: HomeLayout) => boolean, shows: () => boolean): void {
    const failures = this.#failures
    // What waits has said so, and still does.
    if (this.#waiting === 0) this.failure = undefined
    this.changed = true
    this.#waiting++
    const save = async () => {
      try {
        if (failures !== this.#failures) return
        const find = async () => {
          const stored = await homeApi().layout()
          return isIt(stored) ? stored : undefined
        }
        this.#confirmed = await aloud(settled(send, find), (message) => (this.failure = message))
        if (shows()) this.shown = this.#confirmed
      } catch (error) {
        console.error('home layout', error)
        this.#failures++
        this.failure = failureMessage(error, { key: 'home.customize.error' })
        this.shown = this.#confirmed
      } finally {
        this.#waiting--
      }
    }
    logRejection(this.#inTurn(save))
  }
}
