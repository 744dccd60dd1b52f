import { getContext, setContext } from 'svelte'

const KEY = Symbol('failure taker')

/** Says whether it has dealt with the failure. */
type Take = (error: unknown) => boolean

/** For a frame that deals itself with some of the failures to read what it holds. */
export const takeFailures = (take: Take): void => void setContext(KEY, take)

/** For whatever shows such a failure. */
export const inheritedFailureTaker = (): Take => getContext<Take | undefined>(KEY) ?? (() => false)
