import type { Share } from '#accounts/records.ts'
import { Attempt } from '#core/ui/attempt.svelte.ts'
import { nothingShare } from '../shares.ts'
import type { PersonChange } from './access.svelte.ts'
import { sharingApi } from './api.ts'
import { sharingRefusal } from './errors.ts'
import type { AdminUser, UserRole } from './records.ts'

interface Listeners {
  onchanged(change: PersonChange): void
  onremoved(id: string): void
}

/** What the person sheet does to one account. An answer that outlives the sheet still reaches the right row. */
export class Person {
  readonly attempt = new Attempt(sharingRefusal)
  /** What the editor shows, saved or not. */
  share = $state.raw<Share>(nothingShare)
  saved = $state(false)
  restored = $state(false)

  #id: string
  #tell: Listeners

  constructor({ id, share }: AdminUser, listeners: Listeners) {
    this.#id = id
    this.#tell = listeners
    if (share) this.share = share
  }

  saveShare(): Promise<boolean> {
    return this.attempt.run(async () => {
      this.saved = false
      this.#tell.onchanged({ id: this.#id, share: await sharingApi().setShare(this.#id, this.share) })
      this.saved = true
    })
  }

  setRole(role: UserRole): Promise<boolean> {
    return this.attempt.run(async () => this.#tell.onchanged(await sharingApi().setRole(this.#id, role)))
  }

  restoreSignIn(): Promise<boolean> {
    return this.attempt.run(async () => {
      this.restored = false
      await sharingApi().restoreSignIn(this.#id)
      this.restored = true
    })
  }

  remove(typedEmail: string): Promise<boolean> {
    return this.attempt.run(async () => {
      await sharingApi().remove(this.#id, typedEmail)
      this.#tell.onremoved(this.#id)
    })
  }
}
