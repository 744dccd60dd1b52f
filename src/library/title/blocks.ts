import type { Snippet } from 'svelte'

/** What the playback part of a title hands to the page, which places it. */
export interface Blocks {
  /** Under the line of facts. */
  actions: Snippet
  extras: Snippet
}

/** Answers how they are taken back. */
export type RegisterBlocks = (actions: Snippet, extras: Snippet) => () => void

/** What the request control leaves to the page; each is absent while there is nothing to it. */
export interface RequestPieces {
  action?: Snippet | undefined
  status?: Snippet | undefined
  /** Opens the request sheet, for one season or for all that are missing. */
  start?: ((season?: number) => void) | undefined
}
