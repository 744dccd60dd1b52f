/*
 * Tries backups, jobs and alerts through an administrator's requests, moving the household's clock
 * on instead of waiting.
 */
import { expect, test } from 'vitest'
import type { Alert } from '#admin/alerts/records.ts'
import { openHousehold } from '../testing.ts'

async function open() {
  const { household, anna } = await openHousehold()
  return { household, ask: await anna() }
}

test('one backup is written at a time, and only a complete one is restored', async () => {
  const { household, ask } = await open()
  const { id } = (await ask('POST', '/admin/backups')).body
  expect((await ask('POST', '/admin/backups')).body.code).toBe('backup_running')
  expect((await ask('POST', `/admin/backups/${id}/restore`)).body.code).toBe('backup_not_complete')
  // Backups count as written after five seconds, so ten are plenty.
  household.advance(10)
  expect((await ask('POST', `/admin/backups/${id}/restore`)).status).toBe(204)
})

test('jobs move on with the clock, and one that has ended cannot be cancelled', async () => {
  const { household, ask } = await open()
  const [first, second] = (await ask('GET', '/admin/jobs?state=running')).body.items
  expect((await ask('POST', `/admin/jobs/${first.id}/cancel`)).body.state).toBe('cancelled')
  // Twenty minutes are enough for the second job to end by itself.
  household.advance(20 * 60)
  expect((await ask('POST', `/admin/jobs/${second.id}/cancel`)).body.code).toBe('job_ended')
})

test('a lower threshold fires an alert, and a higher one moves it to the history', async () => {
  const { ask } = await open()
  const { rules } = (await ask('GET', '/admin/alerts/rules')).body
  // Saves the other rules unchanged and counts only processor alerts, as firing and history.
  async function alertsAt(cpu_pct: number) {
    await ask('PUT', '/admin/alerts/rules', { ...rules, cpu_pct })
    const { firing, history } = (await ask('GET', '/admin/alerts')).body
    return [firing, history].map((list: Alert[]) => list.filter(({ kind }) => kind === 'cpu_saturated').length)
  }
  // The calls run in order on one household. The sample history already holds one such alert; a
  // threshold of 1 fires another, and going back to 90 resolves it, making two.
  expect([await alertsAt(90), await alertsAt(1), await alertsAt(90)]).toEqual([
    [0, 1],
    [1, 1],
    [0, 2],
  ])
})
