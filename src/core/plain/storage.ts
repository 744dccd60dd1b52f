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
