/** The sheet that is open over the sharing screen; `id` is an account's, and empty for the downloads of all. */
export type OpenSheet =
  { kind: 'invite' | 'templates'; id?: undefined } | { kind: 'person' | 'email' | 'close' | 'files'; id: string }
