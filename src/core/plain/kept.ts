import { local } from './storage.ts'

/** What is kept under a key, when it is of the kind that `is` accepts. */
export function readKept<T>(key: string, is: (value: unknown) => value is T): T | undefined {
  try {
    const value: unknown = JSON.parse(local.get(key) ?? 'null')
    return is(value) ? value : undefined
  } catch {
    return
  }
}

export const keep = (key: string, value: unknown): void => local.set(key, JSON.stringify(value))
