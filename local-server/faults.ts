import type { Socket } from 'node:net'
import { setTimeout as sleep } from 'node:timers/promises'
import { Refusal } from './handlers.ts'
import { refusalResponse } from './router.ts'

/** What a test makes of the requests to a path. */
export interface Fault {
  /** Below the base path, such as `/api/v1/me` or `/home`; `*` stands for anything. */
  path: string
  method?: string
  /** How many requests it meets; all of them when absent. */
  times?: number
  delay_ms?: number
  /**
   * `hang` never answers, `drop` breaks the connection before anything is done, and `lose` after it; `html` is a captive
   * portal, `redirect` leads to one, `bare` refuses without the error envelope. Without any the request goes through,
   * after the delay.
   */
  act?: 'hang' | 'drop' | 'lose' | 'html' | 'redirect' | 'bare' | 'outdated' | 'updating'
  /** Refuses with this status. */
  status?: number
  code?: string
  params?: Record<string, unknown>
  fields?: Record<string, string>
}

/** What everybody meets while the server is away. */
export const RESTARTING: Fault = { path: '*', act: 'drop' }

export interface Faults {
  add(fault: Fault): void
  clear(): void
  /** The fault a request runs into; counts it. */
  meet(method: string, path: string): Fault | undefined
}

const fits = (pattern: string, path: string): boolean =>
  new RegExp(`^${pattern.replace(/[^*\w/-]/g, '\\$&').replaceAll('*', '.*')}$`).test(path)

export function createFaults(): Faults {
  let faults: Fault[] = []
  const hits = (fault: Fault, method: string, path: string) =>
    (!fault.method || fault.method.toUpperCase() === method) && fits(fault.path, path)
  return {
    add: (fault) => void faults.push({ ...fault }),
    clear() {
      faults = []
    },
    meet(method, path) {
      const fault = faults.find((each) => each.times !== 0 && hits(each, method, path))
      if (fault?.times) fault.times--
      return fault
    },
  }
}

const PORTAL = '<!doctype html><title>Wi-Fi</title><p>Accept the terms to use this network.'

const refusals = {
  outdated: new Refusal(426, 'client_outdated'),
  updating: new Refusal(503, 'updating'),
}

/** The answer of a fault; nothing when the request goes on. `drop` breaks the caller's connection. */
export async function answerFault(fault: Fault, request: Request, drop: () => void): Promise<Response | undefined> {
  const { act, delay_ms = 0, status, code, params, fields } = fault
  // Only who asks for it before the end is told of it.
  const { signal } = request
  if (delay_ms > 0) await sleep(delay_ms)
  // On a slow line, what was called off has never arrived.
  if (signal.aborted) return new Promise<never>(() => {})
  if (act === 'drop') drop()
  if (act === 'drop' || act === 'hang') return new Promise<never>(() => {})
  if (act === 'html') return new Response(PORTAL, { headers: { 'Content-Type': 'text/html' } })
  if (act === 'redirect') return Response.redirect('http://portal.invalid/', 302)
  if (act === 'bare') return new Response('refused', { status: status ?? 502 })
  const refusal =
    act === 'outdated' || act === 'updating'
      ? refusals[act]
      : status
        ? new Refusal(status, code ?? (status === 429 ? 'rate_limited' : status >= 500 ? 'unavailable' : 'conflict'), {
            ...(params && { params }),
            ...(fields && { fields }),
          })
        : undefined
  return refusal && refusalResponse(refusal, request.headers.get('X-Request-Id') ?? '')
}

/** The answer to what was done breaks off. Without its first letter a browser would send the request again by itself. */
export function loseAnswer(connection: Socket): Promise<never> {
  connection.end('H')
  return new Promise<never>(() => {})
}
