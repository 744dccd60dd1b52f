import { Listeners } from '../plain/listeners.ts'
import { connectivity } from './connectivity.svelte.ts'
import type { SessionStatus } from './routes.ts'
import { dropProbes, isForeignResponse, probeFetch } from './server.ts'
import { probeWithRetries } from './start-probe.ts'
import { closeVideo } from './video.svelte.ts'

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
  #signIn = $state<string>()
  #reading: Promise<void> | undefined
  #generation = 0
  #ends = new Listeners()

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
  /**
   * The sign-in that services belong to: it changes when somebody else signs in without signing
   * out first, and stays through an outage.
   */
  get signIn(): string | undefined {
    return this.#signIn
  }
  /** Noted when a request is sent: an answer of an older generation says nothing about this sign-in. */
  get generation(): number {
    return this.#generation
  }

  /** Called whenever a sign-in ends or gives way to another one; answers the removal. */
  onEnd(fn: () => void): () => void {
    return this.#ends.add(fn)
  }

  /** Reads the account; the status moves only when the answer is known. */
  load(): Promise<void> {
    this.#reading ??= this.#read().finally(() => {
      this.#reading = undefined
    })
    return this.#reading
  }

  async #read(): Promise<void> {
    const generation = this.#generation
    const epoch = connectivity.recovered
    const move = (status: SessionStatus, account?: Account) => {
      if (generation === this.#generation) this.#move(status, account)
    }
    let answer: Response
    try {
      answer = await probeWithRetries('/me')
      if (isForeignResponse(answer)) throw new TypeError('foreign answer')
    } catch {
      // A lost server is watched already, and read again once it is back.
      if (connectivity.unreachable) return move('offline')
      await connectivity.confirmLoss(epoch)
      return move(connectivity.online ? 'unavailable' : 'offline')
    }
    if (answer.status === 401) return move('anonymous')
    if (answer.status === 429) return move('rate_limited')
    const body = await answer.json().catch(() => undefined)
    if (answer.ok && typeof body?.session_id === 'string') return move('signedIn', body)
    if (answer.status === 426 && body?.code === 'client_outdated') await announceOutdated()
    move('unavailable')
  }

  /**
   * Takes over what another tab has made of the account, which may be somebody else's by now. A failure says nothing:
   * whatever is asked next will meet it.
   */
  async refresh(): Promise<void> {
    const generation = this.#generation
    const answer = await probeFetch('/me').catch(() => undefined)
    if (!answer?.ok || isForeignResponse(answer)) return
    const account = await answer.json().catch(() => undefined)
    if (generation !== this.#generation || !['signedIn', 'anonymous'].includes(this.#status)) return
    if (typeof account?.session_id !== 'string') return
    if (account.session_id !== this.#signIn) this.signedIn(account)
    else if (JSON.stringify(account) !== JSON.stringify(this.#account)) this.#account = account
  }

  #move(status: SessionStatus, account?: Account): void {
    const ended =
      this.#signIn !== undefined && (status === 'anonymous' || (account && account.session_id !== this.#signIn))
    if (status === 'anonymous' || account) this.#signIn = account?.session_id
    this.#account = account
    this.#status = status
    if (!ended) return
    // The server would take a last report for whoever has signed in since.
    closeVideo(account !== undefined)
    this.#ends.call()
  }

  /** Adopts the account of a sign-in answer. */
  signedIn(account: Account): void {
    this.#generation++
    this.#forget()
    this.#move('signedIn', account)
  }

  /** The user signed out; callers have already left for the page that stays open. */
  anonymous(): void {
    this.#generation++
    this.#forget()
    this.#move('anonymous')
  }

  /** The server ended the sign-in that was current at `generation`. */
  expired(generation = this.#generation): void {
    if (generation === this.#generation) this.anonymous()
  }

  #forget(): void {
    this.#reading = undefined
    // The boot loader asked these for whoever was signed in when the page opened.
    dropProbes('/me', '/profiles')
  }
}

export const session = new Session()
