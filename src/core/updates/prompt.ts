import { isBusy, registerBusy } from '../app/busy.ts'
import { fetchMeta, type ServerMeta, serverMeta } from '../app/meta.svelte.ts'
import { reloadPage } from '../app/reload.ts'
import { BUILD, workerAddress } from '../app/server.ts'
import { openVideo } from '../app/video.svelte.ts'
import { onSeen } from '../plain/on-seen.ts'
import { perTab } from '../plain/storage.ts'
import { shellKind } from '../platform/native-shell.ts'
import { isTextEntry } from '../tv/fields.ts'
import { mountBar } from './bars.ts'
import { deferUntilIdle, isNewerBuild, mayAutoReload } from './rules.ts'
import UpdatePrompt from './UpdatePrompt.svelte'
import { type UpdateKind, updatePrompt } from './update-prompt.svelte.ts'
import { type WorkerWatch, watchWorker } from './worker-watch.ts'

const WORKER_CHECK_MS = 30 * 60_000
const IDLE_CHECK_MS = 2000
const IDLE_WAIT_MS = 120_000

registerBusy(() => openVideo.itemId !== undefined)

let worker: WorkerWatch | undefined
let installNative: (() => Promise<unknown>) | undefined
let mounted = false

const offer = deferUntilIdle(isBusy, (on) => {
  updatePrompt.shown = on
})

function raiseUpdate(kind: UpdateKind): void {
  if (updatePrompt.blocking) return
  updatePrompt.kind = kind
  if (!mounted) {
    mounted = true
    mountBar(UpdatePrompt, { onaccept: reloadForUpdate, onlater: putOff })
  }
  offer(!updatePrompt.blocking)
  if (!updatePrompt.blocking) return
  updatePrompt.shown = true
  if (!shellKind) reloadWhenIdle()
}

/** The server's build when the user said "later": the next reading must not ask again. */
let declined: string | undefined

function putOff(): void {
  declined = serverMeta.meta?.build
  offer(false)
  updatePrompt.kind = undefined
}

function reloadForUpdate(): void {
  if (shellKind && installNative) installNative().catch((error) => console.error('update', error))
  else if (worker) worker.apply(reloadPage)
  else reloadPage()
}

const typedInto = new WeakSet<EventTarget>()
addEventListener('input', ({ target }) => target && typedInto.add(target), { capture: true })

/** The page holds a text that a reload would throw away, also when the focus has gone on to the button below it. */
const isTyping = (): boolean =>
  [...document.querySelectorAll<HTMLInputElement>('input, textarea')].some(
    (field) => isTextEntry(field) && field.value !== '' && (typedInto.has(field) || field === document.activeElement),
  )

function reloadWhenIdle(): void {
  const end = Date.now() + IDLE_WAIT_MS
  const timer = setInterval(() => {
    const busy = isBusy() || isTyping()
    if (busy && Date.now() < end) return
    clearInterval(timer)
    if (!busy && mayAutoReload(perTab, Date.now())) reloadForUpdate()
  }, IDLE_CHECK_MS)
}

/** The server refuses this build. */
export const outdated = (): void => raiseUpdate('outdated')

/** A newer build has written the data on this device. */
export const schemaTooNew = (): void => raiseUpdate('schema')

/** The native app can be updated; `install` does it. */
export function nativeAvailable(install: () => Promise<unknown>): void {
  installNative = install
  raiseUpdate('native')
}

function compareBuild(meta: ServerMeta): void {
  if (meta.build !== declined && isNewerBuild(meta, BUILD)) raiseUpdate('ready')
}

/** The server has another build, and a file of this one is gone. Whoever presses for that is asked again after "later". */
export function filesGone(meta: ServerMeta): void {
  if (navigator.userActivation?.isActive) declined = undefined
  compareBuild(meta)
}

async function workerReady(): Promise<void> {
  const meta = await fetchMeta()
  // A page that came from the network already runs what the waiting worker brings.
  if (typeof meta === 'object' && meta.build === BUILD) return
  raiseUpdate('ready')
}

async function startWorker(): Promise<boolean> {
  // Browsers offer it only on secure addresses.
  if (!('serviceWorker' in navigator)) return false
  const container = navigator.serviceWorker
  try {
    const registration = await container.register(workerAddress())
    worker = watchWorker(container, registration, workerReady)
    const check = () => void registration.update().catch(() => {})
    setInterval(check, WORKER_CHECK_MS)
    onSeen(check)
    return true
  } catch (error) {
    console.error('background worker', error)
    return false
  }
}

let started = false

/** Installs the background worker and watches for new builds, once per page. A native shell brings its own. */
export async function startUpdates(): Promise<void> {
  if (started || shellKind) return
  started = true
  if (await startWorker()) return
  serverMeta.onMeta = compareBuild
  if (serverMeta.meta) compareBuild(serverMeta.meta)
}
