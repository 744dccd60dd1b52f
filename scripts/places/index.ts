import { accounts } from './accounts.ts'
import { discover } from './discover.ts'
import { library } from './library.ts'
import { notifications } from './notifications.ts'
import type { Place } from './place.ts'
import { playback } from './playback.ts'

/** Every place of the application, by feature. Each list is walked in its order, on a server of its own. */
export const places: Record<string, Place[]> = {
  accounts,
  library,
  playback,
  discover,
  notifications,
}
