/** What one page of signing in tells the next, so that nobody types an address twice. It ends with the page. */
export const handover = {
  email: '',
  /** An invitation has made the account, but could not sign it in. */
  joined: false,
}
