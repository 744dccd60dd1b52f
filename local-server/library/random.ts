/** Repeatable chance: the same word always gives the same numbers. */
export interface Random {
  (): number
  /** A whole number from `low` to `high`, both included. */
  whole(low: number, high: number): number
  between(low: number, high: number): number
  /**
   * True for about `share` of the calls: 0 is never true and 1 always is.
   */
  chance(share: number): boolean
  pick<T>(list: readonly T[]): T
  /** `count` different entries, in a new order. */
  some<T>(list: readonly T[], count: number): T[]
}

export function hashOf(word: string): number {
  let hash = 2166136261
  for (let i = 0; i < word.length; i++) hash = Math.imul(hash ^ word.charCodeAt(i), 16777619)
  return hash >>> 0
}

/**
 * All methods of one generator advance the same `state`, so adding, dropping or moving a call
 * shifts the draws that follow it.
 */
export function randomOf(word: string): Random {
  let state = hashOf(word)
  const next = () => {
    state = (state + 0x6d2b79f5) | 0
    let mixed = Math.imul(state ^ (state >>> 15), 1 | state)
    mixed = (mixed + Math.imul(mixed ^ (mixed >>> 7), 61 | mixed)) ^ mixed
    // The result is at least 0 and always below 1, so `whole(8, 13)` adds at most 5 to 8 and
    // cannot reach 14.
    return ((mixed ^ (mixed >>> 14)) >>> 0) / 2 ** 32
  }
  const whole = (low: number, high: number) => low + Math.floor(next() * (high - low + 1))
  return Object.assign(next, {
    whole,
    between: (low: number, high: number) => low + next() * (high - low),
    chance: (share: number) => next() < share,
    pick<T>(list: readonly T[]): T {
      if (list.length === 0) throw new Error('nothing to pick from')
      return list[whole(0, list.length - 1)] as T
    },
    some<T>(list: readonly T[], count: number): T[] {
      // Entries are taken out of a copy, so none is drawn twice and the caller's list stays
      // intact; a `count` beyond its length gives the whole list, shuffled.
      const rest = [...list]
      return Array.from(
        { length: Math.min(count, rest.length) },
        () => rest.splice(whole(0, rest.length - 1), 1)[0] as T,
      )
    },
  })
}
