const PREFIX = 'orvan-offline:'
const PLAYING = 'orvan-playing:'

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

/** Keeps a file on the device while it plays; answers how to let go of it. */
export function holdFile(file: string): () => void {
  let letGo = () => {}
  const played = new Promise<void>((resolve) => {
    letGo = resolve
  })
  void locks()?.request(PLAYING + file, { mode: 'shared' }, () => played)
  return letGo
}

/** Takes a file away, unless some tab plays it now. */
export const unlessPlayed = async (file: string, remove: () => Promise<void>): Promise<void> =>
  locks()?.request(PLAYING + file, { ifAvailable: true }, (lock) => (lock ? remove() : undefined)) ?? remove()
