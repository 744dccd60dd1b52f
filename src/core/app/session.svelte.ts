import { connectivity } from './connectivity.svelte.ts'
import type { SessionStatus } from './routes.ts'
import { dropProbes, isForeignResponse, probeFetch } from './server.ts'
import { probeWithRetries } from './start-probe.ts'
import { tellTabs } from './tabs.ts'
import { viewer } from './viewer.svelte.ts'

export type { SessionStatus } from './routes.ts'

/** The signed-in account, as `/me` and every sign-in answer carry it. */
export interface Account {
  id: string
  email: string
  email_verified: boolean
  display_name: string
  /** The server's id of this sign-in. */
  session_id: string
  /** Absent without a picture. */
  avatar_updated_at?: string
  may_download_file: boolean
  passkeys_stale: boolean
  role: 'admin' | 'member'
  may_invite: boolean
  /** What a member was given access to. */
  share?: unknown
}

const announceOutdated = () =>
  import('../updates/prompt.ts').then(
    ({ outdated }) => outdated(),
    (error) => console.error('refusal', error),
  )

class Session {
  #status = $state<SessionStatus>('loading')
  #account = $state.raw<Account>()
  #reading: Promise<void> | undefined
  /** An answer that was asked for before the last change knows less than this page. */
  #changes = 0
  /** There are downloads in view, which a server that only refuses must not cover. */
  #showsDownloads = false

  get status(): SessionStatus {
    return this.#status
  }
  get account(): Account | undefined {
    return this.#account
  }
  get admin(): boolean {
    return this.#account?.role === 'admin'
  }
  get mayInvite(): boolean {
    return this.admin || this.#account?.may_invite === true
  }

  /** Reads the account; the status moves only when the answer is known. */
  load(): Promise<void> {
    this.#reading ??= this.#read().finally(() => {
      this.#reading = undefined
    })
    return this.#reading
  }

  async #read(): Promise<void> {
    const changes = this.#changes
    const epoch = connectivity.recovered
    const move = (status: SessionStatus, account?: Account) => {
      if (changes === this.#changes) this.#move(status, account)
    }
    const refused = (status: SessionStatus) =>
      move(this.#status === 'offline' && this.#showsDownloads ? 'offline' : status)
    let answer: Response
    try {
      answer = await probeWithRetries('/me')
      if (isForeignResponse(answer)) throw new TypeError('foreign answer')
    } catch {
      // A lost server is watched already, and read again once it is back.
      if (connectivity.unreachable) return move('offline')
      await connectivity.confirmLoss(epoch)
      // What is on this device stays in view while the server is asked again.
      return move(connectivity.online && this.#status !== 'offline' ? 'unavailable' : 'offline')
    }
    if (answer.status === 401) return move('anonymous')
    if (answer.status === 429) return refused('rate_limited')
    const body = await answer.json().catch(() => undefined)
    if (answer.ok && typeof body?.session_id === 'string') return move('signedIn', body)
    if (answer.status === 426 && body?.code === 'client_outdated') await announceOutdated()
    refused('unavailable')
  }

  /** With downloads to show, the page is what it is without a network until somebody is known to be signed in or out. */
  presumeOffline(): void {
    this.#showsDownloads = true
    if (this.#status === 'loading') this.#status = 'offline'
  }

  /** Asks whose sign-in it is by now, which another tab may have changed. Whether the server has said so. */
  async refresh(): Promise<boolean> {
    const changes = this.#changes
    const answer = await probeFetch('/me').catch(() => undefined)
    if (!answer || isForeignResponse(answer)) return false
    const account = answer.ok ? await answer.json().catch(() => undefined) : undefined
    if (changes !== this.#changes || !['signedIn', 'anonymous'].includes(this.#status)) return false
    if (answer.status === 401) {
      if (this.#status === 'signedIn') this.anonymous()
      return true
    }
    if (typeof account?.session_id !== 'string') return false
    if (account.session_id !== viewer.signIn) this.#adopt(account)
    else if (JSON.stringify(account) !== JSON.stringify(this.#account)) this.#account = account
    return true
  }

  #move(status: SessionStatus, account?: Account): void {
    this.#account = account
    this.#status = status
    if (account) viewer.signedIn(account)
    else if (status === 'anonymous') viewer.signedOut()
  }

  #adopt(account: Account): void {
    this.#forget()
    this.#move('signedIn', account)
  }

  /** Adopts the account of a sign-in answer. */
  signedIn(account: Account): void {
    const isNew = account.session_id !== viewer.signIn
    this.#adopt(account)
    if (isNew) tellTabs()
  }

  /** The user signed out; callers have already left for the page that stays open. */
  anonymous(): void {
    this.#forget()
    this.#move('anonymous')
  }

  /** The server ended the sign-in. */
  expired(): void {
    this.anonymous()
  }

  #forget(): void {
    this.#changes++
    this.#reading = undefined
    // The boot loader asked these for whoever was signed in when the page opened.
    dropProbes('/me', '/profiles')
  }
}

export const session = new Session()
