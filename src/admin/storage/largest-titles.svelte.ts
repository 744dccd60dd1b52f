import type { Message } from '#core/api/errors.ts'
import { errorMessage } from '#core/api/present.ts'
import { PagedList } from '#core/lists/paged-list.svelte.ts'
import type { AdminApi } from '../api.ts'
import type { NoteAuth } from '../halt.ts'
import type { LargeTitle } from './records.ts'

/** The largest titles of one library or of all, ten at a time. */
export class LargestTitles {
  titlesLibrary = $state<string>()
  /** Another library is another list, so a late page of the old one lands nowhere. */
  #list = $state.raw<PagedList<LargeTitle>>()
  #error = $state.raw<unknown>()

  #api: Pick<AdminApi, 'titles'>
  #noteAuth: NoteAuth

  constructor(api: Pick<AdminApi, 'titles'>, noteAuth: NoteAuth) {
    this.#api = api
    this.#noteAuth = noteAuth
  }

  get titles(): LargeTitle[] {
    return this.#list?.items ?? []
  }

  get titlesNext(): string | undefined {
    return this.#list?.next
  }

  get titlesStatus(): 'loading' | 'ready' | 'error' {
    const list = this.#list
    return !list || list.loadingMore ? 'loading' : list.moreFailed ? 'error' : list.status
  }

  get titlesError(): Message | undefined {
    return this.titlesStatus === 'error' ? errorMessage(this.#error) : undefined
  }

  /** The first page of a library, or of all without one. */
  loadTitles(library_id: string | undefined): Promise<void> {
    const list: PagedList<LargeTitle> = new PagedList(
      (cursor) =>
        this.#api.titles({ library_id, cursor, limit: 10 }).catch((error) => {
          if (list === this.#list) this.#error = error
          this.#noteAuth(error)
          throw error
        }),
      (title) => title.item_id,
    )
    this.titlesLibrary = library_id
    this.#list = list
    return list.load()
  }

  async moreTitles(): Promise<void> {
    await this.#list?.more(true)
  }
}
