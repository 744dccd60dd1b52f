export type BootMode = 'modern' | 'lite' | 'unsupported'

/** What the boot loader decided and started, left on the page as the global `OrvanBoot`. */
export interface OrvanBoot {
  mode: BootMode
  reason: string
  override: string
  /** This browser could run the full application, whatever was decided. */
  modernOk: boolean
  setOverride(value: string): void
  probes?: Record<string, Promise<Response>>
}

/** Absent when the boot loader did not run. */
export const bootInfo: OrvanBoot | undefined = (globalThis as { OrvanBoot?: OrvanBoot }).OrvanBoot

export function setLiteMode(boot: OrvanBoot, mode: 'lite' | 'modern'): void {
  boot.setOverride(mode === 'lite' ? 'on' : 'off')
  // An address that still asks for the other version would win again.
  history.replaceState(history.state, '', location.href.replace(/([?&])lite=[^&#]*&?/, '$1'))
  location.reload()
}
