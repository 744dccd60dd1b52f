import { matches } from '../../accounts/secrets.ts'
import { refuse } from '../../handlers.ts'
import type { ViewingPin } from '../links.ts'

export const TRIES_PER_ADDRESS = 5
export const TRIES_PER_LINK = 20
export const PAUSE_S = 300

interface Try {
  typed: unknown
  ip: string
  now: number
  /** This try has locked the PIN for everybody. */
  onLock(): void
}

/** Refuses all but the right PIN. */
export async function checkPin(pin: ViewingPin, { typed, ip, now, onLock }: Try): Promise<void> {
  const right = !!typed && (await matches(pin.secret, typed))
  // Nothing below waits, so that tries which come at once are counted one by one.
  if (pin.locked) throw refuse(403, 'guest_pin_link_locked')
  if (!typed) throw refuse(401, 'guest_pin_required')
  const { count = 0, until = 0 } = pin.wrongFrom.get(ip) ?? {}
  if (until > now) throw pause(until - now)
  if (right) return void pin.wrongFrom.delete(ip)

  const left = TRIES_PER_ADDRESS - count - 1
  pin.wrongFrom.set(ip, left > 0 ? { count: count + 1, until: 0 } : { count: 0, until: now + PAUSE_S * 1000 })
  if (++pin.wrong >= TRIES_PER_LINK) {
    pin.locked = true
    onLock()
    throw refuse(403, 'guest_pin_link_locked')
  }
  throw left > 0 ? refuse(403, 'guest_pin_wrong', { params: { left } }) : pause(PAUSE_S * 1000)
}

const pause = (ms: number) => refuse(429, 'guest_pin_locked', { params: { retry_after_s: Math.ceil(ms / 1000) } })
