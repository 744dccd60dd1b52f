import { serverText } from '#core/i18n/format.ts'
import { hasMessage, i18n, translateServer } from '#core/i18n/i18n.svelte.ts'
import type { ServerMessage } from '../../records.ts'

/** What the server says, in its own words when no catalogue knows it; empty rather than a bare key. */
export const textOf = ({ message_key, params }: ServerMessage): string =>
  hasMessage(message_key) ? translateServer(message_key, params) : (serverText(i18n.locale, params) ?? '')
