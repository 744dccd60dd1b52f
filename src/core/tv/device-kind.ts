import { type ApiClient, api, call } from '../api/client.ts'
import { connectivity } from '../app/connectivity.svelte.ts'
import { session } from '../app/session.svelte.ts'
import { withDeadline } from '../plain/deadline.ts'

export type LayoutKind = 'tv' | 'browser' | 'car'

/** What the layout needs of the account's devices; their own exchanges are built from it. */
export interface DeviceKindExchanges {
  '/devices': { get: { answer: { items: { id: string; current: boolean }[] } } }
  '/devices/{device_id}': { patch: { path: { device_id: string }; body: { kind: LayoutKind }; answer: undefined } }
}

/** A change of the layout waits for the report, but not for a slow network. */
const REPORT_LIMIT_MS = 4000

/** Tells the server what this device is used as, when it can be told; never fails. */
export async function reportDeviceKind(kind: LayoutKind): Promise<void> {
  if (session.status !== 'signedIn' || !connectivity.online) return
  try {
    await withDeadline(async (signal) => {
      const client = api<ApiClient<DeviceKindExchanges>>()
      const { items } = await call(client.GET('/devices', { signal }))
      const device_id = items.find((device) => device.current)?.id
      if (device_id === undefined) return
      await call(client.PATCH('/devices/{device_id}', { params: { path: { device_id } }, body: { kind }, signal }))
    }, REPORT_LIMIT_MS)
  } catch (error) {
    console.warn('device kind', error)
  }
}
