import type { Params } from '../dictionary.ts'
import type { ScreenHost } from '../host.ts'
import type { Scope } from '../scope.ts'
import type { AnswerOf, CallName, Given } from '../server/calls.ts'
import type { BrowseKey } from './texts.ts'

export interface BrowseHost extends ScreenHost {
  /** The root of the API. */
  api: string
  locale: string
  /** A text of this module; `t` gives those of the start script. */
  text(key: BrowseKey, params?: Params): string
}

/** What a screen, or a part of one that is drawn anew by itself, works with. */
export interface BrowseContext extends Scope {
  main: HTMLElement
  host: BrowseHost
  /** Of the title in the address; empty on other routes. */
  id: string
}

/** An answer of the server that is not the one asked for. */
export class Refusal {
  constructor(readonly status: number) {}
}

export async function getJson<Name extends CallName>(
  host: ScreenHost,
  name: Name,
  ...given: Given<Name>
): Promise<AnswerOf<Name>> {
  const answer = await host.call(name, ...given)
  if (!answer.ok) throw new Refusal(answer.status)
  return answer.json()
}
