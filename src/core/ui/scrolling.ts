/** A page that has not moved for this long stands still. */
const REST_MS = 150

let movedAt = Number.NEGATIVE_INFINITY

addEventListener('scroll', ({ timeStamp }) => (movedAt = timeStamp), { passive: true })

export const isScrolling = (): boolean => performance.now() - movedAt < REST_MS
