import { personName } from '#accounts/people.ts'
import type { RequestRules, Share } from '#accounts/records.ts'
import { Attempt } from '#core/ui/attempt.svelte.ts'
import { Draft } from '#core/ui/draft.svelte.ts'
import { Reading } from '#core/ui/reading.svelte.ts'
import { sharingApi } from '#social/sharing/api.ts'
import { withRequests } from '../rule-choices.ts'

export interface Member {
  id: string
  name: string
  share: Share
}

async function readMembers(): Promise<Member[]> {
  const { items } = await sharingApi().people()
  return items.flatMap((user) =>
    user.role === 'member' && user.share ? { id: user.id, name: personName(user), share: user.share } : [],
  )
}

/** The members of the server, and their request rules as they are being edited. */
export class Members {
  readonly list = new Reading<Member[]>(async () => {
    const members = await readMembers()
    for (const { id, share } of members) this.#drafts[id]?.follow(share)
    return members
  })
  readonly saving = new Attempt(() => ({ key: 'requests.members.error' }))
  /** Whose save runs, or ran last. */
  savingId = $state<string>()

  /** Of the members whose rules were touched. */
  #drafts = $state.raw<Record<string, Draft<Share, RequestRules>>>({})

  rulesOf({ id, share }: Member): RequestRules {
    return this.#drafts[id]?.form ?? share.requests
  }

  edit(member: Member, rules: RequestRules): void {
    this.#draftOf(member).form = rules
    this.saving.notice = undefined
  }

  save(member: Member): Promise<boolean> {
    return this.saving.change(async () => {
      this.savingId = member.id
      const draft = this.#draftOf(member)
      // The rules are a part of the share, and somebody may have changed the rest of it meanwhile.
      let { share } = member
      const read = async () => {
        const latest = (await readMembers()).find(({ id }) => id === member.id)?.share
        if (latest) share = latest
        return latest
      }
      await draft.save(read, async (rules) => {
        share = await sharingApi().setShare(member.id, withRequests(share, rules))
        return share
      })
      this.list.set((this.list.value ?? []).map((each) => (each.id === member.id ? { ...each, share } : each)))
      // What was changed meanwhile has not been sent.
      return draft.changed ? undefined : { key: 'requests.members.saved' }
    })
  }

  #draftOf({ id, share }: Member): Draft<Share, RequestRules> {
    const draft = this.#drafts[id] ?? new Draft(share, ({ requests }) => requests)
    this.#drafts = { ...this.#drafts, [id]: draft }
    return draft
  }
}
