/*
 * Carries the Russian core texts itself and hands out the other namespaces by address, to be
 * fetched on request.
 */
import messages from '../../catalogues/core/ru.json'
import { type MessageCatalogue, namespaceLoader } from './catalogue.ts'

export default messages as MessageCatalogue

/**
 * The eager glob brings in only the addresses, not the texts.
 */
export const loadNamespace = namespaceLoader(
  import.meta.glob<string>('../../catalogues/*/ru.json', { query: '?url&no-inline', import: 'default', eager: true }),
)
