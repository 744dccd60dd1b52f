/** A time as the server wrote it; nothing where it is none, so that a screen leaves it out instead of falling over it. */
export function readTime(text: string | undefined): number | undefined {
  const time = Date.parse(text ?? '')
  return Number.isNaN(time) ? undefined : time
}
