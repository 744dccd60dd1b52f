import { withDeadline } from '../plain/deadline.ts'

/** Message key -> text. */
export type MessageCatalogue = Record<string, string>

/** What the core catalogue module of a locale holds. */
export interface CoreCatalogue {
  default: MessageCatalogue
  loadNamespace(namespace: string): Promise<MessageCatalogue> | undefined
}

/** Loads namespaces by the addresses of their files, `<folder>/<namespace>/<locale>.json`. */
export function namespaceLoader(files: Record<string, string>): CoreCatalogue['loadNamespace'] {
  const addresses = new Map(Object.entries(files).map(([file, address]) => [file.split('/').at(-2), address]))
  // Fetched, not imported: browsers remember a failed import and would never try it again.
  return (namespace) => {
    const address = addresses.get(namespace)
    if (!address || namespace === 'core') return
    return withDeadline(async (signal) => {
      const answer = await fetch(address, { signal })
      if (!answer.ok) throw new Error(`catalogue ${namespace}: HTTP ${answer.status}`)
      return (await answer.json()) as MessageCatalogue
    })
  }
}
