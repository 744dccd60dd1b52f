/**
 * Which fragments may come late because the server has to convert them first: after a jump or a
 * change of level that many in a row, or until one did not have to wait.
 */
export class ColdSegments {
  #window: number
  #level = -1
  #sn = -1
  #remaining = new Map<number, number>()

  constructor(window: number) {
    this.#window = window
  }

  /** A fragment starts loading; true when it is cold. */
  loading(level: number, sn: number): boolean {
    const goesOn = level === this.#level && (sn === this.#sn || sn === this.#sn + 1)
    if (!goesOn) this.#remaining.set(level, this.#window)
    this.#level = level
    this.#sn = sn
    return this.isCold(level, sn)
  }

  received(level: number, waited: boolean): void {
    const left = this.#remaining.get(level) ?? 0
    if (waited && left > 0) this.#remaining.set(level, left - 1)
    else this.#remaining.delete(level)
  }

  isCold(level: number, sn: number): boolean {
    return level === this.#level && sn === this.#sn && (this.#remaining.get(level) ?? 0) > 0
  }
}

/** Whether a `Server-Timing` header says that the answer had to wait for the converter. */
export const waitedForTranscoder = (serverTiming: string | null | undefined): boolean =>
  (serverTiming ?? '').split(',').some((entry) => entry.split(';')[0]?.trim() === 'transcode-wait')

/** How long the bytes themselves took; nothing when that cannot be told. */
export function transferMs(loading: { start: number; first: number; end: number }): number | undefined {
  const { start, first, end } = loading
  return first > 0 && first >= start && end > first ? end - first : undefined
}
