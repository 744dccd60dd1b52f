/** For commands whose result nobody waits for. */
export const logRejection = (promise: Promise<unknown>): void => void promise.catch(console.error)
