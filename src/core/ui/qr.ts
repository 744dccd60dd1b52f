import type { QrPath } from './qr-path.ts'

export type { QrPath }

/** Encodes a text; the generator is loaded with the first code. */
export const qr = async (text: string): Promise<QrPath> => (await import('./qr-path.ts')).qrPath(text)
