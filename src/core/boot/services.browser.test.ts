import { expect, test } from 'vitest'
import { render } from 'vitest-browser-svelte'
import { connectivity } from '../app/connectivity.svelte.ts'
import { markSettled } from '../app/milestones.ts'
import { type Account, session } from '../app/session.svelte.ts'
import { features } from '../shell/features.ts'
import { answerApi } from '../testing/api.ts'
import { startServices } from './services.svelte.ts'

test('the background services belong to one sign-in, and come late when the server was away', async () => {
  answerApi({ 'GET /meta': () => Promise.reject(new TypeError('gone')) })
  const log: string[] = []
  function startDevices() {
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
  markSettled()
  await render(() => {
    startServices()
    return {}
  })

  session.signedIn({ id: 'ann', session_id: '1' } as Account)
  await expect.poll(() => connectivity.unreachable).toBe(true)
  lost = false
  dispatchEvent(new Event('offline'))
  dispatchEvent(new Event('online'))
  await expect.poll(() => log).toEqual(['start ann'])
  session.signedIn({ id: 'ben', session_id: '2' } as Account)
  await expect.poll(() => log).toEqual(['start ann', 'stop ann', 'start ben'])
  session.anonymous()
  await expect.poll(() => log.at(-1)).toBe('stop ben')
})
