import type { PreparedVersionPreset, VersionsSettings } from './records.ts'

/** Unlike the console's storage and limits forms, this one counts in steps of 1000. */
const GB = 1e9

export interface VersionsSettingsForm {
  enabled: boolean
  automatic: boolean
  /** Null while its field is empty. */
  gb: number | null
  from: string
  to: string
  parallel: number
  allowSoftware: boolean
  presets: PreparedVersionPreset[]
}

/** `budget` is the space in force, from which "Set a size" starts. */
export function settingsToForm(settings: VersionsSettings, budget: number): VersionsSettingsForm {
  const { enabled, budget_bytes, parallel, allow_software, presets } = settings
  const [from, to] = settings.window.split('-')
  return {
    enabled,
    automatic: budget_bytes === undefined,
    gb: Math.round((budget_bytes ?? Math.max(0, budget)) / GB),
    from: from || '01:00',
    to: to || '07:00',
    parallel,
    allowSoftware: allow_software,
    presets: [...presets],
  }
}

export const formToSettings = (form: VersionsSettingsForm): VersionsSettings => ({
  enabled: form.enabled,
  ...(!form.automatic && { budget_bytes: Math.max(0, Math.round((form.gb ?? 0) * GB)) }),
  window: `${form.from}-${form.to}`,
  parallel: form.parallel,
  allow_software: form.allowSoftware,
  presets: [...form.presets],
})
