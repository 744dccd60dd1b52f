export function randomHex(): string {
  const bytes =
    globalThis.crypto?.getRandomValues(new Uint8Array(16)) ?? Uint8Array.from({ length: 16 }, () => Math.random() * 256)
  return Array.from(bytes, (byte) => byte.toString(16).padStart(2, '0')).join('')
}

/** A UUID; pages on plain HTTP have no maker of those, and get 32 hex digits. */
export const randomId = (): string => globalThis.crypto?.randomUUID?.() ?? randomHex()
