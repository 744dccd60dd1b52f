import type { UpdateCandidate, Updater } from '../updater.ts'
import type { MacosBridge } from './bridge.ts'

interface Build {
  url: string
  size: number
}

interface Checked {
  candidate?: { version: string; update: Build; install: Build } | null
  in_place: boolean
}

export function macosUpdater({ invoke, listen }: MacosBridge): Updater {
  let verified: UpdateCandidate | undefined

  /** Can be ended before it has begun. */
  function subscribe<Payload>(event: string, callback: (payload: Payload) => void): () => void {
    const begun = listen(event, callback).catch((error) => console.error('update events', error))
    return () => void begun.then((stop) => stop?.())
  }

  return {
    async check() {
      const { candidate, in_place: inPlace } = await invoke<Checked>('update_check')
      const build = inPlace ? candidate?.update : candidate?.install
      verified =
        candidate && build ? { version: candidate.version, url: build.url, size: build.size, inPlace } : undefined
      return verified
    },
    async apply(url) {
      if (verified?.url !== url) throw new Error('update: no verified candidate for this URL')
      if (!verified.inPlace) return invoke('open_url', { url })
      await invoke('update_download')
      await invoke('update_apply')
    },
    onProgress: (callback) => subscribe('update://progress', callback),
    onUndone: (callback) => subscribe('update://undone', callback),
  }
}
