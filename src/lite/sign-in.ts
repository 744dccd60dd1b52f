/*
 * Holds the page back until the account is signed in. One request for the account decides: a 401
 * starts a loop that gets a device code, shows it and polls for its fate. Approval ends the wait,
 * while a denied or expired code is replaced at once and a failed start is repeated after 30
 * seconds.
 */
import type { DeviceCodeStart } from '#accounts/records.ts'
import { sleep } from '#core/plain/sleep.ts'
import { inAndroidApp } from './client.ts'
import { dim, fill, h } from './dom.ts'
import type { LiteI18n } from './i18n.ts'
import { loadModule } from './modules.ts'
import { type AnswerOf, type CallName, type Given, tryCall } from './server/calls.ts'

const RESTART_MS = 30_000
const SLOWEST_POLL_S = 60

async function ask<Name extends CallName>(
  root: string,
  name: Name,
  ...given: Given<Name>
): Promise<AnswerOf<Name> | undefined> {
  const answer = await tryCall(root, name, ...given)
  // A refusal and a body that is not JSON both become undefined, so callers see one kind of
  // failure and simply wait.
  return answer?.ok ? answer.json().catch(() => undefined) : undefined
}

/** Waits for what becomes of a code. */
async function isApproved(root: string, { device_code, interval_s }: DeviceCodeStart): Promise<boolean> {
  const token_delivery = inAndroidApp ? 'bearer' : undefined
  for (let seconds = interval_s; ; ) {
    await sleep(seconds * 1000)
    const poll = await ask(root, 'POST /auth/device/poll', { body: { device_code, token_delivery } })
    if (poll?.status === 'approved') return true
    if (poll?.status === 'denied' || poll?.status === 'expired') return false
    // From 5 s, failed polls wait 10, 20, 40 and then 60 s. An answer sets the pause itself, or
    // keeps the current one if it names no interval.
    seconds = poll ? poll.interval_s || seconds : Math.min(2 * seconds, SLOWEST_POLL_S)
  }
}

/** Resolves when the page may go on. Only a 401 asks for a code: any other trouble is for the screens to tell. */
export async function signInGate(app: HTMLElement, { t, locale }: LiteI18n, root: string): Promise<void> {
  if ((await tryCall(root, 'GET /me'))?.status !== 401) return

  const address = h('p', { class: 'address' })
  const heading = h('h1', { class: 'code' })
  const picture = h('div', { class: 'qr' })
  fill(app, h('main', { class: 'screen content sign-in' }, dim(t('signin.open')), address, heading, picture))

  let shown: DeviceCodeStart | undefined
  async function show(code: DeviceCodeStart): Promise<void> {
    shown = code
    fill(address, code.verification_uri)
    fill(heading, code.user_code)
    // Without the picture, address and code still do.
    const draw = await loadModule('Qr').catch(() => undefined)
    // Loading may outlast the code, and a late picture must not appear beside a newer one.
    if (shown === code && picture.isConnected) draw?.(picture, code.verification_uri_complete, locale)
  }

  for (;;) {
    shown = undefined
    fill(picture)
    const code = await ask(root, 'POST /auth/device/start', { body: { device_kind: 'tv' } })
    if (code) {
      void show(code)
      if (await isApproved(root, code)) return
    } else await sleep(RESTART_MS)
  }
}
