import { profileState } from '#core/app/profiles.svelte.ts'
import { router } from '#core/app/router.svelte.ts'
import { safeNextPath } from '#core/app/routes.ts'
import { profilesApi } from '../api/profiles.ts'
import type { Profile, ProfileProof } from '../records.ts'

/** Where the page goes on after a profile was chosen. */
export const nextPath = (): string => safeNextPath(router.query.get('next')) ?? '/home'

/** Switches to a profile and leaves the picker. */
export async function switchTo(
  target: Profile,
  proof: ProfileProof = {},
  leaveKids = false,
  changedMind?: AbortSignal,
): Promise<void> {
  const profiles = profilesApi()
  await (leaveKids
    ? profiles.leaveKids({ profile_id: target.id, ...proof }, changedMind)
    : profiles.select(target.id, proof, changedMind))
  // At the same time, or the picker would begin anew for the next viewer.
  profileState.choose(target.id)
  router.go(nextPath(), true)
}
