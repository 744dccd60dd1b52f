/*
 * Turns mailed sign-in codes on and off, and switches whether the password signs in. Turning codes
 * on takes two calls: `requestCode` stores the challenge that `confirmCode` sends back with the
 * typed code. The three switching calls go through `settled` together with a status read that
 * yields a result only if the server already shows the wanted state. Whichever status comes back
 * passes through `#adopt` into the shared `Protection`, so this panel keeps no copy of it.
 */
import { hasCode, type Message } from '#core/api/client.ts'
import { errorMessage } from '#core/api/present.ts'
import { isSo, settled } from '#core/api/settled.ts'
import { passkeySupport } from '#core/platform/passkey-support.ts'
import { securityApi } from '../api/security.ts'
import { withStepUp } from '../protection/with-step-up.ts'
import type { CodeChallenge, PasswordSigninResult, SecurityStatus } from '../records.ts'
import { PanelState } from './panel.svelte.ts'
import { PasskeyRefused, passkeyProof } from './proof.ts'
import type { Protection } from './protection.svelte.ts'

/** The protection as it is now, if it is `so`. */
async function findStatus(so: Partial<SecurityStatus>): Promise<SecurityStatus | undefined> {
  // The status has to be read first and then compared: a state that differs gives undefined, so it
  // never passes for the result of the change.
  const status = await securityApi().status()
  return isSo(status, so) ? status : undefined
}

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
      // The challenge is awaited before anything is assigned, so a failed request leaves the
      // earlier challenge and the typed code in place. A new challenge empties the field, as the
      // old code belonged to the old one.
      this.challenge = await securityApi().requestCode()
      this.code = ''
      return undefined
    })

  async confirmCode(): Promise<void> {
    // Without a requested challenge nothing is sent.
    const { challenge } = this.challenge ?? {}
    if (!challenge) return
    const done = await this.change(async () => {
      const code = { challenge, code: this.code.trim() }
      const send = () => securityApi().setSigninCode({ enabled: true, code })
      this.#adopt(await settled(send, () => findStatus({ signin_code: true })))
      return { key: 'account.security.codeOn' }
    })
    // The challenge goes only after a change that succeeded, so a mistyped code can be corrected
    // and sent again.
    if (done) this.challenge = undefined
  }

  turnCodesOff = () =>
    this.change(async () => {
      const send = () => withStepUp(() => securityApi().setSigninCode({ enabled: false }))
      this.#adopt(await settled(send, () => findStatus({ signin_code: false })))
      return { key: 'account.security.codeOff' }
    })

  switchPassword = (enabled: boolean) =>
    this.change(
      async () => {
        // The status does not tell how many sessions ended, so this path reports 0. An answer with
        // 3 gives the `passwordOffEnded` text with n = 3, while 0 gives the plain `passwordOff`.
        const find = async () => {
          const security = await findStatus({ password_signin: enabled })
          return security && { security, ended_sessions: 0 }
        }
        const { security, ended_sessions: n } = await settled(() => this.#sendPasswordSwitch(enabled), find)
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
      // The `await` keeps a rejection inside this `try`; a bare return would skip the `catch`. The
      // first attempt carries no passkey, and only `reauth_required` leads on to the second.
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
