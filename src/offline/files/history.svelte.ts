/*
 * Keeps the list of file downloads up to date while somebody follows it. Hub messages and a timer
 * lead to `load`, and each new list passes through `#show`, which leaves out what was removed
 * here. Whoever calls `follow` has to call the function it returns, or the timer and listener
 * stay.
 */
import type { CursorPage } from '#core/api/records.ts'
import { hub } from '#core/hub/hub.svelte.ts'
import { withNextPage } from '#core/lists/merge-pages.ts'
import { keepFocus } from '#core/tv/focus.ts'
import { Attempt } from '#core/ui/attempt.svelte.ts'
import { filesApi } from './api.ts'
import type { FileDownload } from './records.ts'
import { FAILED } from './rules.ts'

const RELOAD_MS = 5000

/** The account's file downloads. Every reload goes back to the first page. */
export class FileHistory {
  page = $state.raw<CursorPage<FileDownload>>({ items: [] })
  readonly loading = new Attempt(() => FAILED)
  /** A page that was on its way may still list them. */
  readonly #removed = new Set<string>()

  follow(): () => void {
    const unlisten = hub.listen(({ type }) => {
      if (type === 'hello' || type === 'file_download.entry_done') void this.load()
    })
    // Without a hub message, the list is only fetched again while a shown download is being
    // prepared.
    const timer = setInterval(() => {
      if (this.page.items.some(({ state }) => state === 'preparing')) void this.load()
    }, RELOAD_MS)
    void this.load()
    return () => {
      unlisten()
      clearInterval(timer)
    }
  }

  load(cursor?: string): Promise<boolean> {
    return this.loading.run(async () => {
      const page = await filesApi().list(cursor)
      // `this.page` is read when the answer arrives, so the next page joins the list as it is
      // then.
      keepFocus(() => this.#show(cursor ? withNextPage(this.page, page) : page))
    })
  }

  async remove(id: string): Promise<void> {
    try {
      await filesApi().remove(id)
    } catch {
      this.loading.failure = FAILED
      return
    }
    // Must come before `#show`, which filters by this set.
    this.#removed.add(id)
    this.#show(this.page)
  }

  #show(page: CursorPage<FileDownload>): void {
    this.page = { ...page, items: page.items.filter(({ id }) => !this.#removed.has(id)) }
  }
}
