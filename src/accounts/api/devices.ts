/*
 * Lists, renames and removes the account's devices, and reports what a device can do.
 */
import { api, call, callToRemove } from '#core/api/client.ts'
import type { DeviceCapabilities } from '../records.ts'
import type { AccountsClient } from './client.ts'

/** The devices that signed in to the account. */
export const devicesApi = (client: AccountsClient = api()) => ({
  list: () => call(client.GET('/devices')),
  rename: (device_id: string, name: string) =>
    call(client.PATCH('/devices/{device_id}', { params: { path: { device_id } }, body: { name } })),
  remove: (device_id: string) =>
    callToRemove(client.DELETE('/devices/{device_id}', { params: { path: { device_id } } })),
  // The path names no device, unlike those of `rename` and `remove`, so a caller has no id to
  // pass.
  report: (capabilities: DeviceCapabilities) => call(client.PUT('/me/device/capabilities', { body: capabilities })),
})
