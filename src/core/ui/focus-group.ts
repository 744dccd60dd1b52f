import { getContext, setContext } from 'svelte'

const KEY = Symbol('focus group')

/** The controls inside a component belong to its TV focus group unless they name another one. */
export const provideFocusGroup = (group: () => string): void => void setContext(KEY, group)

export const inheritedFocusGroup = (): string => getContext<(() => string) | undefined>(KEY)?.() ?? 'main'
