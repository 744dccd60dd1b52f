import { isForeignResponse, probeFetch } from './server.ts'

/** One native application build that the server offers. */
export interface NativeAppBuild {
  platform: string
  url: string
  asset: string
  version: string
  size: number
  sha256: string
  min_os?: string
  signing_key_fingerprint?: string
}

export interface ServerMeta {
  instance_id: string
  version: string
  /** The web build that the server serves. */
  build: string
  api_version: string
  public_url?: string
  features: string[]
  updating: boolean
  native_apps: NativeAppBuild[]
}

class MetaStore {
  meta = $state.raw<ServerMeta>()
  /** Called with every newly read record. */
  onMeta: ((meta: ServerMeta) => void) | undefined
  /** Called with server answers, so that the server watch notices the code `updating` in them. */
  seen: ((response: Response) => void) | undefined
}

export const serverMeta = new MetaStore()

/** Reads the server's metadata; nothing for an answer that cannot be used. */
export async function fetchMeta(): Promise<ServerMeta | 'unreachable' | undefined> {
  let answer: Response
  try {
    answer = await probeFetch('/meta')
  } catch {
    return 'unreachable'
  }
  if (isForeignResponse(answer)) return 'unreachable'
  const body: Partial<ServerMeta> | undefined = answer.ok ? await answer.json().catch(() => undefined) : undefined
  if (typeof body?.instance_id !== 'string' || typeof body.version !== 'string') return
  const meta = { features: [], native_apps: [], updating: false, ...body } as unknown as ServerMeta
  serverMeta.meta = meta
  serverMeta.onMeta?.(meta)
  return meta
}
