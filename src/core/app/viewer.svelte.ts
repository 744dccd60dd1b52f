import { Listeners } from '../plain/listeners.ts'
import { accountOf, lastProfile, noteProfiles, rememberProfile, wasGrownUp } from './last-viewer.ts'

/** What the server has said: nothing yet, that nobody is signed in, or who is, without a chosen profile or with one. */
type Known = 'unknown' | 'signedOut' | 'account' | 'profile'

interface SignIn {
  /** The server's id of it. */
  id: string
  account: string
}

interface Choice {
  id: string
  kids: boolean
  selected: boolean
}

/** Somebody else watches by now, and must not get what the one before them has asked for. */
export class GoneError extends Error {
  override name = 'GoneError'
}

/**
 * Whose page this is. Everything kept for a person, told in somebody's name or held back from children asks here.
 * `session` and `profileState` tell it what the server has confirmed. An outage tells it nothing, and changes nobody.
 */
export class Viewer {
  /** Undefined before the server has said anything, null once it has said that there is none. */
  #signIn = $state.raw<SignIn | null>()
  #profile = $state.raw<Choice | null>()
  #doubted = $state(false)
  #turn = $state(0)
  #changes = new Listeners()
  #words = new Listeners()

  get known(): Known {
    if (this.#profile) return 'profile'
    if (this.#signIn === null) return 'signedOut'
    return this.#signIn && this.#profile === null ? 'account' : 'unknown'
  }

  /** The sign-in that services belong to; it stays through an outage. */
  get signIn(): string | undefined {
    return this.#signIn?.id
  }
  /** Without a sign-in it is the one of `profile`. */
  get account(): string | undefined {
    return this.#signIn?.account ?? accountOf(this.profile)
  }

  /**
   * The chosen profile; empty when there is none. Until that is known it is the last one on this device, whose downloads
   * stay within reach without a network or a sign-in, unless another account has signed in.
   */
  get profile(): string {
    if (this.#profile !== undefined) return this.#profile?.id ?? ''
    const last = lastProfile()
    return !this.#signIn || accountOf(last) === this.#signIn.account ? last : ''
  }

  /** May have what a child may not. Somebody who is not known may be one. */
  get isGrownUp(): boolean {
    return this.known === 'account' || this.#profile?.kids === false
  }

  /** Like `isGrownUp`, for what needs no server: on a journey nobody but this device says who was chosen last. */
  get isGrownUpHere(): boolean {
    const isUnheard = this.#signIn === undefined && this.#profile === undefined
    return isUnheard ? wasGrownUp() : this.isGrownUp
  }

  /** Counts the viewers of this page. */
  get turn(): number {
    return this.#turn
  }

  /** Another tab has chosen somebody else since, for whom the server would take what is told here. */
  get isLeftBehind(): boolean {
    return !!this.#profile && (lastProfile() || this.#profile.id) !== this.#profile.id
  }

  /** All tabs share one sign-in and one choice, and this page may have missed a change of them. */
  get isDoubted(): boolean {
    return this.#doubted || this.isLeftBehind
  }

  /** Whatever is told to the server now is told in the name of this viewer. */
  get isSure(): boolean {
    return (this.known === 'profile' || this.known === 'account') && !this.isDoubted
  }

  /** Settles as soon as that is so. */
  async whenSure(): Promise<void> {
    // Whoever else hears of the same event may raise a doubt.
    await Promise.resolve()
    while (!this.isSure) {
      await new Promise<void>((resolve) => {
        const stop = this.#words.add(() => {
          stop()
          resolve()
        })
      })
    }
  }

  /** Called when somebody else watches from here on; answers how to stop. */
  onChange(fn: () => void): () => void {
    return this.#changes.add(fn)
  }

  /** Call it when asking the server for somebody; the answer says whether it is still them. */
  asking(): () => boolean {
    const turn = this.#turn
    return () => turn === this.#turn
  }

  /** Hands on what a press has to wait for, such as a file or a device; fails when somebody else watches by then. */
  async unlessGone<T>(awaited: Promise<T>): Promise<T> {
    const isStillThem = this.asking()
    const value = await awaited
    if (!isStillThem()) throw new GoneError()
    return value
  }

  // --- What the server has said

  signedIn({ id: account, session_id: id }: { id: string; session_id: string }): void {
    if (this.#signIn?.id === id) return
    this.#become(() => {
      this.#signIn = { id, account }
      this.#profile = undefined
    }, !!this.#signIn)
  }

  signedOut(): void {
    this.#become(() => {
      this.#signIn = null
      this.#profile = undefined
    }, !!this.#signIn)
  }

  /** The profiles of the sign-in, of which at most one is chosen. */
  has(profiles: readonly Choice[]): void {
    this.#become(() => {
      this.#profile = profiles.find(({ selected }) => selected) ?? null
      if (this.#profile) rememberProfile(this.#profile)
    })
    if (this.#signIn) noteProfiles(this.#signIn.account, profiles)
  }

  /** From here on the server has to confirm who it is. */
  doubt(): void {
    this.#doubted = true
  }

  /** To learn who it is changes nobody: only who was served before, and is not any more, has gone. */
  #become(change: () => void, hasGone = false): void {
    const before = this.profile
    const wasServed = before !== '' || this.#profile === null
    change()
    this.#doubted = false
    if (hasGone || (wasServed && before !== this.profile)) {
      this.#turn++
      this.#changes.call()
    }
    this.#words.call()
  }
}

export const viewer = new Viewer()

/** Per-viewer cache: what a store that outlives the viewer knows of them. The next one finds nothing. */
export class Kept<T> {
  #kept = $state.raw<{ value: T; isCurrent: () => boolean }>()

  get value(): T | undefined {
    return this.#kept?.isCurrent() ? this.#kept.value : undefined
  }
  set value(value: T) {
    this.#kept = { value, isCurrent: viewer.asking() }
  }

  /** Keeps an answer, unless it is for somebody who has gone since. */
  async take(asked: Promise<T>): Promise<void> {
    const isCurrent = viewer.asking()
    const value = await asked
    if (isCurrent()) this.value = value
  }
}
