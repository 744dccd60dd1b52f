import { logRejection } from '#core/plain/log-rejection.ts'
import type { StorageLocation } from '#core/platform/storage/contract.ts'
import { ignore } from '#core/platform/storage/errors.ts'
import type { ExportResult } from '#offline/export.ts'
import { append, fill, h } from '../../dom.ts'
import { choice, type NativeContext, oneAtATime } from '../context.ts'
import type { Text } from '../texts.ts'
import { exportAll, importFrom, type Shelf } from './folders.ts'
import { downloadList } from './list.ts'
import { ServerAway } from './server.ts'

const GB = 1e9

async function storageText(text: Text, location: StorageLocation): Promise<string> {
  const { free } = await location.free()
  const name = location.label || (location.kind === 'internal' ? text('litenative.storage.internal') : '')
  const point = document.documentElement.lang === 'ru' ? ',' : '.'
  return text('litenative.storage', { name, free: (free / GB).toFixed(1).replace('.', point) })
}

function exportText(text: Text, { items, stopped }: ExportResult): string {
  if (stopped || items.some(({ status }) => status === 'failed')) return text('litenative.export.failed')
  const n = items.filter(({ status }) => ['written', 'replaced', 'already'].includes(status)).length
  return text('litenative.export.done', { n })
}

function folderButtons(ctx: NativeContext, shelf: Shelf, status: HTMLElement): HTMLElement[] {
  const { text } = ctx
  const guarded = oneAtATime()
  const tell = (said: string) => fill(status, said)
  const exportNow = guarded(() =>
    exportAll(shelf, (done, total) => tell(text('litenative.export.progress', { done, total }))).then(
      (result) => result && tell(exportText(text, result)),
      () => tell(text('litenative.export.failed')),
    ),
  )
  const importNow = guarded(() =>
    importFrom(shelf).then(
      (n) => n !== undefined && tell(text('litenative.import.done', { n })),
      () => tell(text('litenative.import.failed')),
    ),
  )
  return [
    choice(ctx, 'main:export', text('litenative.export'), exportNow),
    choice(ctx, 'main:import', text('litenative.import'), importNow),
  ]
}

/** Shows the downloads; they go on when it is left. */
export async function downloadsScreen(ctx: NativeContext, opening: Promise<Shelf>): Promise<void> {
  const { main, host, text } = ctx
  const storage = h('p', { class: 'dim line' })
  const buttons = h('div', { class: 'choices' })
  const status = h('p', { class: 'dim line', role: 'status' })
  const list = h('ul', { class: 'downloads' })
  append(main, storage, buttons, status, list)

  const why = (failure: unknown) => (failure instanceof ServerAway ? host.t('error.network') : text('litenative.error'))
  const shelf = await opening.catch(why)
  if (!ctx.live()) return
  if (typeof shelf === 'string' || !shelf.downloads.signedIn) {
    storage.remove()
    return fill(status, typeof shelf === 'string' ? shelf : text('litenative.signin'))
  }

  const { downloads, adapter } = shelf
  storageText(text, adapter.location).then((said) => fill(storage, said), ignore)
  if (adapter.files) append(buttons, ...folderButtons(ctx, shelf, status))
  downloads.onChange = downloadList(ctx, list, downloads)
  ctx.own(() => {
    downloads.onChange = ignore
  })
  downloads.onChange()
  if (host.enter) host.focus.focusGroup('main')
  logRejection(downloads.poll())
}
