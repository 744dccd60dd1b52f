/** Catches typing mistakes; whether the address exists only a mail can tell. */
export const emailPattern = /^[^\s@]+@[^\s@]+\.[^\s@]+$/
