/*
 * Lists the notification screens, each at a fixed address, `unsubscribe` with nobody signed in.
 */
import type { Place } from './place.ts'

export const notifications: Place[] = [
  { name: 'list', at: '/notifications' },
  { name: 'none', at: '/notifications', as: 'olga@orvan.test' },
  { name: 'settings', at: '/settings?section=notifications' },
  { name: 'unsubscribe', at: '/unsubscribe', as: null },
]
