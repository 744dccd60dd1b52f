import type { Place } from './place.ts'

export const accounts: Place[] = [
  { name: 'sign-in', at: '/signin', as: null },
  { name: 'invite', at: '/invite', as: null },
  { name: 'email-link', at: '/email-change/confirm', as: null },
  { name: 'forgot', at: '/forgot-password', as: null },
  { name: 'reset', at: '/reset-password', as: null },
  { name: 'verify', at: '/verify-email', as: null },
  { name: 'link', at: '/link' },
  { name: 'who', at: '/who' },
  { name: 'settings', at: '/settings' },
  { name: 'apps', at: '/apps' },
  { name: 'account', at: '/settings/account' },
  { name: 'sessions', at: '/settings/sessions' },
]
