import type { Message } from '#core/api/errors.ts'
import { errorMessage } from '#core/api/present.ts'
import { appendNewById, mergeFreshPage } from '#core/lists/merge-pages.ts'
import { createPoller } from '#core/plain/poller.ts'
import { Attempt } from '#core/ui/attempt.svelte.ts'
import type { AdminApi } from '../api.ts'
import type { NoteAuth } from '../halt.ts'
import type { Backup } from './records.ts'

type BackupsApi = Pick<AdminApi, 'backups' | 'createBackup' | 'importBackup' | 'restoreBackup'>

/** The server's backups, followed closely while one is being written. */
export class BackupList {
  backups = $state.raw<Backup[]>([])
  backupsNext = $state<string>()
  backupsStatus = $state<'loading' | 'ready' | 'error'>('loading')
  /** Why the list could not be read. */
  listError = $state.raw<Message>()
  /** Why the last creation, import or restore failed. */
  backupError = $state.raw<Message>()
  /** The backup that the server restarts into. */
  restarting = $state<string>()
  backupRunning = $derived(this.backups.some(({ state }) => state === 'running'))

  readonly creating = new Attempt()
  readonly importing = new Attempt()
  readonly restoring = new Attempt()
  readonly paging = new Attempt()

  #api: BackupsApi
  #noteAuth: NoteAuth
  #started = false
  /** The cursor then leads on from the oldest page, and the first page's is of no use. */
  #olderBackups = false
  #poll = createPoller({ run: () => this.refreshBackups(), intervalMs: 30_000 })
  #progress = createPoller({ run: () => this.refreshBackups(), intervalMs: 2000 })

  constructor(api: BackupsApi, noteAuth: NoteAuth) {
    this.#api = api
    this.#noteAuth = noteAuth
  }

  start(): void {
    this.#started = true
    this.#poll.start()
  }

  stop(): void {
    this.#started = false
    this.#poll.stop()
    this.#progress.stop()
  }

  /** Rejects when it fails, so that a poller backs off. */
  async refreshBackups(): Promise<void> {
    try {
      const page = await this.#api.backups()
      this.backups = mergeFreshPage(this.backups, page.items)
      if (!this.#olderBackups) this.backupsNext = page.next_cursor
      this.backupsStatus = 'ready'
      this.#followBackup()
    } catch (error) {
      if (!this.#noteAuth(error) && this.backups.length === 0) {
        this.backupsStatus = 'error'
        this.listError = errorMessage(error)
      }
      throw error
    }
  }

  retry(): void {
    this.#poll.refresh()
  }

  /** A failure changes nothing: the button stays for another try. */
  async moreBackups(): Promise<void> {
    if (!this.backupsNext) return
    await this.paging.run(async () => {
      const page = await this.#api.backups(this.backupsNext)
      this.backups = appendNewById(this.backups, page.items)
      this.backupsNext = page.next_cursor
      this.#olderBackups = true
    })
  }

  createBackup(): Promise<boolean> {
    return this.#act(this.creating, async () => {
      this.#putFirst(await this.#api.createBackup())
      this.#followBackup()
    })
  }

  importBackup(file: Blob): Promise<boolean> {
    return this.#act(this.importing, async () => this.#putFirst(await this.#api.importBackup(file)))
  }

  restoreBackup(id: string): Promise<boolean> {
    return this.#act(this.restoring, async () => {
      await this.#api.restoreBackup(id)
      this.restarting = id
    })
  }

  #act(attempt: Attempt, action: () => Promise<void>): Promise<boolean> {
    this.backupError = undefined
    return attempt.run(action, (error) => {
      if (this.#noteAuth(error)) return
      this.backupError = errorMessage(error)
      // Another administrator may have begun the backup that is in the way.
      this.refreshBackups().catch(() => {})
      return this.backupError
    })
  }

  #putFirst(backup: Backup): void {
    this.backups = appendNewById([backup], this.backups)
  }

  /** An answer may come after the console was left; it starts nothing then. */
  #followBackup(): void {
    if (this.#started && this.backupRunning) this.#progress.start()
    else this.#progress.stop()
  }
}
