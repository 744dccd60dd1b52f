/** A file put together from pieces; the same bytes may stand in it many times, at no cost. */
export interface Pieces {
  size: number
  /** From `from` up to, not including, `to`. */
  read(from: number, to: number): Generator<Uint8Array<ArrayBuffer>>
}

export function pieces(parts: Uint8Array<ArrayBuffer>[]): Pieces {
  const starts: number[] = []
  let size = 0
  for (const part of parts) {
    starts.push(size)
    size += part.length
  }

  /** The part that holds a byte. */
  function partAt(byte: number): number {
    let [low, high] = [0, starts.length - 1]
    while (low < high) {
      const middle = (low + high + 1) >> 1
      if ((starts[middle] ?? 0) <= byte) low = middle
      else high = middle - 1
    }
    return low
  }

  return {
    size,
    *read(from, to) {
      for (let i = partAt(from); i < parts.length; i++) {
        const start = starts[i] ?? 0
        if (start >= to) return
        const part = parts[i] ?? new Uint8Array()
        yield part.subarray(Math.max(0, from - start), Math.min(part.length, to - start))
      }
    },
  }
}

const zeros = new Uint8Array(65_536)

/** Empty bytes that make a file as heavy as it says it is. */
export function filling(size: number): Uint8Array<ArrayBuffer>[] {
  const parts = Array.from({ length: Math.floor(size / zeros.length) }, () => zeros)
  return [...parts, zeros.subarray(0, size % zeros.length)]
}
