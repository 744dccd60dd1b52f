/*
 * Draws the downloads as a list with a delete button for each. The function that `downloadList`
 * returns compares the keys of the rows with those last built: other keys or another order build
 * all entries anew, otherwise the existing ones only take on new text, stage and meter width. That
 * keeps buttons and focus in place while progress comes in.
 */
import { busyButton, dim, fill, h } from '../../dom.ts'
import { inTurns } from '../../scope.ts'
import type { NativeContext } from '../context.ts'
import type { NativeDownloads } from './controller.ts'
import { type DownloadRow, stageText } from './rows.ts'

const ID = 'main:dl:'

function createEntry(ctx: NativeContext, { download: { key, title = '' } }: DownloadRow, downloads: NativeDownloads) {
  const stage = dim('')
  const filled = h('span')
  const remove = busyButton(
    ctx.text('litenative.delete'),
    () => downloads.remove(key).catch((error) => console.error('offline download', error)),
    { 'aria-label': ctx.text('litenative.delete.of', { name: title }) },
  )
  ctx.own(ctx.host.register(remove, ID + key))
  const facts = h('div', {}, h('p', { class: 'name' }, title), stage, h('div', { class: 'meter' }, filled))
  const element = h('li', { class: 'download', 'data-key': key }, facts, remove)
  return {
    element,
    show(row: DownloadRow): void {
      const said = stageText(ctx.text, row)
      // Progress often leaves the rounded text as it was, so the page is touched only for a real
      // change.
      if (stage.textContent !== said) fill(stage, said)
      if (element.dataset.stage !== row.stage) element.dataset.stage = row.stage
      filled.style.width = `${row.stage === 'ready' ? 100 : (row.share ?? 0) * 100}%`
    },
  }
}

/** Answers how to bring the list up to date. Progress comes often, so it is built anew only for other downloads. */
export function downloadList(ctx: NativeContext, list: HTMLElement, downloads: NativeDownloads): () => void {
  const { focus } = ctx.host
  const nextBuild = inTurns(ctx)
  let entries: ReturnType<typeof createEntry>[] = []
  let built: string | undefined

  function build(rows: DownloadRow[]): void {
    const focused = focus.current?.id
    const turn = nextBuild()
    entries = rows.map((row) => createEntry(turn, row, downloads))
    const empty = rows.length === 0 && h('li', { class: 'dim' }, ctx.text('litenative.empty'))
    fill(list, ...entries.map(({ element }) => element), empty)
    // Building replaces the focused button too. The focus returns to the button of the same
    // download or, if that is gone, to the group `main`; a focus outside this list is left alone.
    if (focused?.startsWith(ID) && !focus.focusItem(focused)) focus.focusGroup('main')
  }

  return () => {
    const { rows } = downloads
    // `built` starts undefined, which differs from the empty string of no rows, so the first call
    // draws the empty notice.
    const keys = rows.map(({ download }) => download.key).join('\n')
    if (keys !== built) build(rows)
    built = keys
    for (const [at, row] of rows.entries()) entries[at]?.show(row)
  }
}
