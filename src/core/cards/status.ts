import type { Message } from '../api/errors.ts'

/** `count` is a series that was begun. */
export type WatchedBadge = { kind: 'check' } | { kind: 'count'; watched: number; total: number }

/** What a card says about its title. */
export type CardStatus =
  /** With `label` the card says that the library has it. */
  | { kind: 'available'; label?: true }
  /** `state` gives the colour. */
  | { kind: 'requested'; state: string; text: Message }
  | { kind: 'watched'; badge: WatchedBadge; episode: boolean }
  | { kind: 'progress'; fraction: number }
  | { kind: 'none' }
