/** The video site's player that sets no cookies. Never the application's own origin: the frame may run scripts. */
export const trailerEmbedHost = 'https://www.youtube-nocookie.com'

/** The key goes into the address of a frame, so nothing else may pass. */
export const isTrailerKey = (key: string): boolean => /^[A-Za-z0-9_-]{6,20}$/.test(key)

export const trailerEmbedUrl = (key: string): string | undefined =>
  isTrailerKey(key) ? `${trailerEmbedHost}/embed/${key}?autoplay=1&rel=0` : undefined
