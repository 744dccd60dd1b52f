import type { SavedServer } from '../platform.ts'

/** The id of a shell's only server, which says nothing about who answers there. */
export const ONLY_SERVER = 'current'

export const trimSlashes = (address: string): string => address.replace(/\/+$/, '')

export const rootOf = ({ origin, path }: SavedServer): string => origin + trimSlashes(path)

export const hostOf = (root: string): string => new URL(root).host

/** The record of the server in use at that address. */
export function serverAt(address: string, id: string, name = hostOf(address)): SavedServer {
  const { origin, pathname } = new URL(address)
  return { id, origin, path: trimSlashes(pathname), name, current: true }
}
