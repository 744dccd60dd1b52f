/*
 * Follows the background services through two sign-ins and a sign-out, with the device service
 * writing a log of its starts and stops. Its loader fails at first, so the services also have to
 * recover once the connection returns. The order in the log shows that one user's services end
 * before the next user's begin.
 */
import { tick } from 'svelte'
import { expect, test } from 'vitest'
import { render } from 'vitest-browser-svelte'
import { connectivity } from '../app/connectivity.svelte.ts'
import { markSettled } from '../app/milestones.ts'
import { activeProfile } from '../app/profiles.svelte.ts'
import { type Account, session } from '../app/session.svelte.ts'
import { features } from '../shell/features.ts'
import { answerApi } from '../testing/api.ts'
import { startServices } from './services.svelte.ts'

test('the background services belong to one sign-in, and come late when the server was away', async () => {
  answerApi({ 'GET /meta': () => Promise.reject(new TypeError('gone')) })
  const log: string[] = []
  function startDevices() {
    // Kept from the start, so that the stop is logged under the same user even after the session
    // has changed.
    const who = session.account?.id
    log.push(`start ${who}`)
    return () => void log.push(`stop ${who}`)
  }
  let lost = true
  const devices = async () => {
    if (lost) throw new TypeError('the server is away')
    return { startDevices, reportCapabilities: async () => {} }
  }
  const protectionReminder = async () => ({ mountProtectionReminder: () => () => {} })
  Object.assign(features, { devices, protectionReminder })
  // The services use effects, which need a component being created to own them.
  await render(() => {
    startServices()
    return {}
  })

  /** A sign-in gets its services once its first screen is on the page. */
  async function arrive(id: string, session_id: string) {
    session.signedIn({ id, session_id } as Account)
    await tick()
    // A mark made before the profile is ready must not start anything; the one at the end does.
    markSettled()
    activeProfile.status = 'ready'
    await tick()
    expect(log).not.toContain(`start ${id}`)
    markSettled()
  }
  await arrive('ann', '1')
  await expect.poll(() => connectivity.unreachable).toBe(true)
  lost = false
  // Going offline and online again prompts another attempt, which now finds the loader working.
  dispatchEvent(new Event('offline'))
  dispatchEvent(new Event('online'))
  await expect.poll(() => log).toEqual(['start ann'])
  await arrive('ben', '2')
  await expect.poll(() => log).toEqual(['start ann', 'stop ann', 'start ben'])
  session.anonymous()
  await expect.poll(() => log.at(-1)).toBe('stop ben')
})
