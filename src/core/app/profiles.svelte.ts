import { onSeen } from '../plain/on-seen.ts'
import { connectivity } from './connectivity.svelte.ts'
import { fetchMeta } from './meta.svelte.ts'
import { router } from './router.svelte.ts'
import { bumpScope } from './scope.ts'
import { isForeignResponse, probeFetch } from './server.ts'
import { session } from './session.svelte.ts'
import { probeWithRetries } from './start-probe.ts'
import { closeVideo } from './video.svelte.ts'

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

/** The server keeps one chosen profile for each sign-in, and the tabs of a browser share theirs. */
let channel: BroadcastChannel | undefined

/** The one of this page, for speaking and listening: it does not hear itself. */
const tabs = (): BroadcastChannel => (channel ??= new BroadcastChannel('orvan:profile'))

/** Has the other tabs look which profile is chosen now. */
export const tellTabs = (): void => tabs().postMessage('switched')

class ProfileState {
  #list = $state.raw<ProfileList>({ items: [], max: 0 })
  #reads = 0
  /** Counts the switches made elsewhere: the screens then begin anew. */
  switchedAway = $state(0)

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
    return session.admin && !this.kids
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

  /** Takes what `read` answers. A slower, older answer would bring back the selection from before a switch. */
  async take(read: () => Promise<ProfileList | undefined>, before?: (list: ProfileList) => void): Promise<void> {
    const own = ++this.#reads
    const { generation } = session
    // Somebody else may have signed in in another tab, whose profiles must not be taken for those of this account.
    const [list] = await Promise.all([read(), this.status === 'ready' && session.refresh()])
    if (!list || own !== this.#reads || generation !== session.generation) return
    before?.(list)
    this.set(list)
  }

  /** Finds out about switches in other tabs, also those that happened while this one slept. Answers the stop. */
  follow(): () => void {
    const look = () => void this.#look()
    tabs().onmessage = look
    const forget = onSeen(look)
    return () => {
      tabs().onmessage = null
      forget()
    }
  }

  #look(): Promise<void> {
    const startOver = ({ items }: ProfileList) => {
      const { current } = this
      if (!current || items.find(({ selected }) => selected)?.id === current.id) return
      bumpScope()
      // It is the other profile's, and the server would take a last report for the new one.
      closeVideo(true)
      // Its screen would start the film again, for the other one.
      if (router.route.id === 'player') router.go('/home', true)
      this.switchedAway++
    }
    return this.take(async () => listOf(await probeFetch('/profiles')), startOver).catch((error) =>
      console.error('profiles', error),
    )
  }

  set(list: ProfileList): void {
    this.#list = list
  }

  clear(): void {
    this.set({ items: [], max: 0 })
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

session.onEnd(() => {
  profileState.clear()
  // Somebody else has signed in in another tab, for whom the player's screen would start the film again.
  if (session.status === 'signedIn' && router.route.id === 'player') router.go('/home', true)
})
