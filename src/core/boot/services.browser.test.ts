import { expect, test } from 'vitest'
import { render } from 'vitest-browser-svelte'
import { markSettled } from '../app/milestones.ts'
import { type Account, session } from '../app/session.svelte.ts'
import { features } from '../shell/features.ts'
import { answerApi } from '../testing/api.ts'
import { startServices } from './services.svelte.ts'

test('the background services belong to one sign-in', async () => {
  answerApi({})
  const log: string[] = []
  function startDevices() {
    const who = session.account?.id
    log.push(`start ${who}`)
    return () => void log.push(`stop ${who}`)
  }
  Object.assign(features, { devices: async () => ({ startDevices }) })
  markSettled()
  await render(() => {
    startServices()
    return {}
  })

  session.signedIn({ id: 'ann', session_id: '1' } as Account)
  await expect.poll(() => log).toEqual(['start ann'])
  session.signedIn({ id: 'ben', session_id: '2' } as Account)
  await expect.poll(() => log).toEqual(['start ann', 'stop ann', 'start ben'])
  session.anonymous()
  await expect.poll(() => log.at(-1)).toBe('stop ben')
})
