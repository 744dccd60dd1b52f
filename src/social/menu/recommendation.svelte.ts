import { Attempt } from '#core/ui/attempt.svelte.ts'
import { socialApi } from '../api.ts'
import { checkNote, toggleRecipient } from '../checks.ts'
import type { FriendProfile } from '../records.ts'

/** One title on its way to friends. */
export class Recommendation {
  /** Whom it can go to; absent while nobody knows. */
  friends = $state.raw<FriendProfile[]>()
  /** In the order chosen. */
  to = $state.raw<string[]>([])
  note = $state('')
  /** It was to be sent as it is; until then nobody is missed. */
  tried = $state(false)
  /** Reading whom it can go to, or the last sending. */
  readonly attempt = new Attempt(() => ({ key: 'social.recommend.error' }))
  /** How many people it has reached. */
  sent = $state<number>()

  constructor(readonly itemId: string) {}

  async load(): Promise<void> {
    await this.attempt.run(async () => {
      this.friends = (await socialApi().recipients()).profiles
    })
    this.friends ??= []
  }

  toggle = ({ profile_id }: FriendProfile): void => {
    this.to = toggleRecipient(this.to, profile_id)
  }

  async send(): Promise<void> {
    this.tried = true
    this.attempt.clear()
    const note = checkNote(this.note)
    if (this.to.length === 0 || note === null) return
    await this.attempt.run(async () => {
      this.sent = (await socialApi().recommend(this.itemId, this.to, note)).sent
    })
  }
}
