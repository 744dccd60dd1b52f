import { untrack } from 'svelte'
import { settled } from '../app/milestones.ts'
import { activeProfile, profileState } from '../app/profiles.svelte.ts'
import { router } from '../app/router.svelte.ts'
import { safeNextPath } from '../app/routes.ts'
import { viewer } from '../app/viewer.svelte.ts'
import { features, type OfflineManager } from '../shell/features.ts'
import { untilLoaded } from '../shell/loading.svelte.ts'

let manager: Promise<OfflineManager> | undefined

/** Sends the user to the picker while no profile is chosen. */
function redirect(): void {
  const { route, path, search } = router
  if (!profileState.needsPick || route.id === 'who' || route.access) return
  const next = safeNextPath(path + search)
  router.go(next && next !== '/home' ? `/who?next=${encodeURIComponent(next)}` : '/who', true)
}

/** Runs once per sign-in: loads the profiles, has one chosen, and lets the shell show screens. */
export async function start(): Promise<void> {
  const { signIn } = viewer
  await profileState.load()
  if (viewer.signIn !== signIn) return
  redirect()
  activeProfile.status = 'ready'

  const stop = $effect.root(() => {
    $effect(redirect)
    $effect(() => profileState.follow())
    // On another device it may have become a child's profile.
    $effect(() => {
      if (router.route.adults) void untrack(() => profileState.confirm())
    })
    $effect(() => {
      if (!profileState.current) return
      let left = false
      manager ??= settled.then(() => untilLoaded(features.offlineManager))
      manager.then((offline) => {
        if (left) return
        offline.start()
        offline.wake()
      })
      return () => {
        left = true
      }
    })
  })
  const forget = viewer.onChange(() => {
    if (viewer.signIn === signIn) return
    stop()
    forget()
  })
}
