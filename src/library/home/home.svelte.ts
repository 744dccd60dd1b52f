import { markSettled } from '#core/app/milestones.ts'
import { profileState } from '#core/app/profiles.svelte.ts'
import { homeApi } from '../api/home.ts'
import type { HomeRow } from '../records.ts'
import { readRows } from './ahead.ts'
import { mergeContinueRow, mergeFriendsRow } from './rows.ts'

/** What the home screen shows. */
export class Home {
  rows = $state.raw<HomeRow[]>()
  error = $state.raw<unknown>()
  /** Counts the answers that somebody has asked for; each one starts the rows afresh. */
  loads = $state(0)
  /** While the layout is being changed, nothing moves behind it. */
  customizing = $state(false)

  #asked = 0
  #answered = 0

  /** What nobody has asked for leaves each row as long as it was made, and fails in silence where there are rows. */
  async load(unasked = false): Promise<void> {
    const turn = ++this.#asked
    /** Answers may overtake each other; an older one never replaces a newer one. */
    const isNews = () => {
      if (turn < this.#answered) return false
      this.#answered = turn
      return true
    }
    if (!unasked) this.error = undefined
    try {
      const { rows } = await readRows()
      if (!isNews()) return
      this.rows = rows
      this.error = undefined
      if (!unasked) this.loads++
    } catch (error) {
      if (isNews() && !(unasked && this.rows)) this.error = error
      markSettled()
    }
  }

  /** Friends go on watching while the screen is open, and so does the viewer on other devices. */
  async refresh(): Promise<void> {
    if (!this.rows || this.customizing) return
    const turn = this.#asked
    try {
      const { rows } = await homeApi().rows()
      // What somebody has asked for since is newer.
      if (!this.rows || this.customizing || turn !== this.#asked) return
      const own = mergeContinueRow(this.rows, rows)
      this.rows = profileState.kids ? own : mergeFriendsRow(own, rows)
    } catch {
      // The next turn tries again.
    }
  }
}
