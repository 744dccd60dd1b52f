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
  sending = $state(false)
  failed = $state(false)
  /** How many people it has reached. */
  sent = $state<number>()

  constructor(readonly itemId: string) {}

  async load(): Promise<void> {
    try {
      this.friends = (await socialApi().recipients()).profiles
    } catch {
      this.friends = []
      this.failed = true
    }
  }

  toggle = ({ profile_id }: FriendProfile): void => {
    this.to = toggleRecipient(this.to, profile_id)
  }

  async send(): Promise<void> {
    this.tried = true
    this.failed = false
    const note = checkNote(this.note)
    if (this.sending || this.to.length === 0 || note === null) return
    this.sending = true
    try {
      this.sent = (await socialApi().recommend(this.itemId, this.to, note)).sent
    } catch {
      this.failed = true
    }
    this.sending = false
  }
}
