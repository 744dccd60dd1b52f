import { Creation } from '#core/api/creation.ts'
import { hasCode, isLost, type Message } from '#core/api/errors.ts'
import { errorMessage } from '#core/api/present.ts'
import { settled } from '#core/api/settled.ts'
import { profileState } from '#core/app/profiles.svelte.ts'
import { i18n } from '#core/i18n/i18n.svelte.ts'
import { Attempt, type Refused } from '#core/ui/attempt.svelte.ts'
import { checkAvatarFile } from '#core/ui/avatar.ts'
import { loadProfiles, profilesApi } from '../api/profiles.ts'
import type { NewProfile, Profile, ProfilePatch, ProfileProof } from '../records.ts'
import {
  needsProof,
  newProfileBody,
  type ProfileForm,
  pinChallenge,
  profileForm,
  profilePatch,
  proofBody,
  proofHeaders,
  showsPatch,
  validateProfile,
} from './rules.ts'

const MOST_LANGUAGES = 8
const LONGEST_PIN = 8

/** What was typed into the editor, and what becomes of it. */
export class ProfileEditing {
  form: ProfileForm
  readonly saving = new Attempt((error) => this.#notSaved(error))
  /** Is saved at once, and on its own. */
  readonly picture = new Attempt()
  showProblems = $state(false)
  /** Waits for the profile's PIN or the account password. */
  pending = $state.raw<(proof: ProfileProof) => Promise<unknown>>()
  confirmingDeletion = $state(false)

  readonly profile: Profile | undefined
  #close: () => void
  #creation = new Creation(async () => (await profilesApi().list()).items)
  /** A new profile as it was last sent. */
  #sent: NewProfile | undefined
  /** As the tries without an answer may have left it: what they have changed is no longer known to be as it was. */
  #perhaps: Profile[] = []

  constructor(profile: Profile | undefined, close: () => void) {
    this.profile = profile
    this.#close = close
    const form = $state(profileForm(profile))
    this.form = form
  }

  /** The profile as the server has it now; the form keeps what it started from. */
  get stored(): Profile | undefined {
    return profileState.items.find(({ id }) => id === this.profile?.id)
  }
  get problems() {
    return this.showProblems ? validateProfile(this.form) : []
  }
  /** One's own picture and the children's, but not from a kids profile. */
  get mayChangePicture(): boolean {
    const { stored } = this
    return !!profileState.current && !profileState.kids && !!stored && (stored.selected || stored.kids)
  }

  setKids(kids: boolean): void {
    this.form.kids = kids
    if (kids) this.form.cap ||= '12+'
  }
  typePin(text: string): void {
    this.form.pin = text.replace(/[^0-9]/g, '').slice(0, LONGEST_PIN)
  }
  toggleLanguage(list: 'audio' | 'subs', code: string): void {
    const codes = this.form[list]
    if (codes.includes(code)) this.form[list] = codes.filter((other) => other !== code)
    else if (codes.length < MOST_LANGUAGES) codes.push(code)
  }

  async save(): Promise<void> {
    this.showProblems = true
    this.saving.clear()
    if (this.saving.busy || this.picture.busy || this.problems.length > 0) return
    const { profile } = this
    if (!profile) return this.#run(() => this.#create())
    const patches = [profile, ...this.#perhaps].map((each) => profilePatch(each, this.form))
    const patch: ProfilePatch = Object.assign({}, ...patches)
    if (Object.keys(patch).length === 0) return this.#close()
    const update = (proof: ProfileProof) =>
      settled(
        () => profilesApi().update(profile.id, { ...patch, ...proofBody(proof) }),
        () => this.#findPatched(profile, patch),
      )
    await this.#change(update, needsProof(profile, patch))
  }

  async remove(): Promise<void> {
    const { profile } = this
    if (!profile || this.saving.busy) return
    await this.#change((proof) => profilesApi().remove(profile.id, proofHeaders(proof)), profile.has_pin)
  }

  #create(): Promise<Profile> {
    const body = newProfileBody(this.form)
    return this.#creation.make({
      known: profileState.items,
      isIt: ({ name }) => name === body.name,
      create: () => {
        this.#sent = body
        return profilesApi().create(body)
      },
      amend: (made) => this.#amend(made),
    })
  }

  /** An earlier try has made it, and the form may have changed since. */
  async #amend(made: Profile): Promise<Profile> {
    const { form } = this
    const pin = this.#sent?.pin ?? ''
    const patch = profilePatch(made, {
      ...form,
      pin: form.pin === pin ? '' : form.pin,
      clearPin: pin !== '' && form.pin === '',
    })
    if (Object.keys(patch).length === 0) return made
    return profilesApi().update(made.id, { ...patch, ...proofBody({ pin }) })
  }

  async #findPatched(before: Profile, patch: ProfilePatch): Promise<Profile | undefined> {
    this.#perhaps.push({ ...before, ...patch })
    const now = (await profilesApi().list()).items.find(({ id }) => id === before.id)
    const isStored = now && showsPatch(before, patch, now)
    if (isStored === undefined) throw new Error('the profile does not tell')
    return isStored ? now : undefined
  }

  /** The profile may have got its PIN on another device, since this one read the list. */
  async #change(action: (proof: ProfileProof) => Promise<unknown>, hasPin: boolean): Promise<void> {
    if (hasPin) return this.#askProof(action)
    await this.#run(
      () => action({}),
      (error) => {
        if (pinChallenge(error) !== 'pin') return this.#notSaved(error)
        this.#askProof(action)
        return
      },
    )
  }

  /** The sheet that asks for it may be closed while the server works, and so may the editor. */
  #askProof(action: (proof: ProfileProof) => Promise<unknown>): void {
    const proven = async (proof: ProfileProof) => {
      await action(proof)
      const wasCancelled = this.pending !== proven
      await this.#readAgain()
      // What was typed since the "Cancel" stays, unless its profile is gone.
      if (!wasCancelled || !this.stored) this.#finish()
    }
    this.pending = proven
  }

  async #run(action: () => Promise<unknown>, refused?: Refused): Promise<void> {
    await this.saving.run(async () => {
      await action()
      await this.#readAgain()
      this.#finish()
    }, refused)
  }

  #notSaved(error: unknown): Message {
    // What is not found was removed on another device.
    if (isLost(error) || hasCode(error, 'not_found')) void this.#readAgain()
    return errorMessage(error)
  }

  /** The server has the change. A list that cannot be read now must not look like a failed save. */
  async #readAgain(): Promise<void> {
    await loadProfiles().catch((error) => console.error('profiles', error))
  }

  #finish(): void {
    this.pending = undefined
    this.#close()
  }

  async changePicture(file?: File): Promise<void> {
    const { stored } = this
    if (!stored || !this.mayChangePicture) return
    await this.picture.change(async () => {
      const unfit = file && checkAvatarFile(file)
      if (unfit) {
        await i18n.ensure('account')
        this.picture.failure = unfit
        return
      }
      await (file ? profilesApi().uploadAvatar(stored.id, file) : profilesApi().removeAvatar(stored.id))
      await this.#readAgain()
      return { key: file ? 'profiles.avatar.saved' : 'profiles.avatar.removed' }
    })
  }
}
