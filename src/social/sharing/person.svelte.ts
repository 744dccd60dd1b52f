/*
 * Carries out the edits of one account and reports them to the list through two listeners. The
 * share is edited as a form inside a draft and turned back into a share when it is read or sent.
 * Listeners are told after the server has answered, so a failed request leaves the list alone.
 */
import type { Share } from '#accounts/records.ts'
import { settled } from '#core/api/settled.ts'
import { Attempt } from '#core/ui/attempt.svelte.ts'
import { Draft } from '#core/ui/draft.svelte.ts'
import { nothingShare, type ShareForm, shareForm, shareOf } from '../shares.ts'
import type { PersonChange } from './access.svelte.ts'
import { findPerson, sharingApi } from './api.ts'
import { sharingRefusal } from './errors.ts'
import type { AdminUser, UserRole } from './records.ts'

interface Listeners {
  onchanged(change: PersonChange): void
  onremoved(id: string): void
}

/** What the person sheet does to one account. An answer that outlives the sheet still reaches the right row. */
export class Person {
  readonly attempt = new Attempt(sharingRefusal)
  readonly #draft: Draft<Share, ShareForm>
  #saved = $state(false)
  restored = $state(false)

  #id: string
  #tell: Listeners

  constructor({ id, share }: AdminUser, listeners: Listeners) {
    this.#id = id
    this.#tell = listeners
    this.#draft = new Draft(share ?? nothingShare, shareForm)
  }

  /** What the editor shows, saved or not. */
  get share(): Share {
    return shareOf(this.#draft.form)
  }
  set share(share: Share) {
    this.#draft.form = shareForm(share)
  }

  /** It still stands as it was saved. */
  get saved(): boolean {
    // Any later edit makes this false again, with no need to reset the flag.
    return this.#saved && !this.#draft.changed
  }

  saveShare(): Promise<boolean> {
    return this.attempt.run(async () => {
      // Cleared first, so that a failed second save does not still read as saved.
      this.#saved = false
      const read = async () => {
        const person = await findPerson(this.#id)
        // Keeps two cases apart: an account that is gone stays undefined, while one without a
        // share counts as having nothing opened.
        return person && (person.share ?? nothingShare)
      }
      const share = await this.#draft.save(read, (form) => sharingApi().setShare(this.#id, shareOf(form)))
      this.#tell.onchanged({ id: this.#id, share })
      this.#saved = true
    })
  }

  setRole(role: UserRole): Promise<boolean> {
    const send = () => sharingApi().setRole(this.#id, role)
    const find = () => findPerson(this.#id, { role })
    return this.attempt.run(async () => this.#tell.onchanged(await settled(send, find)))
  }

  restoreSignIn(): Promise<boolean> {
    return this.attempt.run(async () => {
      // Reset before the request, or a failed repeat would still show the earlier success.
      this.restored = false
      await sharingApi().restoreSignIn(this.#id)
      this.restored = true
    })
  }

  remove(typedEmail: string): Promise<boolean> {
    return this.attempt.run(async () => {
      await sharingApi().remove(this.#id, typedEmail)
      // Reached only when the server has accepted the removal.
      this.#tell.onremoved(this.#id)
    })
  }
}
