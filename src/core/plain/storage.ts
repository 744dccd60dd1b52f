/** The browser's stores with every failure (private mode, blocked storage) taken as "nothing kept". */
const guarded = (area: () => Storage) => ({
  get(key: string): string | null {
    try {
      return area().getItem(key)
    } catch {
      return null
    }
  },
  /** Without a text the key is removed. */
  set(key: string, value: string | null | undefined): void {
    try {
      if (value === null || value === undefined) area().removeItem(key)
      else area().setItem(key, value)
    } catch {
      // The choice then lasts as long as the page.
    }
  },
})

export const local = guarded(() => localStorage)
export const perTab = guarded(() => sessionStorage)

/** What `keep` has stored under a key, when it is of the kind that `is` accepts. */
export function readKept<T>(key: string, is: (value: unknown) => value is T): T | undefined {
  try {
    const value: unknown = JSON.parse(local.get(key) ?? 'null')
    return is(value) ? value : undefined
  } catch {
    return
  }
}

export const keep = (key: string, value: unknown): void => local.set(key, JSON.stringify(value))
