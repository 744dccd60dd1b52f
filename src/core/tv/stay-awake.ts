let holders = 0

/** Holds the screensaver off for a film that is not the open video; answers how to let go. */
export function stayAwake(): () => void {
  holders++
  return () => void holders--
}

export const isKeptAwake = (): boolean => holders > 0
