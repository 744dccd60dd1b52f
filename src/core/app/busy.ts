const conditions = new Set<() => boolean>()

/** Holds back disruptive updates while the condition is true; answers its removal. */
export function registerBusy(condition: () => boolean): () => void {
  const entry = () => condition()
  conditions.add(entry)
  return () => void conditions.delete(entry)
}

export const isBusy = (): boolean => [...conditions].some((condition) => condition())
