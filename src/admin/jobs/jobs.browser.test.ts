/*
 * Renders the jobs tab over canned answers and checks where the focus goes when a job is
 * cancelled, ends by itself or is read anew. A test replaces an answer in the object that
 * `answerApi` was given, then dispatches `visibilitychange` to make the tab read again. The rows
 * are then found by role and position, as a screen reader would meet them.
 */
import { expect, onTestFinished, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-svelte'
import { i18n } from '#core/i18n/i18n.svelte.ts'
import { answerApi } from '#core/testing/api.ts'
import { device } from '#core/tv/device.ts'
import * as engine from '#core/tv/engine.ts'
import { focus, useEngine } from '#core/tv/focus.ts'
import { AdminStore } from '../store.svelte.ts'
import Jobs from './Jobs.svelte'

// By a server whose clock is ahead.
const at = new Date(Date.now() + 3_600_000).toISOString()
/**
 * Queued by default, since a job has to be active to offer its cancel button.
 */
const job = (id: string, state = 'queued') => ({
  id,
  title: id,
  kind: 'markers',
  state,
  progress: 0,
  references: 0,
  attempts: 0,
  created_at: at,
  updated_at: at,
})
const button = (name: string) => page.getByRole('button', { name })

test('a double click or a held key only asks, and a cancelled job keeps the focus on its row', async () => {
  await i18n.ensure('admin')
  const sent = answerApi({
    'GET /admin/jobs?limit=50': { items: [job('first'), job('second')] },
    'POST /admin/jobs/second/cancel': job('second', 'cancelled'),
  })
  await render(Jobs, { store: new AdminStore() })
  // The second click must not fall on the confirmation that the first one opens.
  await button('Cancel the job: first').dblClick()
  await button('Keep it').click()
  await expect.element(button('Cancel the job: first')).toHaveFocus()
  // Enter goes down three times before it is let go. The first press opens the question again, and
  // the repeats must not answer it.
  await userEvent.keyboard('{Enter>3/}')

  await button('Cancel the job: second').click()
  await button('Cancel it for good').click()
  await expect.element(page.getByRole('listitem').filter({ hasText: 'second' })).toHaveFocus()
  // One request in all: neither the double click nor the held key has cancelled `first`.
  expect(sent.map(({ call }) => call).filter((call) => call.startsWith('POST'))).toEqual([
    'POST /admin/jobs/second/cancel',
  ])
  // `created_at` lies an hour ahead of this clock, yet the row says "now" and not a time to come.
  await expect.element(page.getByRole('listitem').first()).toHaveTextContent('Started now')
})

test('a job that ends by itself leaves the focus on its row, or on a neighbour when a filter drops it', async () => {
  await i18n.ensure('admin')
  const answers = { 'GET /admin/jobs?limit=50': { items: [job('first'), job('second')] } }
  answerApi(answers)
  await render(Jobs, { store: new AdminStore() })
  await expect.element(button('Cancel the job: first')).toBeVisible()
  const poll = () => document.dispatchEvent(new Event('visibilitychange'))

  button('Cancel the job: first').element().focus()
  answers['GET /admin/jobs?limit=50'] = { items: [job('first', 'done'), job('second')] }
  poll()
  // The focused button goes away with the end of the job, so its row takes the focus.
  await expect.element(page.getByRole('listitem').first()).toHaveFocus()

  button('Cancel the job: second').element().focus()
  answers['GET /admin/jobs?limit=50'] = { items: [job('first', 'done')] }
  poll()
  // Here the whole row is gone, and the one that is left takes over.
  await expect.element(page.getByRole('listitem').first()).toHaveFocus()
})

test('the remote keeps its place on a job that is read anew', async () => {
  await i18n.ensure('admin')
  Object.assign(device, { tv: true })
  // `device` is shared by the whole module graph, so the flag has to be put back for later tests.
  onTestFinished(() => void Object.assign(device, { tv: false }))
  useEngine(engine)
  const answers = { 'GET /admin/jobs?limit=50': { items: [job('first', 'done'), job('second', 'done')] } }
  answerApi(answers)
  await render(Jobs, { store: new AdminStore() })
  const row = page.getByRole('listitem').last()
  await expect.element(row).toHaveTextContent('second')
  row.element().focus()
  const stop = focus.current
  expect(stop).toBeDefined()

  answers['GET /admin/jobs?limit=50'] = { items: [job('first', 'done'), { ...job('second', 'done'), attempts: 7 }] }
  document.dispatchEvent(new Event('visibilitychange'))
  // Waiting for the new text first makes sure that the comparison below comes after the second
  // read.
  await expect.element(row).toHaveTextContent('7 attempts')
  // Compared by identity: the row must keep its very stop, not get an equal one.
  expect(focus.current).toBe(stop)
})
