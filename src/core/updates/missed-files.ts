import { fetchMeta } from '../app/meta.svelte.ts'
import { reloadPage } from '../app/reload.ts'
import { BUILD } from '../app/server.ts'
import { perTab } from '../plain/storage.ts'
import { shellKind } from '../platform/native-shell.ts'
import { onMissed } from '../shell/fetch-ahead.ts'
import { isNewerBuild, mayAutoReload } from './rules.ts'

let looking = false

/** A file that did not come may be the first sign of a new build. */
async function lookForBuild(): Promise<void> {
  if (looking) return
  looking = true
  const meta = await fetchMeta()
  if (typeof meta === 'object' && isNewerBuild(meta, BUILD)) {
    try {
      const { filesGone } = await import('./prompt.ts')
      filesGone(meta)
    } catch {
      // The offer itself is gone. This page has only just begun, or nobody has signed in.
      if (mayAutoReload(perTab, Date.now())) reloadPage()
    }
  }
  looking = false
}

/** An app brings its own files. */
export function watchFiles(): void {
  if (!shellKind) onMissed(() => void lookForBuild())
}
