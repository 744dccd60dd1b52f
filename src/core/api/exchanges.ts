/**
 * How a feature describes its server calls: one interface, path template -> method -> `Exchange`.
 * The client derives its typed calls from it, the local server its handlers.
 */
export interface Exchange {
  path?: Record<string, string>
  query?: object
  headers?: object
  body?: unknown
  answer: unknown
}

export type Method = 'get' | 'post' | 'put' | 'patch' | 'delete'

type Optional<Name extends string, Value> =
  Partial<Value> extends Value ? { [K in Name]?: Value } : { [K in Name]: Value }

export type ParametersOf<E> = (E extends { path: infer P } ? { path: P } : { path?: never }) &
  (E extends { query: infer Q } ? Optional<'query', Q> : { query?: never }) &
  (E extends { headers: infer H } ? Optional<'header', H> : { header?: never })

// An operation without a body must say `requestBody?: never`, or every call would have to pass one.
type Operation<E> = {
  parameters: ParametersOf<E>
  responses: {
    200: { content: { 'application/json': E extends { answer: infer A } ? A : never } }
    default: { content: { 'application/json': unknown } }
  }
} & (E extends { body: infer B } ? { requestBody: { content: { 'application/json': B } } } : { requestBody?: never })

/** The `paths` type of the typed HTTP client for a set of exchanges. */
export type PathsOf<X> = { [P in keyof X]: { [M in keyof X[P]]: Operation<X[P][M]> } }
