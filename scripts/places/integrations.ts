import type { Place } from './place.ts'

const pages = [
  'engine',
  'sonarr',
  'download_client',
  'tmdb',
  'mail',
  'google',
  'musicbrainz',
  'web_push',
  'jellyfin_webhook',
  'update_feed',
  'env',
]

export const integrations: Place[] = [
  { name: 'integrations', at: '/admin/integrations' },
  ...pages.map((page) => ({ name: `edit-${page.replace('_', '-')}`, at: `/admin/integrations/${page}` })),
  { name: 'edit-mail-smtp', at: '/admin/integrations/mail', open: (page) => page.locator('[value=smtp]').click() },
  { name: 'edit-mail-off', at: '/admin/integrations/mail', open: (page) => page.locator('[value=none]').click() },
  { name: 'unknown-integration', at: '/admin/integrations/nothing' },
]
