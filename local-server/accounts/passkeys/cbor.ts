/**
 * Decodes the part of CBOR that passkey answers need into plain values, Buffers, arrays and maps.
 * One cursor runs through the buffer and the recursive reader moves it along, so nested values are
 * read strictly in order. The end position lets a caller go on with what lies behind the value.
 * Unsupported or cut-off input throws a RangeError.
 */
export type Cbor = number | string | boolean | null | Buffer | Cbor[] | Map<Cbor, Cbor>

/** Reads one value and tells where it ended. Covers what authenticators write: no floats, no open-ended lengths. */
export function readCbor(bytes: Buffer, start = 0): { value: Cbor; end: number } {
  let at = start
  const next = (): Cbor => {
    const head = bytes.readUInt8(at++)
    // The head 0x58 gives major 2 and short 24: a byte string whose length stands in the next 2 **
    // 0 = 1 byte. The head 0x26 gives major 1 and short 6, the number -1 - 6 = -7.
    const major = head >> 5
    const short = head & 31
    if (major === 7) {
      if (short === 20 || short === 21) return short === 21
      if (short === 22) return null
      throw new RangeError('CBOR: unsupported value')
    }
    if (short > 27) throw new RangeError('CBOR: unsupported length')
    const size = short < 24 ? 0 : 2 ** (short - 24)
    const length = size === 0 ? short : size === 8 ? Number(bytes.readBigUInt64BE(at)) : bytes.readUIntBE(at, size)
    at += size
    if (major === 0) return length
    if (major === 1) return -1 - length
    if (major === 2 || major === 3) {
      const part = bytes.subarray(at, at + length)
      if (part.length < length) throw new RangeError('CBOR: cut off')
      at += length
      return major === 2 ? part : part.toString()
    }
    // Each element takes at least one byte, so a larger count cannot be true; it is refused before
    // an array of that length is built.
    if (length > bytes.length) throw new RangeError('CBOR: cut off')
    if (major === 4) return Array.from({ length }, next)
    if (major === 5) return new Map(Array.from({ length }, () => [next(), next()] as const))
    throw new RangeError('CBOR: unsupported value')
  }
  const value = next()
  return { value, end: at }
}
