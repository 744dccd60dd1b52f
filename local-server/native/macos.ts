/*
 * Answers the commands of the macOS bridge from memory: drives, picked folders, downloads, saved
 * servers, secrets and updates. `createMacos` merges the command tables into one `serve`, which
 * records and dispatches the calls; `ask` wraps it and brings answers and refusals into the form
 * that the page expects. Storage, folders and downloads work on the same `locations` array, so a
 * drive that is added or forgotten counts for all of them at once. Slow work reports through
 * `emit`, not through the answer of its command.
 */
import type { MacosGlobal } from '#core/platform/macos/bridge.ts'
import { serverAt } from '#core/platform/native/roots.ts'
import type { SavedServer } from '#core/platform/platform.ts'
import { adoptFile, createPicker, Drive, driveOf, sha256Of } from './drive.ts'
import { fetchFile } from './fetch-file.ts'
import { APP_VERSION, createHost, type HostCommands, HostRefusal, type KeptServer, NEW_VERSION } from './host.ts'

const LIMIT = 8_388_608

type Emit = (event: string, payload: unknown) => void

/**
 * Returns the length so that it can wrap an argument in place. Exactly 8 * 1024 * 1024 bytes still
 * pass; one more is refused.
 */
function within(length: number): number {
  if (length > LIMIT) throw new HostRefusal('too_large', 'more than 8 MiB in one call')
  return length
}

function found(bytes: Buffer | undefined, name: string): Buffer {
  if (!bytes) throw new HostRefusal('not_found', name)
  return bytes
}

function storage(locations: Drive[], additions: Drive[]): HostCommands {
  const at = (id: string) => driveOf(locations, id)
  const recordOf = (drive: Drive) => {
    const { id, name: label, mounted } = drive
    // The first location is the built-in drive by position, so nothing may be put before it in the
    // array.
    const removable = drive !== locations[0]
    return { id, kind: removable ? 'external' : 'internal', label, removable, mounted }
  }
  return {
    storage_locations: () => locations.map(recordOf),
    // Takes the next prepared drive from the queue. With an empty queue nothing is added, and the
    // page gets null.
    storage_add() {
      const added = additions.shift()
      if (added) locations.push(added)
      return added && recordOf(added)
    },
    storage_forget: ({ id }) => void locations.splice(locations.indexOf(at(id)), 1),
    location_free: ({ id }) => [at(id).free, at(id).total],
    file_len: ({ location, name }) => at(location).read(name)?.length,
    // In a raw call the fields come from the headers, where an offset may be text; hence `Number`.
    part_write: ({ location, name, offset, bytes }) => at(location).writeAt(name, Number(offset), bytes),
    // A missing file reads as zero bytes here, whereas `files_read` refuses with `not_found`.
    part_read: ({ location, name, offset, length }) =>
      at(location).read(name, offset, within(length)) ?? Buffer.alloc(0),
    part_remove: ({ location, name }) => at(location).remove(name),
    file_hash({ location, name }) {
      const bytes = at(location).read(name)
      return bytes && sha256Of(bytes)
    },
    // The path belongs to the file route of the shell's server. Existence is checked first, so a
    // missing file is refused here rather than by a 404 in the media element.
    file_url({ location, name }) {
      found(at(location).read(name), name)
      return `/host/files/${location}/${encodeURIComponent(name)}`
    },
  }
}

function folders(locations: Drive[], { pick, folder }: ReturnType<typeof createPicker>, emit: Emit): HostCommands {
  return {
    pick_folder() {
      const picked = pick()
      return picked && { token: picked.id, name: picked.name, free: picked.free }
    },
    files_stat: ({ token, path }) => folder(token).read(path)?.length,
    files_list: ({ token, path }) => folder(token).list(path),
    files_read: ({ token, path, offset, length }) => found(folder(token).read(path, offset, within(length)), path),
    // Only a missing offset replaces the whole file. Offset 0 is a write at the start, which is
    // why the test is against `undefined` and not for a falsy value.
    files_write({ token, path, offset, bytes }) {
      if (offset === undefined) folder(token).replace(path, bytes)
      else folder(token).writeAt(path, Number(offset), bytes)
    },
    files_rename: ({ token, from, to }) => folder(token).rename(from, to),
    files_remove: ({ token, path }) => folder(token).remove(path),
    // The digest that comes back decides: none means that the source is not there, another than
    // the expected one is an integrity refusal. Progress goes out under the target's name as key.
    adopt({ token, path, location, name, sha256 }) {
      const digest = adoptFile([folder(token), path], [driveOf(locations, location), name], sha256, (progress) =>
        emit('adopt://progress', { key: name, ...progress }),
      )
      if (!digest) throw new HostRefusal('not_found', path)
      if (digest !== sha256) throw new HostRefusal('integrity', `${path} has sha256 ${digest}`)
    },
  }
}

function downloads(locations: Drive[], emit: Emit): HostCommands {
  /** A transfer that has stopped stays known until it is done or cancelled. */
  const known = new Map<string, { url: string; stop?: AbortController }>()
  return {
    download_start({ job: { key, url, location, name, offset, if_range: ifRange } }) {
      // `stop` exists only while a transfer runs. A second start of a running key is ignored; a
      // paused or failed one has lost its `stop` and may start again.
      if (known.get(key)?.stop) return
      const drive = driveOf(locations, location)
      const stop = new AbortController()
      const { signal } = stop
      const tell = (kind: string, facts?: object) => emit('download://event', { key, kind, ...facts })
      known.set(key, { url, stop })
      // Not awaited, so the command answers at once and the outcome arrives as an event. No catch
      // is needed for a failed transfer, since `fetchFile` resolves with `failure`.
      void fetchFile({
        url,
        drive,
        name,
        offset,
        ifRange,
        signal,
        onRestart: () => tell('restarted'),
        onProgress: (stored, size) => tell('progress', { bytes: stored, stored, size }),
      }).then(({ stored, failure }) => {
        // After a cancel the key is already gone, and setting it again would bring the transfer
        // back into the resume list. Otherwise a failure keeps the URL but drops the controller.
        if (failure && known.has(key)) known.set(key, { url })
        else known.delete(key)
        if (!failure) tell('done', { stored })
        else if (signal.aborted) tell('paused', { stored })
        else tell('failed', { reason: failure.text, status: failure.status })
      })
    },
    // Only aborts; the entry changes to stopped when `fetchFile` has settled.
    download_pause: ({ key }) => known.get(key)?.stop?.abort(),
    // Starts nothing itself: it lists what is known, running transfers included, with the URL of
    // each.
    download_resume_all: () => [...known].map(([key, { url }]) => ({ key, url })),
    download_cancel({ key }) {
      known.get(key)?.stop?.abort()
      known.delete(key)
    },
  }
}

/**
 * `satisfies` keeps the exact command names and types, which lets `keep` call these functions
 * directly. The `current` flag is worked out on every listing from the one selected id, so two
 * servers can't both carry it.
 */
function createServers() {
  const saved = new Map<string, SavedServer>()
  let current: string | undefined
  const list = () => [...saved.values()].map((server) => ({ ...server, current: server.id === current }))
  const commands = {
    servers_list: list,
    server_save: ({ id, url, name }) => void saved.set(id, serverAt(url, id, name)),
    server_select({ id }) {
      if (!saved.has(id)) throw new HostRefusal('not_found', `no server ${id}`)
      current = id
      return saved.get(id)
    },
    server_remove: ({ id }) => void saved.delete(id),
  } satisfies HostCommands
  return commands
}

export type MacosHost = ReturnType<typeof createMacos>

/** Stands in for the macOS app. */
export function createMacos() {
  const { host, serving } = createHost()
  const drive = new Drive('internal', 'This Mac')
  const locations = [drive]
  /** What the user chooses when asked for another location; nothing is a cancel. */
  const additions: Drive[] = []
  const picker = createPicker()
  const servers = createServers()
  const secrets = new Map<string, string>()
  const habits = { bytesAsNumbers: false }
  let update: { candidate?: object; in_place: boolean } = { in_place: true }

  const serve = serving({
    ...storage(locations, additions),
    ...folders(locations, picker, host.emit),
    ...downloads(locations, host.emit),
    ...servers,
    // Commands with an empty body still matter to tests, because `serving` records each call
    // before it runs.
    app_info: () => ({ version: APP_VERSION }),
    started: () => {},
    secret_get: ({ name }) => secrets.get(name),
    secret_set: ({ name, value }) => void secrets.set(name, value),
    secret_delete: ({ name }) => void secrets.delete(name),
    // Reads the variable at the time of the call, so an `offerUpdate` made later is seen by the
    // next check.
    update_check: () => update,
    update_download: () => host.emit('update://progress', { share: 1 }),
    update_apply: () => {},
    open_url: () => {},
  })

  /** A raw body comes as `bytes`. Refusals are texts. */
  async function ask(name: string, options: Record<string, unknown>): Promise<unknown> {
    try {
      // Checked before `serve`, so a body that is too large never appears among the recorded
      // calls.
      if (options.bytes instanceof Uint8Array) within(options.bytes.length)
      const answer = (await serve(name, options)) ?? null
      if (!(answer instanceof Uint8Array)) return answer
      // The copy matters: a Buffer may be a view into a larger shared ArrayBuffer, and its
      // `buffer` would then hold foreign bytes too.
      return habits.bytesAsNumbers ? [...answer] : new Uint8Array(answer).buffer
    } catch (error) {
      if (!(error instanceof HostRefusal)) throw String(error)
      // The page gets code and message in one text, such as `not_found: no server 7`.
      throw `${error.code === 'ENOSPC' ? 'no_space' : error.code}: ${error.message}`
    }
  }

  /** For tests without a page. */
  const bridge: MacosGlobal = {
    invoke: (command, args) => ask(command, { ...args }),
    invokeRaw: (command, bytes, headers) => ask(command, { ...headers, bytes }),
    listen: async (name, callback) => host.onEvent((event, payload) => event === name && callback(payload as never)),
  }

  return Object.assign(host, {
    kind: 'macos' as const,
    ask,
    bridge,
    drive,
    locations,
    additions,
    secrets,
    habits,
    stick: picker.stick,
    picks: picker.picks,
    // Saving comes first, as selecting an unknown id is refused. Of the tokens only the refresh
    // token is kept, under `refresh:` and the server's id.
    keep({ root, id, tokens }: KeptServer) {
      servers.server_save({ id, url: root })
      servers.server_select({ id })
      if (tokens) secrets.set(`refresh:${id}`, tokens.refresh_token)
    },
    offerUpdate(version = NEW_VERSION, in_place = true) {
      const file = (type: string) => ({ url: `https://updates.orvan.test/orvan-${version}.${type}`, size: 9_000_000 })
      update = { candidate: { version, update: file('tar.gz'), install: file('dmg') }, in_place }
    },
  })
}
