/** The query marker that makes the background worker ask the network first. */
export const FRESH_MARK = 'orvan-fresh'
