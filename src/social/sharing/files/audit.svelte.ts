/*
 * Keeps the state behind the download audit: the filters, the downloads found, the starts of one
 * of them, and the switches for who may download. A search stores its query beside its results,
 * and paging continues from that pair and not from the filter fields. State is assigned after the
 * answer has arrived, so a failed request leaves what was shown.
 */
import type { CursorPage } from '#core/api/records.ts'
import { withNextPage } from '#core/lists/merge-pages.ts'
import { startOfDay } from '#core/plain/start-of-day.ts'
import { Attempt } from '#core/ui/attempt.svelte.ts'
import { fileAuditApi } from '#offline/files/api.ts'
import type { AuditQuery, FileDownload, FileDownloadEvent } from '#offline/files/records.ts'
import { mayDownloadFile } from '../../shares.ts'
import { sharingApi } from '../api.ts'
import type { SharingTemplate } from '../records.ts'

const FAILED = { key: 'fileDownloads.failed' }

/** Who may download files, and who did. One request runs at a time. */
export class Audit {
  enabled = $state<boolean>()
  /**
   * Raw state reacts to reassignment alone, so the methods replace these values and do not change
   * them in place.
   */
  templates = $state.raw<SharingTemplate[]>([])
  /** As they are typed. */
  filters = $state({ member: '', title: '', kind: '', since: '', until: '' })
  /** Absent until a search has succeeded; further pages keep its query. */
  results = $state.raw<CursorPage<FileDownload> & { query: AuditQuery }>()
  /** Of the download that is unfolded. */
  starts = $state.raw<CursorPage<FileDownloadEvent> & { id: string }>()
  readonly attempt = new Attempt(() => FAILED)

  /** For one member there is only the audit. */
  open(accountId: string): void {
    this.filters.member = accountId
    void this.search()
    if (accountId) return
    // The two loads below run beside the search and are not awaited; their failure is put where
    // the attempt would show its own.
    const fail = () => (this.attempt.failure = FAILED)
    sharingApi()
      .templates()
      .then(({ items }) => (this.templates = items), fail)
    fileAuditApi()
      .settings()
      .then(({ enabled }) => (this.enabled = enabled), fail)
  }

  search(): Promise<boolean> {
    const { member, title, kind, since, until } = this.filters
    // Blank fields become undefined, and a title of spaces counts as blank.
    const query = {
      account_id: member || undefined,
      title: title.trim() || undefined,
      kind: kind || undefined,
      since: startOfDay(since),
      until: startOfDay(until, 1),
    }
    return this.attempt.run(async () => {
      this.results = { ...(await fileAuditApi().search(query)), query }
      // The unfolded download may be missing from the new results.
      this.starts = undefined
    })
  }

  async more(): Promise<void> {
    const { results } = this
    if (!results) return
    await this.attempt.run(async () => {
      const { query, next_cursor } = results
      this.results = { ...withNextPage(results, await fileAuditApi().search(query, next_cursor)), query }
      this.starts = undefined
    })
  }

  async toggleStarts(id: string): Promise<void> {
    // Pressing the unfolded download again folds it without a request.
    if (this.starts?.id === id) this.starts = undefined
    else await this.attempt.run(async () => (this.starts = { ...(await fileAuditApi().events(id)), id }))
  }

  async moreStarts(): Promise<void> {
    const { starts } = this
    if (!starts) return
    await this.attempt.run(async () => {
      const { id, next_cursor } = starts
      this.starts = { ...withNextPage(starts, await fileAuditApi().events(id, next_cursor)), id }
    })
  }

  setEnabled(on: boolean): Promise<boolean> {
    return this.attempt.run(async () => (this.enabled = (await fileAuditApi().setEnabled(on)).enabled))
  }

  toggleTemplate(shown: SharingTemplate): Promise<boolean> {
    return this.attempt.run(async () => {
      // The update sends name and share whole, so they are read again first; otherwise an older
      // copy would undo what was changed meanwhile. If the template is no longer listed, the shown
      // copy is used.
      const { items } = await sharingApi().templates()
      const { id, name, share } = items.find((template) => template.id === shown.id) ?? shown
      // The new value is the opposite of what was shown, not of what is stored: if it was shown as
      // allowed and somebody has already turned it off, it stays off.
      const body = { name, share: { ...share, may_download_file: !mayDownloadFile(shown.share) } }
      const stored = await sharingApi().updateTemplate(id, body)
      this.templates = this.templates.map((template) => (template.id === stored.id ? stored : template))
    })
  }
}
