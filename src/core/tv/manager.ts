import type { FocusAction } from './keys.ts'

/*
 * An arrow leads to the nearest control in its direction, by geometry alone (`moveScore`). The departures from it, in
 * the order in which they decide:
 *
 * 1. With a sheet open there is nothing but its group. What is disabled or has no size is not there at all.
 * 2. Up and Down measure from the left edge of a control that has a line for itself (`fillsLine`), else from the middle.
 * 3. Up passes the buttons of a bar (`aside`) while a row of the group lies behind it; Left and Right go along the bar.
 * 4. Left and Right keep to their line; Up and Down do not skip a short line that lies beside the way (`isBefore`).
 * 5. Where the group ends, Left and Right lead to nothing that has scrolled away (`outOfSight`), and Up and Down neither
 *    into the navigation beside the page nor out of it (`beside`).
 * 6. Whoever comes into another group returns to where they left it, or else to its first control that is not `aside`.
 */

export interface Rect {
  left: number
  top: number
  width: number
  height: number
}

/** A control that the remote can reach. */
export interface FocusItem {
  id: string
  group: string
  /** Never the first pick of its group. */
  aside: boolean
  /** What comes after it begins at its left edge, as the button that sends a form does after its last field. */
  fillsLine?: boolean
  rect(): Rect
  /** The row it stands in has been scrolled past it. */
  outOfSight?(): boolean
  /** Stands beside the screen: Up and Down neither lead there nor away. */
  beside?: boolean
  /** For whoever reads the page, it comes before the other one. */
  isBefore?(other: FocusItem): boolean
  focus(): void
  activate(): void
  disabled(): boolean
}

export type Direction = Exclude<FocusAction, 'select' | 'back'>

interface Span {
  start: number
  size: number
}

const acrossPage = ({ left, width }: Rect): Span => ({ start: left, size: width })
const downPage = ({ top, height }: Rect): Span => ({ start: top, size: height })
const edge = ({ start }: Span) => start
const centre = ({ start, size }: Span) => start + size / 2
const gap = (a: Span, b: Span) => Math.max(0, b.start - a.start - a.size, a.start - b.start - b.size)

/** How far away a control is for someone pressing an arrow; nothing when it does not lie clearly in that direction. */
export function moveScore(from: Rect, to: Rect, direction: Direction, place = centre): number | undefined {
  const sideways = direction === 'left' || direction === 'right'
  const sign = direction === 'right' || direction === 'down' ? 1 : -1
  const [along, cross] = sideways ? [acrossPage, downPage] : [downPage, acrossPage]
  const [a, b] = [along(from), along(to)]
  if ((centre(b) - centre(a)) * sign <= Math.min(a.size, b.size) / 2) return
  const [c, d] = [cross(from), cross(to)]
  return gap(a, b) + 2 * gap(c, d) + 0.01 * Math.abs(place(d) - place(c))
}

/** Buttons of one bar stand no further apart. */
const BUTTON_GAP_PX = 16

interface Placed {
  item: FocusItem
  rect: Rect
}

const laidOut = ({ width, height }: Rect) => width > 0 && height > 0

/** Hidden and collapsed controls drop out by themselves: they have no size. */
const placed = (items: Iterable<FocusItem>): Placed[] =>
  [...items]
    .filter((item) => !item.disabled())
    .map((item) => ({ item, rect: item.rect() }))
    .filter(({ rect }) => laidOut(rect))

/** Equals keep their order, which the sort of older engines does not promise. */
const ordered = <T extends { item: FocusItem }>(entries: T[], compare: (a: T, b: T) => number): FocusItem[] =>
  entries
    .map((entry, place) => ({ entry, place }))
    .sort((a, b) => compare(a.entry, b.entry) || a.place - b.place)
    .map(({ entry }) => entry.item)

const inReadingOrder = (items: Placed[]): FocusItem[] =>
  ordered(items, (a, b) => a.rect.top - b.rect.top || a.rect.left - b.rect.left)

/** Takes out the last occurrence, so that removals in any order are safe. */
function push<T>(stack: T[], entry: T): () => void {
  let pushed = true
  stack.push(entry)
  return () => {
    if (pushed) stack.splice(stack.lastIndexOf(entry), 1)
    pushed = false
  }
}

/** Spatial navigation: moves the focus between controls by where they are. Knows no elements, only rectangles. */
export class FocusManager {
  #items = new Map<string, FocusItem>()
  #lastInGroup = new Map<string, string>()
  #traps: string[] = []
  #backHandlers: (() => boolean)[] = []
  #currentId: string | undefined
  #lostGroup: string | undefined
  #awaited: string | undefined
  /** Has the focus only because its group had nothing better yet. */
  #makeshiftId: string | undefined
  /** What the arrows have done since the screen was opened. */
  #gone: 'on' | 'astray' | undefined

  get #trap(): string | undefined {
    return this.#traps[this.#traps.length - 1]
  }

  get current(): FocusItem | undefined {
    return this.#currentId === undefined ? undefined : this.#items.get(this.#currentId)
  }

  /** The current control, unless an open sheet covers it. */
  get reachable(): FocusItem | undefined {
    const trap = this.#trap
    const { current } = this
    return trap === undefined || current?.group === trap ? current : undefined
  }

  /** The group that was to take the focus when it had nothing yet; whoever goes elsewhere on purpose ends the wait. */
  get awaited(): string | undefined {
    return this.#awaited
  }

  /** Somebody has gone on with the arrows since the screen was opened: what comes late leaves them where they are. */
  get goneOn(): boolean {
    return this.#gone === 'on' && this.current !== undefined
  }

  startScreen(): void {
    this.#gone = undefined
  }

  register(item: FocusItem): () => void {
    this.#items.set(item.id, item)
    return () => {
      if (this.#items.get(item.id) !== item) return
      this.#items.delete(item.id)
      if (this.#currentId !== item.id) return
      this.#currentId = undefined
      this.#lostGroup = item.group
    }
  }

  setCurrent(id: string): void {
    const item = this.#items.get(id)
    if (!item) return
    this.#currentId = id
    this.#makeshiftId = undefined
    this.#lostGroup = undefined
    this.#awaited = undefined
    if (!item.aside) this.#lastInGroup.set(item.group, id)
  }

  /** Chooses what the group starts with. It may come late, when the focus has had to start elsewhere. */
  remember(group: string, id: string): void {
    this.#lastInGroup.set(group, id)
    const { reachable } = this
    if (reachable?.group === group && reachable.id === this.#makeshiftId) this.focusItem(id)
  }

  /** What the group goes on with. */
  lastIn(group: string): string | undefined {
    return this.#lastInGroup.get(group)
  }

  focusItem(id: string): boolean {
    const item = this.#items.get(id)
    if (!item) return false
    item.focus()
    this.setCurrent(id)
    return true
  }

  focusGroup(group: string): boolean {
    const last = this.#items.get(this.#lastInGroup.get(group) ?? '')
    const usable = last && placed([last]).length > 0
    const item = usable ? last : inReadingOrder(placed(this.itemsOf(group).filter(({ aside }) => !aside)))[0]
    if (item?.group !== group) {
      this.#awaited = group
      return false
    }
    // What was pressed before there was anything is over: from here on the arrows lead somewhere.
    if (group === this.#awaited) this.#gone = undefined
    this.focusItem(item.id)
    if (!usable) this.#makeshiftId = item.id
    return true
  }

  pushTrap(group: string): () => void {
    return push(this.#traps, group)
  }

  pushBack(handler: () => boolean): () => void {
    return push(this.#backHandlers, handler)
  }

  itemsOf(group: string): FocusItem[] {
    return [...this.#items.values()].filter((item) => item.group === group)
  }

  /** `isHeld` for a key that was down already: one press of Back leaves one place, however long it lasts. */
  handle(action: FocusAction, isHeld = false): boolean {
    if (action === 'back') return isHeld || this.back()
    if (action !== 'select') return this.move(action)
    const item = this.reachable
    item?.activate()
    return item !== undefined
  }

  back(): boolean {
    return [...this.#backHandlers].reverse().some((handler) => handler())
  }

  move(direction: Direction): boolean {
    const target = this.next(direction)
    if (!target) return false
    // Who presses on before there is anything to go through has chosen nothing; Left leads out of the screen on purpose.
    this.#gone ??= this.reachable || direction === 'left' ? 'on' : 'astray'
    const awaited = this.#gone === 'astray' ? this.#awaited : undefined
    const moved = this.focusItem(target.id)
    this.#awaited = awaited
    return moved
  }

  /** Where an arrow leads. */
  next(direction: Direction): FocusItem | undefined {
    const trap = this.#trap
    const candidates = placed(trap === undefined ? this.#items.values() : this.itemsOf(trap))
    const from = this.reachable
    const rect = from?.rect()
    // A control that was hidden while it had the focus has no place to move from.
    return from && rect && laidOut(rect)
      ? this.#nextTo({ item: from, rect }, candidates, direction)
      : this.#resume(trap ?? this.#lostGroup ?? from?.group, candidates)
  }

  #nextTo(from: Placed, candidates: Placed[], direction: Direction): FocusItem | undefined {
    const sideways = direction === 'left' || direction === 'right'
    const place = from.item.fillsLine && !sideways ? edge : centre
    const scored: { item: FocusItem; score: number }[] = []
    /** Left and Right lead along a line or out of the group, never up or down. */
    const offLine = new Set<FocusItem>()
    for (const { item, rect } of candidates) {
      const score = item === from.item ? undefined : moveScore(from.rect, rect, direction, place)
      if (score === undefined) continue
      scored.push({ item, score })
      if (sideways && gap(downPage(from.rect), downPage(rect)) > 0) offLine.add(item)
    }
    const ahead = ordered(scored, (a, b) => a.score - b.score)
    const inGroup = ahead.filter((item) => item.group === from.item.group)
    // A bar that stays at the top lies nearer than the row that has scrolled away behind it.
    const row = direction === 'up' && !from.item.aside ? inGroup.find(({ aside }) => !aside) : undefined
    // And what has scrolled behind it lies nearer than the bar's next button.
    const isNextButton = (item: FocusItem) =>
      item.aside && scored.some((each) => each.item === item && each.score <= BUTTON_GAP_PX)
    const button = sideways && from.item.aside ? inGroup.find(isNextButton) : undefined
    const own = row ?? button ?? inGroup.find((item) => !offLine.has(item))
    if (own) return (!sideways && this.#passedBy(from, own, candidates)) || own
    const elsewhere = ahead.filter(
      (item) => item.group !== from.item.group && !(sideways ? item.outOfSight?.() : item.beside || from.item.beside),
    )
    const group = elsewhere[0]?.group
    // Coming back into a row or the navigation returns to where the user left it.
    return (
      (group === undefined ? undefined : this.#lastOf(group, candidates)) ??
      elsewhere.find((item) => item.group === group && !item.aside) ??
      elsewhere[0]
    )
  }

  /**
   * From the right, a short line at the left edge would be skipped: this is the end of the nearest one. What stands at
   * the right end alone, as "See all" does, is an extra that the way down a screen may pass by.
   */
  #passedBy(from: Placed, target: FocusItem, candidates: Placed[]): FocusItem | undefined {
    const to = { item: target, rect: target.rect() }
    const [upper, lower] = from.rect.top < to.rect.top ? [from, to] : [to, from]
    const passed = candidates.filter(
      ({ item, rect }) =>
        item.group === target.group &&
        !item.aside &&
        rect.left + rect.width <= from.rect.left &&
        rect.top >= upper.rect.top + upper.rect.height &&
        rect.top + rect.height <= lower.rect.top &&
        upper.item.isBefore?.(item) &&
        item.isBefore?.(lower.item),
    )
    const away = ({ rect }: Placed) => gap(downPage(from.rect), downPage(rect))
    const aside = ({ rect }: Placed) => gap(acrossPage(from.rect), acrossPage(rect))
    const first = passed.reduce<Placed | undefined>((a, b) => (a && away(a) <= away(b) ? a : b), undefined)
    const line = passed.filter(({ rect }) => first && gap(downPage(first.rect), downPage(rect)) === 0)
    return ordered(line, (a, b) => aside(a) - aside(b))[0]
  }

  /** Where to go on when the focused control has gone. */
  #resume(group: string | undefined, candidates: Placed[]): FocusItem | undefined {
    const picks = candidates.filter(({ item }) => !item.aside)
    return (
      (group === undefined ? undefined : this.#lastOf(group, candidates)) ??
      inReadingOrder(picks.filter(({ item }) => item.group === group))[0] ??
      inReadingOrder(picks)[0] ??
      candidates[0]?.item
    )
  }

  #lastOf(group: string, candidates: Placed[]): FocusItem | undefined {
    const last = this.#lastInGroup.get(group)
    return candidates.find(({ item }) => item.id === last && item.group === group)?.item
  }
}
