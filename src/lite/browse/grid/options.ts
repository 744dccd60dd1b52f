/*
 * Builds the option buttons and holds the query they stand for. A press merges its one change into
 * that query and hands the caller a whole new object, while each `isOn` reads the same variable
 * and so follows the latest press.
 */
import type { Library } from '#library/records.ts'
import { h } from '../../dom.ts'
import type { BrowseContext } from '../context.ts'
import { type Option, optionButtons } from '../controls.ts'
import type { Query } from './listing.ts'

/** The row of buttons above the grid: the library if there are several, the order, and one filter at a time. */
export function optionRow(ctx: BrowseContext, libraries: Library[], first: Query, onChange: (query: Query) => void) {
  const { t, text } = ctx.host
  // The first library sets the wording and the filter for the whole row, so the list is taken to
  // be of one kind; an empty list counts as films.
  const isSeries = libraries[0]?.kind === 'series'
  let query = first
  function change(some: Partial<Query>): void {
    query = { ...query, ...some }
    onChange(query)
  }

  const library = ({ id, name }: Library, n: number): Option => ({
    id: `main:l${n}`,
    label: name || t(isSeries ? 'nav.series' : 'nav.films'),
    isOn: () => query.libraryId === id,
    onPress: () => change({ libraryId: id }),
  })
  const order = (sort: Query['sort']): Option => ({
    id: `main:s-${sort}`,
    label: text(`litebrowse.library.sort.${sort}`),
    isOn: () => query.sort === sort,
    onPress: () => change({ sort }),
  })
  const filter = (id: string, name: NonNullable<Query['filter']>): Option => ({
    id,
    label: text(`litebrowse.library.filter.${name}`),
    isOn: () => query.filter === name,
    // Pressing the filter that is on gives an explicit undefined, which the spread in `change`
    // writes over the old value.
    onPress: () => change({ filter: query.filter === name ? undefined : name }),
  })

  const buttons = optionButtons(ctx, [
    ...(libraries.length > 1 ? libraries.map(library) : []),
    order('name'),
    order('added'),
    filter('main:f', isSeries ? 'has_new' : 'unwatched'),
    filter('main:requested', 'requested'),
  ])
  return h('div', { class: 'choices', role: 'group', 'aria-label': text('litebrowse.library.options') }, ...buttons)
}
