/** What people write and choose, checked before it is sent. Lengths count what people see as characters. */

export const MOST_NOTE = 280
export const MOST_LIST_NAME = 80
const MOST_RECIPIENTS = 20

export const lengthOf = (text: string): number => [...text.trim()].length

/** The name as it is kept; nothing for one that will not do. */
export function checkListName(text: string): string | undefined {
  const length = lengthOf(text)
  return length >= 1 && length <= MOST_LIST_NAME ? text.trim() : undefined
}

/** The note as it is sent; nothing when there is none, and `null` for one that is too long. */
export const checkNote = (text: string): string | undefined | null =>
  lengthOf(text) > MOST_NOTE ? null : text.trim() || undefined

/** Chooses a person or lets go of one; who comes after the twentieth is not taken. */
export function toggleRecipient(chosen: readonly string[], id: string): string[] {
  if (chosen.includes(id)) return chosen.filter((each) => each !== id)
  return chosen.length < MOST_RECIPIENTS ? [...chosen, id] : [...chosen]
}
