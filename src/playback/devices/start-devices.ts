/*
 * Ties the music queue to the hub, starts the remote part and mounts its root component. These
 * steps each hand back a function that undoes them, and `startDevices` gathers them into one stop.
 * Reporting the capabilities is a separate call that leaves nothing to undo.
 */
import { mount, unmount } from 'svelte'
import { devicesApi } from '#accounts/api/devices.ts'
import { hub } from '#core/hub/hub.svelte.ts'
import { browserMediaProbe } from '#core/media/browser-probe.ts'
import { probeMediaCaps } from '#core/media/capabilities.ts'
import { offline } from '#offline/offline.svelte.ts'
import { queueChanged, refreshMusicQueue } from '../music/queue.ts'
import DevicesRoot from './DevicesRoot.svelte'
import { startRemote } from './remote.svelte.ts'

/** Tells the server what this device can play and keep. */
export async function reportCapabilities(): Promise<void> {
  // The element is only there to be asked and never joins the page.
  const media = await probeMediaCaps(browserMediaProbe(document.createElement('video')))
  await devicesApi().report({ remote_target: true, media, offline_target: offline.supported })
}

function mountRoot(): () => void {
  const target = document.createElement('div')
  target.id = 'devices-root'
  document.body.append(target)
  const root = mount(DevicesRoot, { target })
  return () => {
    void unmount(root)
    target.remove()
  }
}

/** What a signed-in page runs to be one of the account's devices; answers the stop. */
export function startDevices(): () => void {
  const stops = [
    hub.onHello(refreshMusicQueue),
    hub.listen(({ type, data }) => {
      // Without a numeric version the message is passed over.
      if (type === 'queue.changed' && typeof data?.version === 'number') queueChanged(data.version)
    }),
    startRemote(),
    mountRoot(),
  ]
  return () => {
    // Undone backwards, so the mounted root goes before the stop of `startRemote` resets its
    // stores. `reverse` turns the array itself round, so the stop is meant to be called once.
    for (const stop of stops.reverse()) stop()
  }
}
