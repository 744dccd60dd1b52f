import type { CleanupApplyBody, CleanupPreview, CleanupScheduleEntry, CleanupTargets } from './records.ts'

export interface CleanupExchanges {
  '/admin/cleanup/preview': { post: { body: CleanupTargets; answer: CleanupPreview } }
  '/admin/cleanup/apply': { post: { body: CleanupApplyBody; answer: undefined } }
  '/admin/cleanup/schedule': {
    post: { body: CleanupTargets & { days: number }; answer: { items: CleanupScheduleEntry[] } }
  }
}
