import type { DeviceExchanges, SignInExchanges } from '#accounts/exchanges.ts'
import type { CoreExchanges } from '#core/api/core-exchanges.ts'
import type { ParametersOf } from '#core/api/exchanges.ts'
import type { DiscoverExchanges } from '#discover/exchanges.ts'
import type { HomeExchanges, LibraryExchanges, SearchExchanges } from '#library/exchanges.ts'
import type { OfflineExchanges } from '#offline/exchanges.ts'
import type { PlaybackExchanges } from '#playback/exchanges.ts'
import { apiRequest } from './requests.ts'

type Exchanges = CoreExchanges &
  SignInExchanges &
  DeviceExchanges &
  LibraryExchanges &
  HomeExchanges &
  SearchExchanges &
  DiscoverExchanges &
  PlaybackExchanges &
  OfflineExchanges

/** Method and path template, as `GET /items/{item_id}`. */
export type CallName = { [P in keyof Exchanges]: `${Uppercase<keyof Exchanges[P] & string>} ${P}` }[keyof Exchanges]

type ExchangeOf<Name> = Name extends `${infer M} ${infer P extends keyof Exchanges}`
  ? Exchanges[P][Lowercase<M> & keyof Exchanges[P]]
  : never

type Options<E> = ParametersOf<E> & (E extends { body: infer B } ? { body: B } : { body?: never })

/** What a call carries; nothing need be given where nothing is asked for. */
export type Given<Name> =
  Partial<Options<ExchangeOf<Name>>> extends Options<ExchangeOf<Name>>
    ? [options?: Options<ExchangeOf<Name>>]
    : [options: Options<ExchangeOf<Name>>]

export type AnswerOf<Name> = ExchangeOf<Name> extends { answer: infer A } ? A : never

/** A refusal has another body: ask `ok` first. */
export interface Answer<Name> extends Response {
  json(): Promise<AnswerOf<Name>>
}

interface Values {
  path?: Record<string, string>
  query?: object
  body?: unknown
}

/** The template with its values, and the query. */
function addressOf(template: string, { path = {}, query = {} }: Values): string {
  const search = new URLSearchParams()
  for (const [name, value] of Object.entries(query)) {
    for (const each of ([] as unknown[]).concat(value ?? [])) search.append(name, String(each))
  }
  const filled = template.replace(/\{(\w+)\}/g, (_, name) => encodeURIComponent(path[name] ?? ''))
  return `${filled}?${search}`.replace(/\?$/, '')
}

/** Asks the server of this root. Every answer resolves, whatever its status; silence and answers of others reject. */
export function callServer<Name extends CallName>(
  root: string,
  name: Name,
  ...given: Given<Name>
): Promise<Answer<Name>> {
  const [values = {}] = given as [Values?]
  const [method, template = ''] = name.split(' ')
  return apiRequest(root, addressOf(template, values), method, values.body)
}

/** For calls whose failure is an outcome like any other. */
export const tryCall = <Name extends CallName>(root: string, name: Name, ...given: Given<Name>) =>
  callServer(root, name, ...given).catch(() => undefined)
