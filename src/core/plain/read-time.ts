/** A time as the server wrote it; nothing where it is none, so that a screen leaves it out instead of falling over it. */
export function readTime(text: string | undefined): number | undefined {
  const time = Date.parse(text ?? '')
  return Number.isNaN(time) ? undefined : time
}

/** A day without a time, at its noon here: read as it is, it would be in UTC, where America still has the day before. */
export const readDay = (day: string | undefined): number | undefined => readTime(day && `${day}T12:00`)
