/** The video site's player that sets no cookies. */
const EMBED_HOST = 'https://www.youtube-nocookie.com'

/** The key goes into the address of a frame, so nothing else may pass. */
export const isTrailerKey = (key: string): boolean => /^[A-Za-z0-9_-]{6,20}$/.test(key)

export const trailerEmbedUrl = (key: string): string | undefined =>
  isTrailerKey(key) ? `${EMBED_HOST}/embed/${key}?autoplay=1&rel=0` : undefined
