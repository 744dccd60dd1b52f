/** A UUID; pages on plain HTTP have no maker of those, and get 32 hex digits. */
export function randomId(): string {
  const source: Partial<Crypto> | undefined = typeof crypto === 'undefined' ? undefined : crypto
  if (source?.randomUUID) return source.randomUUID()
  const bytes =
    source?.getRandomValues?.(new Uint8Array(16)) ?? Uint8Array.from({ length: 16 }, () => Math.random() * 256)
  return Array.from(bytes, (byte) => byte.toString(16).padStart(2, '0')).join('')
}
