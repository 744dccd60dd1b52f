/** What an app's pictures end with: no cookie goes with them, so the grant says who may see them. */
export const pictureGrant = (grant: string | undefined): string => (grant ? `&g=${encodeURIComponent(grant)}` : '')

/** Of a picture of the server's interface, which the page fetches by itself. */
export const pictureAddress = (api: string, path: string, query: string, signature: string): string =>
  `${api}/${path}?${query}${signature}`
