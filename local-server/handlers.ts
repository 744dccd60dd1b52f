import type { Hono } from 'hono'
import type { Method } from '#core/api/exchanges.ts'
import type { Session } from './accounts/state.ts'

/*
 * Adding a feature:
 *
 * 1. `local-server/<feature>/index.ts` exports a function that takes the household (`household.ts`: clock, hub,
 *    accounts) and answers a `Feature<FooExchanges>`. Its state lives in that function, so every server that is
 *    started begins afresh:
 *
 *      export function fooFeature({ hub, now }: Household): Feature<FooExchanges> {
 *        const foos = seedFoos()
 *        return {
 *          handlers: {
 *            '/foos/{id}': { get: ({ path }) => foos.get(path.id) ?? absent() },
 *          },
 *        }
 *      }
 *
 * 2. Add it to the list in `features.ts`. An exchange without handler, or one that answers otherwise, does not compile.
 *
 * Whoever asks must be signed in, and below `/admin/` be an administrator with a recent proof, unless the feature
 * lists the path as `open`. Tests ask without a socket: `openHousehold()` in `testing.ts`.
 */

/** One request, as a handler sees it. */
export interface Call<E = object> {
  path: E extends { path: infer P } ? P : Record<never, never>
  query: Query<E extends { query: infer Q } ? Extract<keyof Q, string> : never>
  /** Parsed JSON, or a `Blob` for raw uploads. */
  body: E extends { body: infer B } ? B : undefined
  headers: Headers
  /** Who is signed in; reading it refuses everybody else with 401. */
  session: Session
  /** The same for paths that are open: nothing for strangers. */
  visitor: Session | undefined
  /** The address of the server as the caller sees it, without a trailing slash. */
  root: string
  ip: string
  /** Headers to send with the answer. */
  reply: Headers
}

/** Typed reading of the address's query: `query.number('limit') ?? 60`. */
export interface Query<Name extends string> {
  text(name: Name): string | undefined
  number(name: Name): number | undefined
  list(name: Name): string[]
}

type Answer<E> = E extends { answer: infer A } ? A : never

/** Answers what the exchange describes, or a `Response` of its own making (pictures, streams, redirects). */
export type Handler<E> = (call: Call<E>) => Answer<E> | Response | Promise<Answer<E> | Response>

export type Handlers<Exchanges> = {
  [P in keyof Exchanges]: { [M in keyof Exchanges[P]]: Handler<Exchanges[P][M]> }
}

/** Commands of the control door by name; the argument is the JSON that a test sends. */
// biome-ignore lint/suspicious/noExplicitAny: each command names its own argument
export type Commands = Record<string, (argument: any) => unknown>

export interface Feature<Exchanges> {
  handlers: Handlers<Exchanges>
  /** Paths that also answer people who are not signed in. */
  open?: (keyof Exchanges)[]
  control?: Commands
  /** Files and streams below `<base>m/`, outside the API. */
  media?: Hono
}

export type AnyHandlers = Record<string, Partial<Record<Method, (call: Call<never>) => unknown>>>

/** A refusal on its way to the caller, who receives it as the error envelope. */
export class Refusal extends Error {
  readonly status: number
  readonly code: string
  readonly params: Record<string, unknown> | undefined
  readonly fields: FieldRefusals | undefined

  constructor(status: number, code: string, { params, fields }: RefusalDetails = {}) {
    super(`${status} ${code}`)
    this.status = status
    this.code = code
    this.params = params
    this.fields = fields
  }
}

/** JSON Pointer into the body -> code, with the parameters of its text where it has any. */
export type FieldRefusals = Record<string, string | { code: string; params: Record<string, unknown> }>

export interface RefusalDetails {
  params?: Record<string, unknown>
  fields?: FieldRefusals
}

/** `throw refuse(409, 'last_profile')` */
export const refuse = (status: number, code: string, details?: RefusalDetails): Refusal =>
  new Refusal(status, code, details)

/** `throw invalid({ '/email': 'taken' })` */
export const invalid = (fields: FieldRefusals): Refusal =>
  refuse(422, 'validation_failed', { params: { count: Object.keys(fields).length }, fields })

/** For lookups: `foos.get(id) ?? absent()`. */
export function absent(): never {
  throw refuse(404, 'not_found')
}

type Intersection<Union> = (Union extends unknown ? (each: Union) => void : never) extends (all: infer All) => void
  ? All
  : never
type ControlOf<Each> = Each extends { control?: infer Control } ? (unknown extends Control ? never : Control) : never
type AnyFeature = Omit<Feature<unknown>, 'open'> & { open?: string[] }

/** The features as one server. Two of them may answer different methods of one path. */
export function together<Each extends AnyFeature>(features: readonly Each[]) {
  const handlers: AnyHandlers = {}
  for (const [path, methods] of features.flatMap((each) => Object.entries(each.handlers as AnyHandlers))) {
    handlers[path] = { ...handlers[path], ...methods }
  }
  return {
    handlers,
    open: new Set(features.flatMap(({ open = [] }) => open)),
    media: features.flatMap(({ media = [] }) => media),
    /** What tests may do besides asking. */
    commands: Object.assign({}, ...features.map(({ control }) => control)) as Intersection<ControlOf<Each>>,
  }
}
