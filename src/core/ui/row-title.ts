import { getContext, setContext } from 'svelte'

const KEY = Symbol('row title')

/** Call it in what draws a row, with the id of its title. */
export const provideRowTitle = (id: string): void => void setContext(KEY, id)

/** "Remove" stands in every row: a control's own words come first in its name, and then what it is for. */
export function nameInRow(id: string) {
  const title = getContext<string | undefined>(KEY)
  return title && { id, 'aria-labelledby': `${id} ${title}` }
}
