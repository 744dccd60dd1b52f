import { SvelteSet } from 'svelte/reactivity'
import type { Message } from '#core/api/errors.ts'
import { ensureServerTexts, errorMessage } from '#core/api/present.ts'
import { viewer } from '#core/app/viewer.svelte.ts'
import { PagedList } from '#core/lists/paged-list.svelte.ts'
import { Attempt } from '#core/ui/attempt.svelte.ts'
import { notificationsApi } from '../api.ts'
import type { NotificationPage, NotificationRecord, UnreadCount } from '../records.ts'
import { unreadBadge } from '../unread-badge.svelte.ts'

const PAGE_SIZE = 50

/** Hands the server's count to the bell, even after the screen is gone, but never to somebody else's. */
async function counted<T extends UnreadCount>(asked: Promise<T>): Promise<T> {
  const isCurrent = viewer.asking()
  const answer = await asked
  if (isCurrent()) unreadBadge.set(answer.unread_count)
  return answer
}

/** The notifications that one visit of the screen has loaded. */
export class Inbox {
  /** The last failure; it stands in the place of the list. */
  error = $state.raw<Message>()

  readonly list = new PagedList<NotificationRecord>((cursor) => this.#page(cursor))
  readonly attempt = new Attempt((error) => this.#fail(error))

  #api = notificationsApi()
  /** Read since they were loaded. */
  #marked = new SvelteSet<string>()
  /** Nobody waits for what is being read: a failure changes nothing, and marks stay. */
  #unasked = false

  items = $derived(this.list.items.map((item) => (this.#marked.has(item.id) ? { ...item, read: true } : item)))
  unread = $derived(this.items.filter(({ read }) => !read).length)

  /** What the bell counts has to be in the open list. Answers how to stop. */
  follow(): () => void {
    return unreadBadge.onRise(async () => {
      if (this.#unasked) return
      if (this.list.status === 'error') return this.list.load()
      this.#unasked = true
      await this.list.refresh()
      this.#unasked = false
    })
  }

  /** Shows at once; a failure only means that it is unread again next time. */
  markRead({ id, read }: NotificationRecord): void {
    if (read) return
    this.#marked.add(id)
    counted(this.#api.markRead([id])).catch(() => {})
  }

  markAllRead(): Promise<boolean> {
    return this.attempt.run(async () => {
      await counted(this.#api.markAllRead())
      for (const { id } of this.items) this.#marked.add(id)
      // A list whose last load failed takes no further pages.
      if (this.list.status === 'error') await this.list.load()
      else this.error = undefined
    })
  }

  dismiss(id: string): Promise<boolean> {
    return this.attempt.run(async () => {
      await this.#api.dismiss(id)
      this.list.remove(id)
      this.error = undefined
      unreadBadge.refresh()
      // "Nothing new" would be untrue while older pages wait.
      if (this.items.length === 0) await this.list.more(true)
    })
  }

  async #page(cursor: string | undefined): Promise<NotificationPage> {
    try {
      const page = await counted(this.#api.list({ limit: PAGE_SIZE, ...(cursor && { cursor }) }))
      if (!cursor && !this.#unasked) this.#marked.clear()
      this.error = undefined
      return page
    } catch (error) {
      if (!this.#unasked) await this.#fail(error)
      throw error
    }
  }

  async #fail(error: unknown): Promise<undefined> {
    await ensureServerTexts()
    this.error = errorMessage(error)
  }
}
