import type { Account } from '../app/session.svelte.ts'
import { i18n } from '../i18n/i18n.svelte.ts'
import { local } from '../plain/storage.ts'
import { passkeySupport } from '../platform/passkey-support.ts'
import { device } from '../tv/device.ts'
import { mountBar } from './bars.ts'
import PasskeyOffer from './PasskeyOffer.svelte'

/** The sign-in that answered the offer. */
const ANSWERED_KEY = 'orvan.passkeys.moved'

/** Offers a passkey for the server's new address; answers the removal of the offer, if there is one. */
export async function offerNewPasskey({ session_id }: Account): Promise<(() => void) | undefined> {
  if (device.tv || passkeySupport() || local.get(ANSWERED_KEY) === session_id) return
  await i18n.ensure('account')
  return mountBar(PasskeyOffer, { onanswer: () => local.set(ANSWERED_KEY, session_id) })
}
