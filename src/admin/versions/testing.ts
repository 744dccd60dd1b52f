import type { VersionsOverview } from './records.ts'

/** What the server says of prepared versions; of the settings, only how many are made at once differs. */
export const overview = (more: Partial<VersionsOverview> = {}, parallel = 1): VersionsOverview => ({
  rules: [],
  suggestions: [],
  jobs: [],
  budget_bytes: 0,
  used_bytes: 0,
  reserved_bytes: 0,
  free_bytes: -1,
  settings: { enabled: true, window: '01:00-07:00', parallel, allow_software: false, presets: [] },
  ...more,
})
