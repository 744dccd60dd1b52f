import { local, perTab } from '../plain/storage.ts'

export const LAYOUT_OVERRIDE_KEY = 'orvan.device'
export const TV_TRIAL_KEY = 'orvan.device.trial'
export const CAR_KEY = 'orvan.car'

/** The page's layout, decided once at its start; another one is reached only by reloading. */
export interface DeviceLayout {
  tv: boolean
  /** The wide layout with the side rail instead of the bottom bar. */
  rail: boolean
  kind: 'desktop' | 'phone' | 'tv'
  car: boolean
}

export interface DeviceSignals {
  /** The query of the address. */
  search: string
  override: string | null
  trial: string | null
  car: string | null
  userAgent: string
  width: number
  height: number
  now: number
}

/** As the boot loader has it, so that both see the same devices as TVs. */
const TV_AGENT = /web0s|webos|tizen|smarttv|smart-tv|hbbtv|crkey|AFT[A-Z]|Android.*\bTV\b/i

/** Room for the rail beside a screen; a phone on its side is wide enough, but not high enough. */
const RAIL_MIN_WIDTH = 900
const RAIL_MIN_HEIGHT = 480

function wantsTv({ search, override, now }: DeviceSignals, hardware: boolean, trialDeadline = 0): boolean {
  const asked = new URLSearchParams(search).get('device')
  if (asked === 'tv') return true
  if (asked === 'auto') return hardware
  if (trialDeadline > now || override === 'tv') return true
  return override !== 'off' && hardware
}

export function decideLayout(signals: DeviceSignals) {
  const tvHardware = TV_AGENT.test(signals.userAgent)
  const tvTrialDeadline = Number(signals.trial) || undefined
  const tv = wantsTv(signals, tvHardware, tvTrialDeadline)
  const rail = tv || (signals.width >= RAIL_MIN_WIDTH && signals.height >= RAIL_MIN_HEIGHT)
  const layout: DeviceLayout = { tv, rail, kind: tv ? 'tv' : rail ? 'desktop' : 'phone', car: signals.car === '1' }
  return { layout, tvHardware, tvTrialDeadline }
}

const decided = decideLayout({
  search: location.search,
  override: local.get(LAYOUT_OVERRIDE_KEY),
  trial: perTab.get(TV_TRIAL_KEY),
  car: local.get(CAR_KEY),
  userAgent: navigator.userAgent,
  width: innerWidth,
  height: innerHeight,
  now: Date.now(),
})

export const device: Readonly<DeviceLayout> = decided.layout

/** The device itself is a TV, whatever layout was chosen. */
export const tvHardware: boolean = decided.tvHardware
export const tvTrialDeadline: number | undefined = decided.tvTrialDeadline

/** Painting and animating is kept to the least there. */
export const weakDevice: boolean =
  device.tv ||
  (navigator.hardwareConcurrency ?? 8) <= 2 ||
  ((navigator as { deviceMemory?: number }).deviceMemory ?? 8) <= 2
