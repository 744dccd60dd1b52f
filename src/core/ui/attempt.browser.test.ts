import { createRawSnippet } from 'svelte'
import { expect, test } from 'vitest'
import { render } from 'vitest-browser-svelte'
import { ApiError, networkError } from '../api/errors.ts'
import { settled } from '../api/settled.ts'
import { connectivity } from '../app/connectivity.svelte.ts'
import { answerApi } from '../testing/api.ts'
import { Attempt } from './attempt.svelte.ts'
import Loaded from './Loaded.svelte'
import { Reading } from './reading.svelte.ts'

const own = { key: 'own.words' }
const unanswered = { key: 'error.unanswered' }
const refused = (status: number, code: string) => new ApiError({ status, code, messageKey: '' })

/** A switch as a screen shows it, and the server that keeps it. */
async function open() {
  answerApi({ 'GET /meta': {} })
  const server = { on: false }
  const reading = new Reading(async () => server.on)
  await reading.load()
  await render(Loaded, { reading, failure: '', children: createRawSnippet(() => ({ render: () => '<p></p>' })) })
  return { server, reading, attempt: new Attempt(() => own) }
}

test.each([
  { what: 'lost its answer', error: () => networkError(), on: true, says: unanswered },
  { what: 'a proxy answered for', error: () => refused(502, 'unexpected_response'), on: true, says: unanswered },
  { what: 'somebody else made before', error: () => refused(409, 'conflict'), on: true, says: own },
  { what: 'the server refused', error: () => refused(422, 'validation_failed'), on: false, says: own },
])('after a change that $what, the page shows what is so before it says anything', async ({ error, on, says }) => {
  const { server, reading, attempt } = await open()
  const done = await attempt.run(async () => {
    server.on = true
    throw error()
  })
  expect([done, attempt.failure, reading.value]).toEqual([false, says, on])
})

test('what was looked up after a lost answer is said in the words of the screen', async () => {
  const { attempt } = await open()
  await attempt.run(() => Promise.reject(Object.assign(networkError(), { lost: false })))
  expect(attempt.failure).toEqual(own)
})

test('while the server is away, what is on show waits to be read again', async () => {
  const { server, reading, attempt } = await open()
  await attempt.run(async () => {
    server.on = true
    dispatchEvent(new Event('offline'))
    throw networkError()
  })
  expect([attempt.failure, reading.value]).toEqual([unanswered, false])
  dispatchEvent(new Event('online'))
  await expect.poll(() => reading.value).toBe(true)
})

test.each([
  { what: 'done', found: true, says: undefined },
  { what: 'not done', found: undefined, says: own },
])('a change that an outage has cut off is looked up once the server is back, and was $what', async (each) => {
  const { attempt } = await open()
  const send = async () => {
    dispatchEvent(new Event('offline'))
    throw networkError()
  }
  const find = async () => {
    if (!connectivity.online) throw networkError()
    return each.found
  }
  const ended = attempt.run(() => settled(send, find))
  await expect.poll(() => connectivity.online).toBe(false)
  expect([attempt.busy, attempt.failure]).toEqual([true, undefined])
  dispatchEvent(new Event('online'))
  expect([await ended, attempt.failure]).toEqual([each.found === true, each.says])
})
