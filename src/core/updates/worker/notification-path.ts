/** Crockford's base 32, as the ids of prepared files are written. */
const FILE_ID = /^[0-9A-HJKMNP-TV-Z]{26}$/i

/**
 * Where a kind leads when its `ref` is missing or unusable.
 */
const PATHS: Record<string, string> = {
  'signin.new_device': '/settings/sessions',
  'signin.new_country': '/settings/sessions',
  'signin.mailed_link': '/settings/sessions',
  'alert.firing': '/admin?tab=alerts',
  'alert.resolved': '/admin?tab=alerts',
  'compat.warning': '/admin?tab=updates',
  'recommendation.received': '/recommendations',
  'download.file_ready': '/trip',
  'request.pending': '/requests?tab=approvals',
  'request.available': '/requests',
  'request.approved': '/requests',
  'request.declined': '/requests',
  'request.failed': '/requests',
}

/** Where a notification leads; both come from outside and may be anything. */
export function notificationPath(kind: unknown, ref?: unknown): string {
  if (typeof kind !== 'string') return '/notifications'
  // Needs at least one character after the dot, so a bare "update." falls through to the general
  // list.
  if (/^update\../.test(kind)) return '/admin?tab=updates'
  if (typeof ref === 'string') {
    if (kind === 'download.file_ready' && FILE_ID.test(ref)) return `/trip?file=${ref}`
    // Encoding leaves dots alone, and as a path segment "." or ".." would be resolved away and
    // lead to another screen.
    if (kind === 'request.available' && !['', '.', '..'].includes(ref))
      return `/discover/title/${encodeURIComponent(ref)}`
  }
  // Own keys only: a kind such as "constructor" would otherwise find an inherited member instead
  // of a path.
  return Object.hasOwn(PATHS, kind) ? (PATHS[kind] as string) : '/notifications'
}
