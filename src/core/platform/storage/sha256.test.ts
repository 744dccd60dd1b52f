/*
 * Compares the hasher with Node's own SHA-256 for short random inputs fed in several step sizes,
 * across a saved and restored state, and for a byte count whose bits no longer fit in 32. Expected
 * digests are computed beside the random inputs; only the last test has a fixed one.
 */
import { createHash, randomBytes } from 'node:crypto'
import { expect, test } from 'vitest'
import { Sha256, sha256Hex } from './sha256.ts'

const reference = (bytes: Uint8Array) => createHash('sha256').update(bytes).digest('hex')

test('agrees with the system’s digest at every length around a block, however it is fed', () => {
  for (let length = 0; length < 200; length++) {
    const bytes = randomBytes(length)
    expect(sha256Hex(bytes)).toBe(reference(bytes))
    // Steps of 63 and 65 end one byte short of a block or one past it, so `update` has to top up
    // and keep a tail.
    for (const step of [1, 63, 65]) {
      const hasher = new Sha256()
      for (let at = 0; at < length; at += step) hasher.update(bytes.subarray(at, at + step))
      expect(hasher.hex()).toBe(reference(bytes))
    }
  }
})

test('goes on from a saved state, which exists only between blocks', () => {
  const bytes = randomBytes(300)
  // 128 bytes are two whole blocks, and the trip through JSON shows that the state can be stored
  // as text.
  const state = JSON.parse(JSON.stringify(new Sha256().update(bytes.subarray(0, 128)).save()))
  expect(new Sha256(state).update(bytes.subarray(128)).hex()).toBe(reference(bytes))
  expect(() => new Sha256().update(bytes.subarray(0, 65)).save()).toThrow('sha256: state saved inside a block')
})

test('counts the bits of a file beyond 512 MiB', () => {
  // The state after 2^29 zeros; hashing them here would take seconds. The digest is that of `node:crypto`.
  const after = new Sha256({
    h: [0xc1945316, 0xed03e10, 0x4e1064e9, 0x2f8b0652, 0xe52774ad, 0x65ea229, 0xc9c3c246, 0xe0cc072],
    length: 2 ** 29,
  })
  expect(after.update(Buffer.from('abc')).hex()).toBe(
    '717dbb38e902c8ccfec58bd3ad0c34913fab4850d86992ad326ed3ada0382653',
  )
})
