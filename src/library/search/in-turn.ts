import { flushSync } from 'svelte'

/** Drawn in one go; more would keep a pressed key waiting. */
const SLICE_MS = 4

const waiting = new Set<() => void>()

function drawSome() {
  const end = performance.now() + SLICE_MS
  for (const draw of waiting) {
    waiting.delete(draw)
    flushSync(draw)
    if (performance.now() >= end) break
  }
  if (waiting.size > 0) setTimeout(drawSome)
}

/** Draws when those before have been drawn and nothing typed waits; answers how to take it back. */
export function inTurn(draw: () => void): () => void {
  if (waiting.size === 0) setTimeout(drawSome)
  waiting.add(draw)
  return () => void waiting.delete(draw)
}
