/*
 * Drives LayoutEditor against a fake API that sends each saved order back under the kind 'stored',
 * so a test can tell a server answer from a local edit. The tests make several changes without
 * waiting, then await `saving` and compare the order on screen with the requests that went out.
 */
import { expect, test, vi } from 'vitest'
import { moveRow } from '#core/plain/move-row.ts'
import { answerApi, refusal } from '#core/testing/api.ts'
import type { HomeLayout, HomeLayoutRow } from '../records.ts'
import { toggleHidden } from './layout.ts'
import { LayoutEditor } from './layout-editor.svelte.ts'

const row = (id: string): HomeLayoutRow => ({ id, kind: id, hidden: false })
const start: HomeLayout = { rows: ['a', 'b', 'c'].map(row), customized: false }
const order = ({ shown }: LayoutEditor) => shown.rows.map(({ id }) => id).join('')

/** Answers each save as the server stores it, unless told to refuse; `mark` tells answers from edits. */
function server(refuse: (save: number) => boolean = () => false) {
  let saves = 0
  return answerApi({
    'PUT /me/home/layout': ({ body }: { body: unknown }) => {
      // Counts PUTs from 1, so `save === 2` refuses the second; a DELETE is not counted.
      if (refuse(++saves)) return refusal(500, 'internal')
      const { rows } = body as { rows: { id: string; hidden: boolean }[] }
      return { rows: rows.map((each) => ({ ...each, kind: 'stored' })), customized: true }
    },
    'DELETE /me/home/layout': start,
  })
}

test('quick changes are saved one after another, and only the last answer is drawn', async () => {
  const editor = new LayoutEditor(start)
  const drawn: (string | undefined)[] = []
  // Used as a probe: it runs when a PUT arrives, notes what is on screen at that moment, and
  // refuses nothing.
  const sent = server(() => {
    drawn.push(editor.shown.rows[0]?.kind)
    return false
  })
  editor.edit(moveRow(editor.shown.rows, 0, 1))
  // The first move is already in `shown`: abc became bac, and moving index 1 down gives bca.
  editor.edit(moveRow(editor.shown.rows, 1, 1))
  expect([order(editor), editor.shown.customized]).toEqual(['bca', true])
  await editor.saving
  expect([sent.length, editor.saving]).toEqual([2, undefined])
  // While the second save was sent, the first one's answer was not drawn.
  expect([...drawn, editor.shown.rows[0]?.kind]).toEqual(['b', 'b', 'stored'])
  expect(order(editor)).toBe('bca')
})

test('a refused change brings back the last layout the server had, and drops what waited', async () => {
  vi.spyOn(console, 'error').mockReturnValue()
  const sent = server((save) => save === 2)
  const editor = new LayoutEditor(start)
  editor.edit(moveRow(editor.shown.rows, 0, 1))
  editor.edit(moveRow(editor.shown.rows, 1, 1))
  editor.edit(toggleHidden(editor.shown.rows, 0))
  await editor.saving
  // The editor may read the layout back to find out whether a save arrived, so only writes are
  // counted. The third edit was still waiting and is never sent.
  expect(sent.filter(({ call }) => !call.startsWith('GET'))).toHaveLength(2)
  expect([order(editor), editor.failure?.key]).toEqual(['bac', 'home.customize.error'])

  editor.edit(moveRow(editor.shown.rows, 2, -1))
  expect(editor.failure).toBeUndefined()
  await editor.saving
  expect(order(editor)).toBe('bca')
})

test('a reset shows when it arrives; a change made meanwhile is saved after it', async () => {
  const sent = server()
  // Starts as bac, while the DELETE answers abc, so the two can be told apart.
  const editor = new LayoutEditor({ ...start, rows: moveRow(start.rows, 0, 1) })
  editor.reset()
  expect(order(editor)).toBe('bac')
  editor.edit(moveRow(editor.shown.rows, 2, -1))
  await editor.saving
  expect(sent.map(({ call }) => call.split(' ')[0])).toEqual(['DELETE', 'PUT'])
  expect(order(editor)).toBe('bca')
})
