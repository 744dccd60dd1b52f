import { sortPeople } from '#accounts/people.ts'
import type { Share } from '#accounts/records.ts'
import { settled } from '#core/api/settled.ts'
import { Kept, viewer } from '#core/app/viewer.svelte.ts'
import { Attempt } from '#core/ui/attempt.svelte.ts'
import { Reading } from '#core/ui/reading.svelte.ts'
import { findPerson, sharingApi } from './api.ts'
import { isForbidden, sharingRefusal } from './errors.ts'
import { pendingInvites, renewalOf } from './invites.ts'
import type { AdminUser, InviteCreated, InviteRecord } from './records.ts'

export interface AccessView {
  /** Empty for a member. */
  people: AdminUser[]
  invites: InviteRecord[]
  membersMayInvite: boolean
  /** A member's own share. */
  own?: Share | undefined
}

export type PersonChange = Pick<AdminUser, 'id'> & Partial<AdminUser>

async function loadAsAdmin(): Promise<AccessView> {
  const api = sharingApi()
  const [people, invites, settings] = await Promise.all([api.people(), api.allInvites(), api.inviteSettings()])
  return {
    people: sortPeople(people.items),
    invites: pendingInvites(invites.items),
    membersMayInvite: settings.members_may_invite,
  }
}

async function loadAsMember(): Promise<AccessView> {
  const api = sharingApi()
  const offWhenForbidden = (error: unknown) => (isForbidden(error) ? undefined : Promise.reject(error))
  const [me, invites] = await Promise.all([api.me(), api.myInvites().catch(offWhenForbidden)])
  return { people: [], invites: pendingInvites(invites?.items ?? []), membersMayInvite: !!invites, own: me.share }
}

export const loadSharing = (admin: boolean): Promise<AccessView> => (admin ? loadAsAdmin() : loadAsMember())

/**
 * New links that no sheet was there to show: of renewed invites, and of those whose sheet was closed too soon. They
 * outlive the screen, since nobody is told them again.
 */
const unseen = new Kept<InviteCreated[]>()

/** Who has access and who is invited. A change shows once the server has agreed. */
export class Access {
  readonly reading = new Reading(() => loadSharing(this.admin))
  readonly attempt = new Attempt(sharingRefusal)
  /** An answer may come when somebody else watches. */
  #isCurrent = viewer.asking()

  constructor(readonly admin: boolean) {}

  get unseen(): InviteCreated[] {
    return unseen.value ?? []
  }

  setSuspended(id: string, suspended: boolean): Promise<boolean> {
    const send = async () => {
      await (suspended ? sharingApi().suspend(id) : sharingApi().unsuspend(id))
      return { id, suspended }
    }
    return this.attempt.run(async () => this.personChanged(await settled(send, () => findPerson(id, { suspended }))))
  }

  setMembersMayInvite(on: boolean): Promise<boolean> {
    return this.attempt.run(async () => {
      await sharingApi().setInviteSettings(on)
      this.#change(() => ({ membersMayInvite: on }))
    })
  }

  revoke(invite: InviteRecord): Promise<boolean> {
    return this.attempt.run(() => this.#revoke(invite))
  }

  /** The new invite works from the moment it is made, so it is listed even when the old one cannot be revoked. */
  renew(old: InviteRecord): Promise<boolean> {
    return this.attempt.run(async () => {
      const created = await sharingApi().invite(renewalOf(old))
      this.invited(created.invite)
      await this.#revoke(old)
      this.showLater(created)
    })
  }

  showLater(created: InviteCreated): void {
    if (this.#isCurrent()) unseen.value = [...this.unseen, created]
  }

  seen(created: InviteCreated): void {
    unseen.value = this.unseen.filter((each) => each !== created)
  }

  invited(invite: InviteRecord): void {
    this.#change(({ invites }) => ({ invites: [invite, ...invites.filter(({ id }) => id !== invite.id)] }))
  }

  personChanged(change: PersonChange): void {
    this.#change(({ people }) => ({
      people: sortPeople(people.map((user) => (user.id === change.id ? { ...user, ...change } : user))),
    }))
  }

  personRemoved(id: string): void {
    this.#change(({ people }) => ({ people: people.filter((user) => user.id !== id) }))
  }

  async #revoke({ id }: InviteRecord): Promise<void> {
    await (this.admin ? sharingApi().revokeAny(id) : sharingApi().revokeMine(id))
    this.#change(({ invites }) => ({ invites: invites.filter((invite) => invite.id !== id) }))
  }

  #change(changes: (view: AccessView) => Partial<AccessView>): void {
    const view = this.reading.value
    if (view) this.reading.set({ ...view, ...changes(view) })
  }
}
