import { personName } from '#accounts/people.ts'
import type { RequestRules, Share } from '#accounts/records.ts'
import { Attempt } from '#core/ui/attempt.svelte.ts'
import { Reading } from '#core/ui/reading.svelte.ts'
import { sharingApi } from '#social/sharing/api.ts'
import { withRequests } from '../rule-choices.ts'

export interface Member {
  id: string
  name: string
  share: Share
}

/** The members of the server, and their request rules as they are being edited. */
export class Members {
  readonly list = new Reading<Member[]>(async () => {
    const { items } = await sharingApi().people()
    return items.flatMap((user) =>
      user.role === 'member' && user.share ? { id: user.id, name: personName(user), share: user.share } : [],
    )
  })
  readonly saving = new Attempt(() => ({ key: 'requests.members.error' }))
  /** Whose save runs, or ran last. */
  savingId = $state<string>()

  #edits = $state.raw<Record<string, RequestRules>>({})

  rulesOf({ id, share }: Member): RequestRules {
    return this.#edits[id] ?? share.requests
  }

  edit({ id }: Member, rules: RequestRules): void {
    this.#edits = { ...this.#edits, [id]: rules }
    this.saving.notice = undefined
  }

  save(member: Member): Promise<boolean> {
    return this.saving.change(async () => {
      this.savingId = member.id
      const sent = this.#edits[member.id]
      const share = await sharingApi().setShare(member.id, withRequests(member.share, this.rulesOf(member)))
      this.list.set((this.list.value ?? []).map((each) => (each.id === member.id ? { ...each, share } : each)))
      // What was changed meanwhile has not been sent.
      if (this.#edits[member.id] !== sent) return
      const { [member.id]: _, ...others } = this.#edits
      this.#edits = others
      return { key: 'requests.members.saved' }
    })
  }
}
