import { type ApiClient, api, call } from '#core/api/client.ts'
import type { CleanupExchanges } from './exchanges.ts'
import type { CleanupApplyBody, CleanupTargets } from './records.ts'

/** Removing titles from the library, now or after some days. */
export const cleanupApi = (client: ApiClient<CleanupExchanges> = api()) => ({
  preview: (body: CleanupTargets) => call(client.POST('/admin/cleanup/preview', { body })),
  apply: (body: CleanupApplyBody) => call(client.POST('/admin/cleanup/apply', { body })),
  scheduleItems: (body: CleanupTargets & { days: number }) => call(client.POST('/admin/cleanup/schedule', { body })),
})
