/** A hasher between two blocks, as plain numbers. */
export interface HashState {
  h: number[]
  /**
   * Bytes hashed so far; a multiple of 64 in a saved state, as a partly filled block has no place
   * here.
   */
  length: number
}

const BLOCK = 64

const primes: number[] = []
// `every` is true for the empty list, which lets 2 in.
for (let n = 2; primes.length < 64; n++) if (primes.every((prime) => n % prime !== 0)) primes.push(n)

// FIPS 180-4 defines its constants as the first 32 bits of the fractions of the primes' roots.
const fraction = (root: number) => (root % 1) * 2 ** 32
/**
 * These still have digits after the point: `Int32Array.from` in the constructor cuts them off and
 * wraps values from 2^31 up to negative ones. The root of 2, 1.41421356…, gives 0x6a09e667.
 */
const INITIAL = primes.slice(0, 8).map((prime) => fraction(Math.sqrt(prime)))
const K = Int32Array.from(primes, (prime) => fraction(Math.cbrt(prime)))

/** SHA-256 that is fed piece by piece and can be put away in between, which the browser's own cannot. */
export class Sha256 {
  length: number
  // Not `#` fields: built for old engines, each access to one is a look-up in a map.
  private readonly words: Int32Array
  private readonly schedule = new Int32Array(64)
  private readonly block = new Uint8Array(BLOCK)
  private fill = 0

  constructor(state?: HashState) {
    // A copy, so that hashing changes neither `INITIAL` nor the state passed in.
    this.words = Int32Array.from(state?.h ?? INITIAL)
    this.length = state?.length ?? 0
  }

  /**
   * Tops up a block begun earlier, hashes whole blocks straight from `bytes` and copies the tail,
   * so the hasher keeps no reference to the caller's buffer. With 60 bytes waiting, 70 more split
   * into 4 for the old block, 64 hashed in place and 2 kept.
   */
  update(bytes: Uint8Array): this {
    this.length += bytes.length
    let at = 0
    if (this.fill > 0) {
      while (this.fill < BLOCK && at < bytes.length) this.block[this.fill++] = bytes[at++] as number
      if (this.fill < BLOCK) return this
      this.compress(this.block, 0)
      this.fill = 0
    }
    for (; at + BLOCK <= bytes.length; at += BLOCK) this.compress(bytes, at)
    while (at < bytes.length) this.block[this.fill++] = bytes[at++] as number
    return this
  }

  get savable(): boolean {
    return this.fill === 0
  }

  save(): HashState {
    if (!this.savable) throw new Error('sha256: state saved inside a block')
    return { h: Array.from(this.words, (word) => word >>> 0), length: this.length }
  }

  /** Ends the hasher. */
  hex(): string {
    const { length, fill } = this
    // The 0x80 byte and the 8 length bytes must fit behind the waiting ones: 55 need 9 more to end
    // the block, 56 need 72 and so run into a second block.
    const padding = new Uint8Array((fill < 56 ? 56 : 120) - fill + 8)
    const view = new DataView(padding.buffer)
    padding[0] = 0x80
    // Bit operators would cut the count to 32 bits, hence the division: 2^29 + 3 bytes are 2^32 +
    // 24 bits, written as 1 and 24.
    view.setUint32(padding.length - 8, Math.floor((length * 8) / 2 ** 32))
    view.setUint32(padding.length - 4, (length * 8) % 2 ** 32)
    this.update(padding)
    // `update` has counted the padding as well.
    this.length = length
    return Array.from(this.words, (word) => (word >>> 0).toString(16).padStart(8, '0')).join('')
  }

  compress(block: Uint8Array, offset: number): void {
    // The schedule belongs to the hasher and is rewritten in full for each block, which saves an
    // allocation per call.
    const { words, schedule: w } = this
    for (let i = 0, at = offset; i < 16; i++, at += 4) {
      const high = ((block[at] as number) << 8) | (block[at + 1] as number)
      w[i] = (high << 16) | ((block[at + 2] as number) << 8) | (block[at + 3] as number)
    }
    for (let i = 16; i < 64; i++) {
      const x = w[i - 15] as number
      const y = w[i - 2] as number
      const s0 = ((x >>> 7) | (x << 25)) ^ ((x >>> 18) | (x << 14)) ^ (x >>> 3)
      const s1 = ((y >>> 17) | (y << 15)) ^ ((y >>> 19) | (y << 13)) ^ (y >>> 10)
      w[i] = ((w[i - 16] as number) + s0 + (w[i - 7] as number) + s1) | 0
    }
    let a = words[0] as number
    let b = words[1] as number
    let c = words[2] as number
    let d = words[3] as number
    let e = words[4] as number
    let f = words[5] as number
    let g = words[6] as number
    let h = words[7] as number
    for (let i = 0; i < 64; i++) {
      const s1 = ((e >>> 6) | (e << 26)) ^ ((e >>> 11) | (e << 21)) ^ ((e >>> 25) | (e << 7))
      const s0 = ((a >>> 2) | (a << 30)) ^ ((a >>> 13) | (a << 19)) ^ ((a >>> 22) | (a << 10))
      const t1 = (h + s1 + ((e & f) ^ (~e & g)) + (K[i] as number) + (w[i] as number)) | 0
      const t2 = (s0 + ((a & b) ^ (a & c) ^ (b & c))) | 0
      h = g
      g = f
      f = e
      e = (d + t1) | 0
      d = c
      c = b
      b = a
      a = (t1 + t2) | 0
    }
    // Storing into the typed array wraps each sum modulo 2^32, so `| 0` is not needed here.
    words[0] = (words[0] as number) + a
    words[1] = (words[1] as number) + b
    words[2] = (words[2] as number) + c
    words[3] = (words[3] as number) + d
    words[4] = (words[4] as number) + e
    words[5] = (words[5] as number) + f
    words[6] = (words[6] as number) + g
    words[7] = (words[7] as number) + h
  }
}

export const sha256Hex = (bytes: Uint8Array): string => new Sha256().update(bytes).hex()
