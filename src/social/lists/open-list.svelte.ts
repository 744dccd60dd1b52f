import { aloud } from '#core/api/aloud.ts'
import type { Message } from '#core/api/errors.ts'
import { failureMessage } from '#core/api/present.ts'
import { isSo, settled } from '#core/api/settled.ts'
import { createViewerChain } from '#core/app/begun.ts'
import { moveRow } from '#core/plain/move-row.ts'
import { Reading, readAfter } from '#core/ui/reading.svelte.ts'
import { socialApi } from '../api.ts'
import type { ListEntry, ListPatch, ListVisibility, TitleList } from '../records.ts'
import { withoutRepeats } from '../rules.ts'

const idOf = ({ item }: ListEntry) => item.id

/**
 * One list, as its page shows it, with optimistic changes: `page` holds only what the server has confirmed, and a move
 * or a chosen visibility lies over it until its turn has come and gone. They are sent one after another, so the last
 * one asked for is stored.
 */
export class OpenList {
  readonly page = new Reading(async () => {
    const { list, items } = await socialApi().list(this.#id)
    return { list, items: withoutRepeats(items, idOf) }
  })
  /** Of the last change. */
  failure = $state.raw<Message>()
  /** What was last said of changes that wait for the server. */
  #waiting: Message | undefined

  #id: string
  #order = $state.raw<readonly string[]>()
  #picked = $state.raw<{ visibility: ListVisibility }>()
  /** A link's changes set the visibility too, so they wait in the same line. */
  readonly inTurn = createViewerChain()

  constructor(id: string) {
    this.#id = id
  }

  get entries(): ListEntry[] {
    return this.#inOrder(this.#order)
  }

  /** The chip that is marked; the list's own field follows the server. */
  get visibility(): ListVisibility {
    return (this.#picked ?? this.page.value?.list)?.visibility ?? 'private'
  }

  rename(title: string): Promise<boolean> {
    return this.#save(() => this.#update({ title }))
  }

  async pick(visibility: ListVisibility): Promise<void> {
    const picked = { visibility }
    this.#picked = picked
    // Its turn would never come, and a list that was published for a moment would stay public.
    const onLeave = () => {
      if (this.#picked === picked)
        socialApi()
          .updateList(this.#id, picked, true)
          .catch(() => {})
    }
    addEventListener('pagehide', onLeave)
    await this.#save(() => this.#update(picked))
    removeEventListener('pagehide', onLeave)
    if (this.#picked === picked) this.#picked = undefined
  }

  /** Making a link has made the list public at the server, and revoking it private. */
  linkChanged(visibility: ListVisibility): void {
    this.#confirm({ visibility })
  }

  move(itemId: string, delta: number): void {
    const shown = this.entries.map(idOf)
    const order = moveRow(shown, shown.indexOf(itemId), delta)
    if (order === shown) return
    this.#order = order
    void this.#save(() => this.#sendOrder())
  }

  remove(itemId: string): Promise<boolean> {
    return this.#save(async () => {
      // A second press waited behind the first.
      if (!this.entries.some((entry) => idOf(entry) === itemId)) return
      await socialApi().removeFromList(this.#id, itemId)
      const items = this.#inOrder().filter((entry) => idOf(entry) !== itemId)
      this.#confirm({ item_count: items.length }, items)
    })
  }

  delete(): Promise<boolean> {
    return this.#save(() => socialApi().deleteList(this.#id))
  }

  /** One request carries every move made so far; a failure takes back those made meanwhile too, as they build on it. */
  async #sendOrder(): Promise<void> {
    const order = this.#order
    if (!order) return
    const items = this.#inOrder(order)
    try {
      await socialApi().reorder(this.#id, items.map(idOf))
    } catch (error) {
      this.#order = undefined
      throw error
    }
    this.#confirm({}, items)
    if (this.#order === order) this.#order = undefined
  }

  async #update(patch: ListPatch): Promise<void> {
    const find = async () => {
      const { list } = await socialApi().list(this.#id)
      return isSo(list, patch) ? list : undefined
    }
    this.#confirm(await settled(() => socialApi().updateList(this.#id, patch), find))
  }

  #inOrder(order?: readonly string[]): ListEntry[] {
    const items = this.page.value?.items ?? []
    if (!order) return items
    const byId = new Map(items.map((entry) => [idOf(entry), entry]))
    return order.flatMap((id) => byId.get(id) ?? [])
  }

  #confirm(changes: Partial<TitleList>, items = this.#inOrder()): void {
    const page = this.page.value
    if (page) this.page.set({ list: { ...page.list, ...changes }, items })
  }

  #save(change: () => Promise<unknown>): Promise<boolean> {
    // What waits has said so, and still does.
    if (this.failure !== this.#waiting) this.failure = this.#waiting = undefined
    const say = (message?: Message) => {
      // What has come of another change stays.
      if (this.failure === this.#waiting) this.failure = this.#waiting = message
    }
    return aloud(this.inTurn(change), say).then(
      () => true,
      async (error) => {
        await readAfter(error)
        this.failure = failureMessage(error, { key: 'social.list.saveError' })
        return false
      },
    )
  }
}
