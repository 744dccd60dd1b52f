import { devicesApi } from '../../accounts/api/devices.ts'
import { mountProtectionReminder } from '../../accounts/protection/reminder-watch.svelte.ts'
import { api } from '../../core/api/client.ts'
import { hub } from '../../core/hub/hub.svelte.ts'

/** What a signed-in page runs to be one of the account's devices; answers the stop. */
export function startDevices(): () => void {
  // It cannot be played on from another device yet.
  hub.start(() => devicesApi(api()).report({ remote_target: false }))
  const stopReminder = mountProtectionReminder()
  return () => {
    stopReminder()
    hub.stop()
  }
}
