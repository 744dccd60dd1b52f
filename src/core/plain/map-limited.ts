/** Bounded concurrency: `Promise.all` over a list, with at most `limit` calls pending at once. */
export async function mapLimited<T, R>(list: readonly T[], limit: number, work: (each: T) => Promise<R>): Promise<R[]> {
  const results: R[] = []
  const waiting = list.entries()
  async function takeTurns() {
    for (const [place, each] of waiting) results[place] = await work(each)
  }
  await Promise.all(Array.from({ length: Math.min(limit, list.length) }, takeTurns))
  return results
}
