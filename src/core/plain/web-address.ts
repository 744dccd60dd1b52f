/** Whether an address that a server names may be opened: as a script it would run inside the application. */
export function isWebAddress(address: string, base: string): boolean {
  try {
    return ['http:', 'https:'].includes(new URL(address, base).protocol)
  } catch {
    return false
  }
}
