import type { Snippet } from 'svelte'

/** What the playback part of a title hands to the page, which places it. */
export interface Blocks {
  /** Under the line of facts. */
  actions: Snippet
  extras: Snippet
}

/** Answers how they are taken back. */
export type RegisterBlocks = (actions: Snippet, extras: Snippet) => () => void
