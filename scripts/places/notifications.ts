import type { Place } from './place.ts'

export const notifications: Place[] = [{ name: 'unsubscribe', at: '/unsubscribe', as: null }]
