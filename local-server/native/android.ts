/*
 * Answers the commands of an Android shell from memory, over one drive that storage and downloads
 * share, so a finished download can be read through `OrvanStorage` at once. `storage`, `folders`,
 * `downloads` and the sign-in each supply a table of handlers, which `createAndroid` merges into
 * one. What happens after a command has answered, such as the progress of a download, goes out
 * through `emit`.
 */
import type { AndroidBridge } from '#core/platform/android/bridge.ts'
import type { DownloadJob } from '#core/platform/storage/contract.ts'
import { createSignIn } from './android-sign-in.ts'
import { adoptFile, createPicker, Drive, driveOf, sha256Of } from './drive.ts'
import { fetchFile } from './fetch-file.ts'
import { APP_VERSION, createHost, type HostCommands, HostRefusal, NEW_VERSION } from './host.ts'

const LIMIT = 4_194_304

function within(length: number): number {
  if (length > LIMIT) throw new HostRefusal('E2BIG', 'more than 4 MiB in one call')
  return length
}

function decoded(data: string): Buffer {
  // The limit counts decoded bytes, so the text itself may be a third longer.
  const bytes = Buffer.from(data, 'base64')
  within(bytes.length)
  return bytes
}

function storage(locations: Drive[], picker: ReturnType<typeof createPicker>, emit: Emit): HostCommands {
  const at = (id: string) => driveOf(locations, id)
  // An unknown location throws in `at`, but a missing file only leaves `size` or `data` undefined.
  // `readAt` also turns an empty result into undefined, so reading at or past the end looks the
  // same as no file.
  return {
    'OrvanStorage.locations': () => ({
      locations: locations.map(({ id, name }) => ({ id, kind: 'internal', label: name, removable: false })),
    }),
    'OrvanStorage.free': ({ location }) => ({ free: at(location).free, total: at(location).total }),
    'OrvanStorage.size': ({ location, name }) => ({ size: at(location).read(name)?.length }),
    'OrvanStorage.writeAt': ({ location, name, offset, data }) => at(location).writeAt(name, offset, decoded(data)),
    'OrvanStorage.readAt': ({ location, name, offset, length }) => ({
      data: at(location).read(name, offset, within(length))?.toString('base64') || undefined,
    }),
    'OrvanStorage.remove': ({ location, name }) => at(location).remove(name),
    'OrvanStorage.adopt'({ location, name, root, path, sha256 }) {
      // The file is copied only when its digest matches; otherwise the digest that was found goes
      // back with `ok` false. Progress carries the name so that a listener can tell which file it
      // belongs to.
      const found = adoptFile([picker.folder(root), path], [at(location), name], sha256, (progress) =>
        emit('OrvanStorage.adoptProgress', { name, ...progress }),
      )
      return { ok: found === sha256, sha256: found }
    },
    'OrvanStorage.setMusicIndex': () => {},
  }
}

function folders({ pick, folder }: ReturnType<typeof createPicker>): HostCommands {
  return {
    'OrvanFiles.pick'() {
      // A cancelled pick answers an empty object. `folder` finds only what was picked before, so
      // other ids are refused.
      const picked = pick()
      return picked ? { root: { id: picked.id, name: picked.name, maxFileSize: picked.maxFileSize } } : {}
    },
    'OrvanFiles.stat': ({ root, path }) => ({ size: folder(root).read(path)?.length }),
    'OrvanFiles.list': ({ root, path }) => ({ entries: folder(root).list(path) }),
    'OrvanFiles.read': ({ root, path, offset, length }) => ({
      data: folder(root).read(path, offset, within(length))?.toString('base64'),
    }),
    'OrvanFiles.write'({ root, path, append, data }) {
      // Appending writes at the present end: 100 bytes in place mean offset 100, and a missing
      // file starts at 0. Without `append` the old contents go first, so shorter data leaves no
      // tail behind.
      if (append) folder(root).writeAt(path, folder(root).read(path)?.length ?? 0, decoded(data))
      else folder(root).replace(path, decoded(data))
    },
    'OrvanFiles.rename': ({ root, from, to }) => folder(root).rename(from, to),
    'OrvanFiles.remove': ({ root, path }) => folder(root).remove(path),
    'OrvanFiles.free': ({ root }) => ({ free: folder(root).free }),
  }
}

type Emit = (event: string, payload: unknown) => void
type Order = DownloadJob & { location: string; name: string; offset: number }

function downloads(locations: Drive[], emit: Emit): HostCommands {
  const running = new Map<string, { job: DownloadJob; stop: AbortController }>()

  async function transfer({ key, url, name, offset, sha256 }: Order, drive: Drive, signal: AbortSignal) {
    const onProgress = (bytes: number, size: number) => emit('OrvanDownloads.progress', { key, bytes, size })
    const { stored, size, contentType, failure } = await fetchFile({ url, drive, name, offset, signal, onProgress })
    if (failure?.status === 403 || failure?.status === 410) return { outcome: 'gone', status: failure.status }
    if (failure) {
      // The reason given to `cancel` comes first. Without one, the text is searched for the words
      // that `Drive` uses when it is full.
      const reason = signal.reason ?? (failure.text.includes('no space') ? 'no_space' : 'network')
      return { outcome: 'paused', bytes: stored, reason, ...(size > 0 && { size }) }
    }
    // The digest covers the whole stored file, since an order may begin at an offset.
    const found = sha256Of(drive.read(name) ?? Buffer.alloc(0))
    if (!sha256 || found === sha256) return { outcome: 'ready', size: stored, sha256: found, contentType }
    // Bytes that fail the check must not stay, or a later order could continue after them.
    drive.remove(name)
    return { outcome: 'integrity' }
  }

  return {
    'OrvanDownloads.start'(order: Order) {
      const { key, url, requestedAt, wifiOnly, sha256, location } = order
      if (running.has(key)) return
      const drive = driveOf(locations, location)
      const stop = new AbortController()
      running.set(key, { job: { key, url, requestedAt, wifiOnly, sha256 }, stop })
      void transfer(order, drive, stop.signal).then((outcome) => {
        // The key is freed before the event goes out, so a listener may start the same download
        // again at once; `start` ignores a key that is still listed.
        running.delete(key)
        emit('OrvanDownloads.finished', { key, ...outcome })
      })
    },
    'OrvanDownloads.cancel': ({ key, reason }) => running.get(key)?.stop.abort(reason),
    'OrvanDownloads.running': () => ({ jobs: [...running.values()].map(({ job }) => job) }),
  }
}

export type AndroidHost = ReturnType<typeof createAndroid>

/** Stands in for the Android app. Commands and events are named `Plugin.method`. */
export function createAndroid() {
  const { host, serving } = createHost()
  const drive = new Drive('internal', 'Internal storage')
  const picker = createPicker()
  const signIn = createSignIn()
  const secrets = new Map<string, string>()
  let update: { version: string; url: string } | undefined

  const serve = serving({
    ...storage([drive], picker, host.emit),
    ...folders(picker),
    ...downloads([drive], host.emit),
    ...signIn.commands,
    'OrvanSecrets.get': ({ name }) => ({ value: secrets.get(name) }),
    'OrvanSecrets.set': ({ name, value }) => void secrets.set(name, value),
    'OrvanSecrets.delete': ({ name }) => void secrets.delete(name),
    'OrvanUpdate.check': () => update ?? {},
    'OrvanUpdate.install': () => {},
    'OrvanUpdate.info': () => ({ version: APP_VERSION, selfUpdate: true }),
    'OrvanNetwork.status': () => ({ type: host.network }),
  })
  host.onEvent((event, payload) => {
    // Sent on under the name that listeners of the plugin use. That name does not match here, so
    // the event does not go round.
    if (event === 'network') host.emit('OrvanNetwork.change', payload)
  })

  const ask = async (name: string, options: Record<string, unknown>) => (await serve(name, options)) ?? {}

  /** For tests without a page. */
  const bridge: AndroidBridge = {
    // Spreading turns missing options into an empty object, which the handlers can take apart.
    call: (plugin, method, options) => ask(`${plugin}.${method}`, { ...options }) as Promise<never>,
    listen: async (plugin, name, callback) =>
      host.onEvent((event, payload) => event === `${plugin}.${name}` && callback(payload as never)),
  }

  return Object.assign(host, {
    kind: 'android' as const,
    ask,
    bridge,
    drive,
    secrets,
    stick: picker.stick,
    picks: picker.picks,
    keep: signIn.keep,
    offerUpdate(version = NEW_VERSION) {
      // Until this is set, `OrvanUpdate.check` answers an empty object.
      update = { version, url: `https://updates.orvan.test/orvan-${version}.apk` }
    },
  })
}
