/*
 * Lists the account's passkeys and adds, removes or renames them. The changes go through #run,
 * which ignores a call while another action is busy, words errors by #explain and reads the list
 * again afterwards. The kind of proof comes from the shared Protection, which is loaded again
 * after adding or removing, as both can change what the account may prove itself with.
 */
import { api, hasCode, type Message } from '#core/api/client.ts'
import { Reading } from '#core/ui/reading.svelte.ts'
import { passkeysApi } from '../api/account.ts'
import type { AccountsClient } from '../api/client.ts'
import { withStepUp } from '../protection/with-step-up.ts'
import type { Passkey } from '../records.ts'
import { authErrorMessage } from '../signin/checks.ts'
import { PanelState } from './panel.svelte.ts'
import type { Protection } from './protection.svelte.ts'

const refusals: Record<string, string> = {
  reauth_required: 'account.proof.stale',
  last_sign_in_method: 'error.last_sign_in_method',
  passkey_https_required: 'auth.passkey.needsHttps',
  public_url_required: 'auth.passkey.needsAddress',
  passkey_exists: 'auth.passkey.exists',
  passkey_limit: 'auth.passkey.limit',
  passkey_verification_failed: 'auth.passkey.failed',
  passkey_challenge_invalid: 'auth.passkey.failed',
}

/** The account's passkeys. */
export class Passkeys extends PanelState {
  list = new Reading(async () => (await passkeysApi().list()).items)
  /** The one that gets another name. */
  renaming = $state<string>()
  name = $state('')
  password = $state('')

  #protection: Protection

  constructor(protection: Protection) {
    super()
    this.#protection = protection
  }

  get proof() {
    return this.#protection.proof
  }
  /**
   * The loaded status may still say otherwise when the server refuses with reauth_required, so
   * that refusal counts as well.
   */
  get needsSignIn(): boolean {
    return this.proof === 'stale' || this.failure?.key === 'account.proof.stale'
  }

  add = () =>
    this.#run(async () => {
      const { addPasskey, proveWithPasskey } = await import('../signin/passkeys.ts')
      const client: AccountsClient = api()
      // Stays empty for a fresh or stale sign-in and while the status is not loaded; the server
      // then decides whether that is enough.
      const proof =
        this.proof === 'password'
          ? { password: this.password }
          : this.proof === 'passkey'
            ? { passkey: await proveWithPasskey(client) }
            : {}
      await withStepUp(() => addPasskey(client, proof))
      // Reached after success alone: a refusal throws before this and leaves the typed password in
      // place.
      this.password = ''
      void this.#protection.load()
      return { key: 'auth.passkey.added' }
    })

  remove = ({ id, name }: Passkey) =>
    this.#run(async () => {
      await passkeysApi().remove(id)
      void this.#protection.load()
      return { key: 'auth.passkey.removed', params: { name } }
    })

  edit({ id, name }: Passkey): void {
    this.clear()
    this.renaming = id
    this.name = name
  }

  async rename(id: string): Promise<void> {
    // #run would return at once too, but the line after it would then close the row although
    // nothing was renamed.
    if (this.busy) return
    await this.#run(async () => {
      await passkeysApi().rename(id, this.name)
      return { key: 'auth.passkey.renamed' }
    })
    // Another row may have been opened while the list was read.
    if (this.renaming === id) this.renaming = undefined
  }

  async #run(action: () => Promise<Message>): Promise<void> {
    if (this.busy) return
    // The outcome is not looked at, so the list is read again after a refusal as well.
    await this.change(action, (error) => this.#explain(error))
    await this.list.load()
  }

  #explain(error: unknown): Message {
    if (hasCode(error, 'invalid_credentials')) {
      return { key: this.proof === 'password' ? 'account.password.wrong' : 'auth.email.error.passkey' }
    }
    if (hasCode(error, ...Object.keys(refusals))) return { key: refusals[error.code] as string }
    // The browser itself knows the device's passkeys.
    if (error instanceof Error && error.name === 'InvalidStateError') return { key: 'auth.passkey.exists' }
    return authErrorMessage(error)
  }
}
