/*
 * Lookup tables that lead from kinds of title, automation apps and cleanup flags to app names and
 * translation keys. The `Record` types make a missing entry a type error, so a new app, reason or
 * flag has to be given a label here.
 */
import type { CleanupTitleKind } from '#library/records.ts'
import type { AutomationApp, CleanupFlag, PersonReason } from './records.ts'

/** The companion of the server that removes titles of a kind. */
export const libraryManagerByKind = {
  movie: 'radarr',
  series: 'sonarr',
  album: 'lidarr',
} as const satisfies Record<CleanupTitleKind, AutomationApp>

/**
 * The values are translation keys, not text to show as it stands.
 */
export const automationLabels: Record<AutomationApp, string> = {
  radarr: 'admin.cleanup.automation.radarr',
  sonarr: 'admin.cleanup.automation.sonarr',
  lidarr: 'admin.cleanup.automation.lidarr',
  request_service: 'admin.cleanup.automation.request_service',
  download_client: 'admin.cleanup.automation.download_client',
}

export const personReasonLabels: Record<PersonReason, string> = {
  in_progress: 'admin.cleanup.flag.in_progress',
  watchlist: 'admin.cleanup.flag.watchlist',
  favourite: 'admin.cleanup.flag.favourite',
  offline: 'admin.cleanup.flag.offline',
}

/**
 * Takes over the person reasons, so a flag that is also a reason has the same label in both
 * tables.
 */
export const cleanupFlagLabels: Record<CleanupFlag, string> = {
  ...personReasonLabels,
  recent: 'admin.cleanup.flag.recent',
  requested: 'admin.cleanup.flag.requested',
  keep: 'admin.cleanup.flag.keep',
  scheduled: 'admin.cleanup.flag.scheduled',
}

/** It keeps a title from being deleted without an override. */
export const isProtectiveFlag = (flag: CleanupFlag): boolean => flag !== 'offline' && flag !== 'scheduled'
