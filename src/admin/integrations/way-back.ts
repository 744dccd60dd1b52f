import { router } from '#core/app/router.svelte.ts'
import { focus } from '#core/tv/focus.ts'
import type { IntegrationListRow } from './rows.ts'
import { type IntegrationPage, LIST_PATH } from './tables.ts'

let left: IntegrationPage | undefined

/** The remote would start at the first tab of the console. Answers what to call when the editor goes. */
export function enterEditor(page: IntegrationPage | undefined): () => void {
  focus.focusItem('io-back')
  // A teardown still reads the old address.
  return () =>
    queueMicrotask(() => {
      left = router.path === LIST_PATH ? page : undefined
      // Until the rows are there, where a second press does no harm.
      if (left) focus.focusItem('tab:integrations')
    })
}

/** Puts the remote back on the row whose editor was just left. */
export function returnToRow(rows: IntegrationListRow[]): void {
  const row = left && rows.find(({ page }) => page === left)
  left = undefined
  if (row) focus.focusItem(`integration-edit:${row.id}`)
}
