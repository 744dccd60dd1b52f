import { connectivity } from '../app/connectivity.svelte.ts'
import { fetchMeta, serverMeta } from '../app/meta.svelte.ts'
import { viewer } from '../app/viewer.svelte.ts'
import { mountBar } from './bars.ts'
import { watchMovedPasskeys } from './moved-passkeys.svelte.ts'
import { recordNativeApps } from './native-apps.svelte.ts'
import ServerUpdating from './ServerUpdating.svelte'
import { serverUpdate } from './server-update.svelte.ts'

export const IDLE_MS = 60_000
export const UPDATING_MS = 10_000

let running = false
let mounted = false
let timer: ReturnType<typeof setTimeout> | undefined

function setUpdating(updating: boolean): void {
  serverUpdate.updating = running && updating
  if (!serverUpdate.updating || mounted) return
  mounted = true
  mountBar(ServerUpdating, {})
}

function schedule(): void {
  clearTimeout(timer)
  if (running) timer = setTimeout(read, serverUpdate.updating ? UPDATING_MS : IDLE_MS)
}

/** Reads the server's metadata now; the next reading counts from here. */
export async function read(): Promise<void> {
  const { signIn } = viewer
  const meta = connectivity.online ? await fetchMeta() : undefined
  if (typeof meta === 'object') {
    setUpdating(meta.updating === true)
    recordNativeApps(signIn, meta.native_apps)
  } else {
    recordNativeApps(signIn, null)
  }
  schedule()
}

/** A refusal may be the first to say that the server is updating. */
async function inspect(answer: Response): Promise<void> {
  const body = await answer.json().catch(() => undefined)
  if (body?.code !== 'updating') return
  setUpdating(true)
  schedule()
}

/** Follows the server's own updates and the native apps it offers, as long as somebody is signed in. */
export function startServerWatch(): () => void {
  running = true
  serverMeta.seen = inspect
  const undo = [
    connectivity.onRecovery(() => {
      setUpdating(serverMeta.meta?.updating === true)
      schedule()
    }),
    watchMovedPasskeys(),
  ]
  void read()
  return () => {
    for (const each of undo) each()
    running = false
    clearTimeout(timer)
    serverMeta.seen = undefined
    setUpdating(false)
  }
}
