import { translate } from '#core/i18n/i18n.svelte.ts'
import { formatters } from '#core/ui/formatters.ts'

/** The text of a value, from its table of keys. One that only a newer server knows shows as it comes. */
export const wordFor = <Value extends string>(keys: Record<Value, string>, value: Value): string =>
  Object.hasOwn(keys, value) ? translate(keys[value]) : value

/** Never in the future, although the server's clock may be ahead. */
export const ago = (time: string | undefined): string =>
  time ? formatters().relative(Math.min(Date.parse(time), Date.now())) : ''
