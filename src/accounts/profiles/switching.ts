import { router } from '#core/app/router.svelte.ts'
import { safeNextPath } from '#core/app/routes.ts'
import { loadProfiles, profilesApi } from '../api/profiles.ts'
import type { Profile, ProfileProof } from '../records.ts'

/** Where the page goes on after a profile was chosen. */
export const nextPath = (): string => safeNextPath(router.query.get('next')) ?? '/home'

/**
 * Switches to a profile and leaves the picker. When only what follows the switch failed, the next
 * try for the same profile does not ask the server again, which could refuse it by then.
 */
export function createSwitch() {
  let accepted: string | undefined
  return async (target: Profile, proof: ProfileProof = {}, leaveKids = false): Promise<void> => {
    if (accepted !== target.id) {
      const profiles = profilesApi()
      await (leaveKids ? profiles.leaveKids({ profile_id: target.id, ...proof }) : profiles.select(target.id, proof))
      accepted = target.id
    }
    await loadProfiles()
    router.go(nextPath(), true)
  }
}
