import { ApiError, hasCode, type Message } from '#core/api/errors.ts'
import { Attempt } from '#core/ui/attempt.svelte.ts'
import { readAfter } from '#core/ui/reading.svelte.ts'
import { saveLink } from '#core/ui/save-link.ts'
import type { PlaybackApi } from '#playback/engine/plan.ts'
import { guestApi } from './api.ts'
import { ensureGuestKey, forgetGuestKey, knownGuestKey } from './guest-key.ts'
import { guestMediaUrl } from './media-url.ts'
import type { GuestFile, GuestWatchOffer } from './records.ts'
import { guestFailure } from './texts.ts'

type Action = 'play' | 'file'

const save = ({ url, name }: GuestFile) => saveLink(guestMediaUrl(url), name)

/** A guest's way from the offer of a link, past its PIN, to the player or the file. */
export class Watching {
  readonly attempt = new Attempt()
  pin = $state('')
  /** Waits for the PIN. */
  pending = $state<Action>()
  playing = $state.raw<{ item: string; api: PlaybackApi }>()

  #chosen = $state('')

  constructor(
    readonly token: string,
    readonly offer: () => GuestWatchOffer,
    readonly works: () => boolean,
  ) {}

  get item() {
    const { items } = this.offer()
    return items.find(({ key }) => key === this.#chosen) ?? items[0]
  }

  choose(key: string): void {
    this.#chosen = key
    this.pending = undefined
    this.attempt.clear()
  }

  async run(action: Action): Promise<void> {
    const { token, item, attempt } = this
    if (attempt.busy || !item) return
    if (this.offer().pin_required && !knownGuestKey(token) && this.pending !== action) {
      this.pending = action
      attempt.clear()
      return
    }
    await attempt.run(
      async () => {
        const key = await ensureGuestKey(token, this.pin)
        if (action === 'file') save(await guestApi(token).file(item.key, key))
        else this.playing = { item: item.key, api: guestApi(token).playback(key) }
        this.pending = undefined
        this.pin = ''
      },
      (error) => {
        // The owner may have set a PIN since the page was read.
        if (hasCode(error, 'guest_pin_required')) this.pending = action
        return this.#refused(error)
      },
    )
  }

  stop(): void {
    this.playing = undefined
  }

  /** The player gave up, or never came. */
  async fail(error: unknown): Promise<void> {
    this.stop()
    await readAfter(error)
    this.attempt.failure = this.#refused(error)
  }

  #refused(error: unknown): Message {
    if (hasCode(error, 'guest_session')) forgetGuestKey(this.token)
    // A page whose link has ended says so itself. Else it is only this title that has gone.
    const isMissing = error instanceof ApiError && error.status === 404
    return isMissing && this.works() ? { key: 'social.guest.failed' } : guestFailure(error)
  }
}
