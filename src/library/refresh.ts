/** How often what friends are doing is read again. */
export const homeRefreshMs = 30_000
