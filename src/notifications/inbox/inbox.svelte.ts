import { SvelteSet } from 'svelte/reactivity'
import type { Message } from '#core/api/errors.ts'
import { heldUp } from '#core/api/held-up.ts'
import { ensureServerTexts, errorMessage } from '#core/api/present.ts'
import { connectivity } from '#core/app/connectivity.svelte.ts'
import { viewer } from '#core/app/viewer.svelte.ts'
import { PagedList, type PagedSnapshot } from '#core/lists/paged-list.svelte.ts'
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

/** One that was read here is counted no more: whatever the server counts beyond the rest is missing from the list. */
const countOneLess = () => unreadBadge.set(unreadBadge.count - 1)

type Left = PagedSnapshot<NotificationRecord, NotificationPage>

/** The notifications that one visit of the screen has loaded. */
export class Inbox {
  /** The last failure; it stands in the place of the list. */
  error = $state.raw<Message>()

  readonly list = new PagedList<NotificationRecord, NotificationPage>((cursor) => this.#page(cursor))
  readonly attempt = new Attempt((error) => this.#fail(error))

  #api = notificationsApi()
  /** Read since they were loaded. */
  #marked = new SvelteSet<string>()
  /** Nobody waits for what is being read: a failure changes nothing, and marks stay. */
  #unasked = false

  items = $derived(this.list.items.map((item) => (this.#marked.has(item.id) ? { ...item, read: true } : item)))
  unread = $derived(this.items.filter(({ read }) => !read).length)

  /** Whoever comes back finds what they left behind until it has been read again. */
  start(leftBehind: Left | undefined): void {
    if (!leftBehind) return void this.list.load()
    this.list.restore(leftBehind)
    void this.#catchUp()
  }

  /** With what was read here, by opening it perhaps. */
  snapshot(): Left | undefined {
    const left = this.list.snapshot()
    return left && { ...left, items: this.items }
  }

  /** What the bell counts has to be in the open list, and so has what an outage kept from it. Answers how to stop. */
  follow(): () => void {
    const catchUp = () => void this.#catchUp()
    const undo = [unreadBadge.onRise(catchUp), connectivity.onRecovery(catchUp)]
    return () => {
      for (const each of undo) each()
    }
  }

  async #catchUp(): Promise<void> {
    if (this.#unasked) return
    if (this.list.status === 'error') return this.list.load()
    this.#unasked = true
    await this.list.refresh()
    this.#unasked = false
  }

  /** Shows at once; a failure only means that it is unread again next time. */
  markRead({ id, read }: NotificationRecord): void {
    if (read) return
    this.#marked.add(id)
    countOneLess()
    const isNewest = unreadBadge.asking()
    this.#api.markRead([id]).then(
      ({ unread_count }) => isNewest() && unreadBadge.hear(unread_count),
      () => {},
    )
  }

  markAllRead(): Promise<boolean> {
    return this.attempt.run(async () => {
      await counted(this.#api.markAllRead())
      for (const { id } of this.items) this.#marked.add(id)
      // A list whose last load failed takes no further pages.
      if (this.list.status === 'error') return this.list.load()
      this.error = undefined
      // What had come since it was read is marked as well, and nobody has seen it yet.
      void this.#catchUp()
    })
  }

  dismiss({ id, read }: NotificationRecord): Promise<boolean> {
    return this.attempt.run(async () => {
      await this.#api.dismiss(id)
      if (!read) countOneLess()
      this.list.remove(id)
      this.error = undefined
      unreadBadge.refresh()
      // "Nothing new" would be untrue while older pages wait.
      if (this.items.length === 0) await this.list.more(true)
    })
  }

  async #page(cursor: string | undefined): Promise<NotificationPage> {
    try {
      const listed = this.#api.list({ limit: PAGE_SIZE, ...(cursor && { cursor }) })
      const asked = heldUp(listed, (error) => void (cursor || this.#unasked || this.#fail(error)))
      // What has come since the first page is not on a further one.
      const page = await (cursor ? asked : counted(asked))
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
