import { vi } from 'vitest'
import { API_PREFIX, serverBase } from '../app/server.ts'
import { traffic } from './traffic.ts'

export interface Sent {
  /** Method and path, as in `POST /me/step-up`. */
  call: string
  body: unknown
  headers: Headers
}

type Answer = object | undefined | ((sent: Sent) => unknown)

/** An answer that refuses, in the server's envelope. */
export const refusal = (status: number, code: string, params: object = {}): Response =>
  Response.json({ code, message_key: `error.${code}`, request_id: 'test', params }, { status })

/**
 * Answers the page's API requests by `METHOD /path`; what the table lacks is not found. Responses go
 * out as they are, other values as JSON. Answers the list of what was sent.
 */
export function answerApi(answers: Record<string, Answer>): Sent[] {
  const sent: Sent[] = []
  const real = globalThis.fetch
  const api = serverBase() + API_PREFIX
  vi.spyOn(globalThis, 'fetch').mockImplementation(async (input, init) => {
    const request = new Request(input, init)
    if (!request.url.startsWith(api)) return real(input, init)
    traffic.underWay++
    const text = await request
      .clone()
      .text()
      .finally(() => traffic.underWay--)
    const now: Sent = {
      call: `${request.method} ${request.url.slice(api.length)}`,
      body: text.startsWith('{') ? JSON.parse(text) : text || undefined,
      headers: request.headers,
    }
    sent.push(now)
    traffic.steps++
    if (!(now.call in answers)) return refusal(404, 'not_found')
    const answer = answers[now.call]
    const value = typeof answer === 'function' ? await answer(now) : answer
    traffic.steps++
    if (value instanceof Response) return value.clone()
    return value === undefined ? new Response(null, { status: 204 }) : Response.json(value)
  })
  return sent
}
