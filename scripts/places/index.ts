import { accounts } from './accounts.ts'
import { admin } from './admin.ts'
import { discover } from './discover.ts'
import { integrations } from './integrations.ts'
import { library } from './library.ts'
import { lite } from './lite.ts'
import { shells } from './native.ts'
import { notifications } from './notifications.ts'
import { offline } from './offline.ts'
import type { Place } from './place.ts'
import { playback } from './playback.ts'
import { setup } from './setup.ts'
import { guests, sharing, social } from './social.ts'
import { upkeep } from './upkeep.ts'

/** Every place of the application, by feature. Each list is walked in its order, on a server of its own. */
export const places: Record<string, Place[]> = {
  accounts,
  library,
  playback,
  offline,
  discover,
  social,
  sharing,
  guests,
  notifications,
  integrations,
  setup,
  shells,
  lite,
  admin,
  upkeep,
}
