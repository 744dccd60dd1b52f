import { hasCode, type Message } from '#core/api/client.ts'
import { errorMessage } from '#core/api/present.ts'
import { passkeySupport } from '#core/platform/passkey-support.ts'
import { securityApi } from '../api/security.ts'
import { withStepUp } from '../protection/with-step-up.ts'
import type { CodeChallenge, PasswordSigninResult, SecurityStatus } from '../records.ts'
import { PanelState } from './panel.svelte.ts'
import { PasskeyRefused, passkeyProof } from './proof.ts'
import type { Protection } from './protection.svelte.ts'

/** How strongly the account is protected: mailed codes, and whether the password signs in at all. */
export class SignInProtection extends PanelState {
  /** A mailed code that has to be confirmed before codes are on. */
  challenge = $state.raw<CodeChallenge>()
  code = $state('')

  #protection: Protection

  constructor(protection: Protection) {
    super()
    this.#protection = protection
  }

  requestCode = () =>
    this.change(async () => {
      this.challenge = await securityApi().requestCode()
      this.code = ''
      return undefined
    })

  async confirmCode(): Promise<void> {
    const { challenge } = this.challenge ?? {}
    if (!challenge) return
    const done = await this.change(async () => {
      const code = { challenge, code: this.code.trim() }
      this.#adopt(await securityApi().setSigninCode({ enabled: true, code }))
      return { key: 'account.security.codeOn' }
    })
    if (done) this.challenge = undefined
  }

  turnCodesOff = () =>
    this.change(async () => {
      this.#adopt(await withStepUp(() => securityApi().setSigninCode({ enabled: false })))
      return { key: 'account.security.codeOff' }
    })

  switchPassword = (enabled: boolean) =>
    this.change(
      async () => {
        const { security, ended_sessions: n } = await this.#sendPasswordSwitch(enabled)
        this.#adopt(security)
        if (enabled) return { key: 'account.security.passwordOn' }
        return n > 0
          ? { key: 'account.security.passwordOffEnded', params: { n } }
          : { key: 'account.security.passwordOff' }
      },
      (error): Message =>
        error instanceof PasskeyRefused ? { key: 'account.security.strongProof' } : errorMessage(error),
    )

  /** A password must not decide about itself, so the proof is a passkey and not the usual dialog. */
  async #sendPasswordSwitch(enabled: boolean): Promise<PasswordSigninResult> {
    const send = securityApi().setPasswordSignin
    try {
      return await send({ enabled })
    } catch (error) {
      if (!hasCode(error, 'reauth_required')) throw error
      if (passkeySupport()) throw new PasskeyRefused()
      return send({ enabled, passkey: await passkeyProof() })
    }
  }

  #adopt(status: SecurityStatus): void {
    this.#protection.security.set(status)
    void this.#protection.email.load()
  }
}
