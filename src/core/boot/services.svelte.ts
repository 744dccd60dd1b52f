import { on } from 'svelte/events'
import { nextSettled, settled } from '../app/milestones.ts'
import { activeProfile } from '../app/profiles.svelte.ts'
import { session } from '../app/session.svelte.ts'
import { viewer } from '../app/viewer.svelte.ts'
import { startWithAsyncStop } from '../plain/start-with-async-stop.ts'
import { features } from '../shell/features.ts'
import { untilLoaded } from '../shell/loading.svelte.ts'

const mayNotify = () =>
  'serviceWorker' in navigator && 'Notification' in globalThis && Notification.permission === 'granted'

/** Keeps the background services of a signed-in page running exactly as long as its sign-in. Call while a component is created. */
export function startServices(): void {
  const signIn = $derived(session.status === 'signedIn' ? viewer.signIn : undefined)

  // Everybody waits for the screen after a sign-in, and nobody for these.
  let arrived = $state<string>()
  $effect(() => {
    const arriving = signIn
    if (arriving && activeProfile.status === 'ready') void nextSettled().then(() => (arrived = arriving))
  })
  const served = $derived(arrived === signIn ? signIn : undefined)

  $effect(() => {
    if (!served) return
    return startWithAsyncStop(async () => {
      const [{ hub }, { startDevices, reportCapabilities }] = await untilLoaded(() =>
        Promise.all([import('../hub/hub.svelte.ts'), features.devices()]),
      )
      const stop = startDevices()
      hub.start(reportCapabilities)
      return () => {
        hub.stop()
        stop()
      }
    })
  })

  $effect(() => {
    if (!served) return
    return startWithAsyncStop(async () => (await untilLoaded(features.protectionReminder)).mountProtectionReminder())
  })

  $effect(() => {
    if (!served) return
    return startWithAsyncStop(async () =>
      (await untilLoaded(() => import('../updates/server-watch.ts'))).startServerWatch(),
    )
  })

  // The browser takes its time to answer, and the permission may be granted while the page is open.
  let allowed = $state(false)
  void settled.then(() => (allowed = mayNotify()))
  $effect(() => on(window, 'orvan:push-enabled', () => (allowed = mayNotify())))

  $effect(() => {
    // Another profile has other notifications, so a switch starts the sync afresh.
    void viewer.turn
    if (!signIn || activeProfile.status !== 'ready' || !allowed) return
    return startWithAsyncStop(async () => (await untilLoaded(features.pushSync)).startPushSync())
  })
}
