import { Creation } from '#core/api/creation.ts'
import type { Message } from '#core/api/errors.ts'
import { Attempt } from '#core/ui/attempt.svelte.ts'
import { socialApi } from '../api.ts'
import { checkListName } from '../checks.ts'
import type { TitleList } from '../records.ts'

/** The profile's lists, and which of them hold one title. */
export class TitleLists {
  lists = $state.raw<TitleList[]>([])
  holding = $state.raw<ReadonlySet<string>>(new Set())
  loading = $state(true)
  /** Reading them, or the last change. */
  readonly attempt = new Attempt(() => ({ key: 'browse.lists.error' }))
  /** Name of a new list. */
  name = $state('')
  /** The name was sent as it is; until then it is not called wrong. */
  tried = $state(false)
  readonly badName = $derived(this.tried && checkListName(this.name) === undefined)

  /** Made, but the title could not be added: the next try goes on from there. */
  #made: { name: string; list: TitleList } | undefined

  #lastChange: Promise<boolean> | undefined

  #creation = new Creation(async () => (await socialApi().myLists()).lists)

  constructor(readonly itemId: string) {}

  async load(): Promise<void> {
    await this.attempt.run(async () => {
      const { lists } = await socialApi().myLists()
      const holds = await Promise.all(lists.map(({ id }) => this.#holds(id)))
      this.holding = new Set(lists.filter((_, i) => holds[i]).map(({ id }) => id))
      this.lists = lists
    })
    this.loading = false
  }

  async #holds(listId: string): Promise<boolean> {
    try {
      const { items } = await socialApi().list(listId)
      return items.some(({ item }) => item.id === this.itemId)
    } catch {
      return false
    }
  }

  #change(action: () => Promise<Message | undefined>): Promise<boolean> {
    this.#lastChange = this.attempt.change(action)
    return this.#lastChange
  }

  toggle = ({ id }: TitleList): Promise<boolean> =>
    this.#change(async () => {
      const held = this.holding.has(id)
      await (held ? socialApi().removeFromList(id, this.itemId) : socialApi().addToList(id, this.itemId))
      const others = [...this.holding].filter((each) => each !== id)
      this.holding = new Set(held ? others : [...others, id])
    })

  /** Makes a private list of the typed name with the title in it; answers whether it did. */
  async create(): Promise<boolean> {
    this.tried = true
    this.attempt.clear()
    const name = checkListName(this.name)
    if (!name) return false
    return this.#change(async () => {
      if (this.#made?.name !== name) this.#made = { name, list: await this.#make(name) }
      const { list } = this.#made
      await socialApi().addToList(list.id, this.itemId)
      this.#made = undefined
      this.lists = [list, ...this.lists]
      this.holding = new Set([...this.holding, list.id])
      this.name = ''
      this.tried = false
      return { key: 'browse.lists.created', params: { title: list.title } }
    })
  }

  /** Whoever has typed a name wants that list. Answers whether nothing is left to do. */
  async finish(): Promise<boolean> {
    const isTyped = () => this.name.trim() !== ''
    if (isTyped() && this.attempt.busy && !(await this.#lastChange)) return false
    return !isTyped() || this.create()
  }

  #make(name: string): Promise<TitleList> {
    return this.#creation.make({
      known: this.lists,
      isIt: ({ title }) => title === name,
      create: () => socialApi().createList(name, 'private'),
    })
  }
}
