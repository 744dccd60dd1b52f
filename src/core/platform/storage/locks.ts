const PREFIX = 'orvan-offline:'

/** Old engines have none; their tabs may then fetch the same file. */
const locks = (): LockManager | undefined => (typeof navigator === 'undefined' ? undefined : navigator.locks)

/** Runs a transfer of a download, unless another tab is at it. */
export async function unlessLocked<T>(key: string, transfer: () => Promise<T>): Promise<T | undefined> {
  const manager = locks()
  if (!manager) return transfer()
  return manager.request(PREFIX + key, { ifAvailable: true }, (lock) => (lock ? transfer() : undefined))
}

/** The keys of the downloads that some tab transfers now. */
export async function lockedKeys(): Promise<Set<string>> {
  const held = (await locks()?.query())?.held ?? []
  const names = held.map(({ name = '' }) => name).filter((name) => name.startsWith(PREFIX))
  return new Set(names.map((name) => name.slice(PREFIX.length)))
}
