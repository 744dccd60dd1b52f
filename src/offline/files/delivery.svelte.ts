import { ApiError } from '#core/api/client.ts'
import { serverBase } from '#core/app/server.ts'
import { hub } from '#core/hub/hub.svelte.ts'
import { Attempt } from '#core/ui/attempt.svelte.ts'
import { saveLink } from '#core/ui/save-link.ts'
import { offline } from '../offline.svelte.ts'
import { filesApi } from './api.ts'
import type { FileDownload, FileDownloadEntry, FileRequest } from './records.ts'
import { fileAddress, nextEntry, refusalOf } from './rules.ts'

const REFRESH_MS = 3000

/** Hands the files of one download to the browser, each when the server has sent the one before to its end. */
export class Delivery {
  download = $state.raw<FileDownload>()
  /** The position of the file that was last started here. */
  started = $state<number>()
  readonly attempt = new Attempt(refusalOf)

  readonly #reopenedId: string | undefined
  /** Only what somebody has started here goes on by itself. */
  #continuing = false
  #refreshing = false
  #closed = false

  constructor(reopenedId?: string) {
    this.#reopenedId = reopenedId
  }

  get #id(): string | undefined {
    return this.download?.id ?? this.#reopenedId
  }

  /** Answers the end of it, after which no file starts any more. */
  follow(): () => void {
    const unlisten = hub.listen(({ type, data }) => {
      const isOurs = type === 'file_download.entry_done' && data?.download_id === this.#id
      if (type === 'hello' || isOurs) void this.#refresh()
    })
    const timer = setInterval(() => {
      if (hub.status !== 'open' || this.download?.state !== 'done') void this.#refresh()
    }, REFRESH_MS)
    void this.#refresh()
    return () => {
      this.#closed = true
      unlisten()
      clearInterval(timer)
    }
  }

  start(request: FileRequest): Promise<boolean> {
    return this.attempt.run(async () => {
      const download = await filesApi().start(request, await offline.caps())
      this.download = download
      this.started = undefined
      if (download.state === 'ready') this.#hand(download.entries[0])
    })
  }

  /** Starts the next file, also if that was started before. */
  async proceed(): Promise<void> {
    const id = this.download?.id
    if (!id) return
    await this.attempt.run(async () => {
      this.download = await filesApi().download(id)
      this.#hand(nextEntry(this.download))
    })
  }

  #hand(entry: FileDownloadEntry | undefined): void {
    if (!entry?.url || this.#closed) return
    saveLink(fileAddress(entry.url, serverBase()), entry.name)
    this.started = entry.position
    this.#continuing = true
  }

  async #refresh(): Promise<void> {
    const id = this.#id
    if (!id || this.#refreshing) return
    this.#refreshing = true
    try {
      const download = await filesApi().download(id)
      // Retry has put a new download in its place.
      if (id !== this.#id) return
      this.download = download
      const next = nextEntry(download)
      if (this.#continuing && next && next.position > (this.started ?? Infinity)) this.#hand(next)
    } catch (error) {
      // The next refresh may get through.
      if (id !== this.#id || (error instanceof ApiError && error.status !== 404 && error.status !== 410)) return
      this.#continuing = false
      this.attempt.failure = refusalOf(error)
    } finally {
      this.#refreshing = false
    }
  }
}
