import { keepAsking } from '../plain/keep-asking.ts'
import { onSeen } from '../plain/on-seen.ts'
import { connectivity } from './connectivity.svelte.ts'
import { fetchMeta } from './meta.svelte.ts'
import { router } from './router.svelte.ts'
import { matchRoute } from './routes.ts'
import { bumpScope } from './scope.ts'
import { isForeignResponse, probeFetch } from './server.ts'
import { session } from './session.svelte.ts'
import { probeWithRetries } from './start-probe.ts'
import { onTold } from './tabs.ts'
import { closeVideo } from './video.svelte.ts'
import { viewer } from './viewer.svelte.ts'

export type RatingCap = '0+' | '6+' | '12+' | '16+' | '18+'

/** What friends may see of a profile. */
export interface ProfilePrivacy {
  hide_presence: boolean
  hide_history: boolean
  hide_lists: boolean
  hide_activity: boolean
}

/** One viewer of the account. */
export interface Profile {
  id: string
  name: string
  color: string
  kids: boolean
  rating_cap?: RatingCap
  has_pin: boolean
  /** Chosen for this sign-in; at most one is. */
  selected: boolean
  avatar_updated_at?: string
  audio_langs?: string[]
  sub_langs?: string[]
  privacy?: Partial<ProfilePrivacy>
  /** The subtitle look, read and written by the player. */
  sub_style?: unknown
}

export interface ProfileList {
  items: Profile[]
  /** The most profiles the account may have. */
  max: number
}

/** The first character of a name, upper-cased; "?" for an empty one. */
export const initialOf = (name: string): string => ([...name.trim()][0] ?? '?').toUpperCase()

/** The summary of the chosen profile that the whole page reads. */
class ActiveProfile {
  /** `idle` before the profile gate ran, `ready` once the shell may show screens. */
  status = $state<'idle' | 'loading' | 'ready'>('idle')
  picture = $derived(profileState.current)
  name = $derived(this.picture?.name ?? '')
  color = $derived(this.picture?.color ?? '')
  initial = $derived(this.picture ? initialOf(this.picture.name) : '')
  kids = $derived(this.picture?.kids === true)
}

class ProfileState {
  #list = $state.raw<ProfileList>({ items: [], max: 0 })
  /** Whose profiles these are. */
  #signIn: string | undefined
  /** An answer that was asked for before the last change knows less than this page. */
  #changes = 0

  constructor() {
    viewer.onChange(() => {
      if (this.#signIn !== viewer.signIn) this.clear()
    })
  }

  get items(): Profile[] {
    return this.#list.items
  }
  get max(): number {
    return this.#list.max
  }
  get current(): Profile | undefined {
    return this.items.find((profile) => profile.selected)
  }
  get kids(): boolean {
    return this.current?.kids === true
  }
  /** A child on an administrator's account administers nothing. */
  get administers(): boolean {
    return session.admin && viewer.isGrownUp
  }
  /** There are profiles and none is chosen. */
  get needsPick(): boolean {
    return this.items.length > 0 && !this.current
  }
  get status() {
    return activeProfile.status
  }

  /** Reads the profiles; any failure leaves the store as it was. */
  async load(): Promise<void> {
    activeProfile.status = 'loading'
    try {
      await this.take(async () => listOf(await readProfiles()))
    } catch (error) {
      console.error('profiles', error)
    }
  }

  /**
   * Takes what `read` answers. Where somebody else may have signed in meanwhile, the server is asked whose profiles these
   * are, after they have come: asked at the same time, the two answers could be of two accounts. Whether they were taken.
   */
  async take(read: () => Promise<ProfileList | undefined>, isDoubted = () => viewer.isDoubted): Promise<boolean> {
    const own = ++this.#changes
    const { signIn } = viewer
    const list = await read()
    const isKnown = !isDoubted() || (await session.refresh())
    if (!list || !isKnown || own !== this.#changes || signIn !== viewer.signIn) return false
    this.set(list)
    return true
  }

  /** Has the server say whose page this is now. Whether it has. */
  confirm(): Promise<boolean> {
    return this.take(
      () =>
        probeFetch('/profiles')
          .then(listOf)
          .catch(() => undefined),
      () => true,
    )
  }

  /** Learns of what other tabs have changed, also while this one slept. Answers the stop. */
  follow(): () => void {
    let stopAsking = () => {}
    const look = () => {
      viewer.doubt()
      stopAsking()
      stopAsking = keepAsking(() => this.confirm())
    }
    const stops = [onTold(look), onSeen(look), connectivity.onRecovery(look), () => stopAsking()]
    if (viewer.known === 'unknown') look()
    return () => {
      for (const stop of stops) stop()
    }
  }

  set(list: ProfileList): void {
    this.#changes++
    this.#list = list
    this.#signIn = viewer.signIn
    viewer.has(list.items)
  }

  /** The server has accepted the choice: that is known, whatever becomes of the next answer. */
  choose(id: string): void {
    this.set({ items: this.items.map((profile) => ({ ...profile, selected: profile.id === id })), max: this.max })
  }

  clear(): void {
    this.#changes++
    this.#list = { items: [], max: 0 }
    activeProfile.status = 'idle'
  }
}

async function listOf(answer: Response): Promise<ProfileList | undefined> {
  const body = answer.ok && !isForeignResponse(answer) ? await answer.json() : undefined
  return Array.isArray(body?.items) ? { items: body.items, max: body.max ?? 0 } : undefined
}

/** The first answer may be the boot loader's, from a bad moment of the server: not worth losing the picker for. */
async function readProfiles(): Promise<Response> {
  try {
    const answer = await probeFetch('/profiles')
    if (answer.ok && !isForeignResponse(answer)) return answer
  } catch (error) {
    if (connectivity.offline) throw error
    const meta = await fetchMeta()
    if (!meta || meta === 'unreachable') throw error
  }
  // The choice may have changed since the page began to ask.
  bumpScope()
  return probeWithRetries('/profiles')
}

export const profileState = new ProfileState()
export const activeProfile = new ActiveProfile()

/** Where the page is, or where the sign-in that it shows leads. */
function destination(): string {
  const { path, query, route } = router
  return (route.access === 'signedOut' && query.get('next')?.replace(/\?.*/, '')) || path
}

viewer.onChange(() => {
  const isWatched = viewer.known !== 'signedOut'
  // The server would take a last report for whoever watches now.
  closeVideo(isWatched)
  // The player's screen would start the film again, for them.
  if (isWatched && matchRoute(destination()).route.id === 'player') router.go('/home', true)
})
