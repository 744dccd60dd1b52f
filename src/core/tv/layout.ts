/*
 * Reads and changes the layout choice, the TV trial and the car mode, which live in browser
 * storage and take effect through a reload. The choice and the car mode outlast the trial, whose
 * deadline is stored per tab.
 */
import { local, perTab } from '../plain/storage.ts'
import { CAR_KEY, device, LAYOUT_OVERRIDE_KEY, TV_TRIAL_KEY } from './device.ts'
import { reportDeviceKind } from './device-kind.ts'
import { reloadWithoutDeviceParam } from './reload-layout.ts'

export type LayoutChoice = 'auto' | 'tv' | 'off'

export const TV_TRIAL_MS = 15_000

export function chosenLayout(): LayoutChoice {
  const stored = local.get(LAYOUT_OVERRIDE_KEY)
  return stored === 'tv' || stored === 'off' ? stored : 'auto'
}

export async function chooseLayout(choice: LayoutChoice): Promise<void> {
  // Awaited before the reload, which could cut the request off.
  if (choice !== 'auto') await reportDeviceKind(choice === 'tv' ? 'tv' : 'browser')
  local.set(LAYOUT_OVERRIDE_KEY, choice === 'auto' ? null : choice)
  reloadWithoutDeviceParam()
}

/** Without a remote the TV layout can lock someone out, so such devices try it first. */
export const shouldConfirmTv = (tvHardware: boolean, rail: boolean, touch: boolean): boolean =>
  !tvHardware && (!rail || touch)

export function startTvTrial(): void {
  perTab.set(TV_TRIAL_KEY, String(Date.now() + TV_TRIAL_MS))
  reloadWithoutDeviceParam()
}

export function endTvTrial(keep: boolean): void {
  const deadline = Number(perTab.get(TV_TRIAL_KEY))
  // Cleared before either outcome, so that the reload does not find the trial again.
  perTab.set(TV_TRIAL_KEY, null)
  // A missing deadline becomes 0 or NaN and fails this comparison, so nothing is kept without a
  // running trial.
  if (keep && deadline > Date.now()) {
    local.set(LAYOUT_OVERRIDE_KEY, 'tv')
    void reportDeviceKind('tv')
  } else reloadWithoutDeviceParam()
}

export async function switchCarMode(on: boolean): Promise<void> {
  await reportDeviceKind(on ? 'car' : device.tv ? 'tv' : 'browser')
  local.set(CAR_KEY, on ? '1' : null)
  location.reload()
}
