import { api, call, callToRemove } from '#core/api/client.ts'
import { hasCode, isLost } from '#core/api/errors.ts'
import { perhapsWithProof } from '#core/api/traits.ts'
import { handOver } from '#core/app/begun.ts'
import { profileState } from '#core/app/profiles.svelte.ts'
import { bumpScope } from '#core/app/scope.ts'
import { lookAgain, tellTabs } from '#core/app/tabs.ts'
import { avatarUpload } from '#core/ui/avatar.ts'
import type { NewProfile, ProfilePatch, ProfileProof, StepUpProof } from '../records.ts'
import type { AccountsClient } from './client.ts'

/** What is kept per profile is read again after every change, also a refused one: the server may have acted on it. */
const changing = <T>(pending: Promise<T>): Promise<T> => pending.finally(bumpScope)

async function switching(select: (keepalive: boolean) => Promise<void>, changedMind?: AbortSignal): Promise<void> {
  try {
    await handOver((keepalive) => changing(select(keepalive)), changedMind)
  } catch (error) {
    // An answer that was lost may have been a yes, and what is not found was removed on another device.
    if (isLost(error) || hasCode(error, 'not_found')) lookAgain()
    throw error
  }
  tellTabs()
}

const at = (profile_id: string) => ({ path: { profile_id } })

/** The profiles of the account, with what a change means for the page. */
export const profilesApi = (client: AccountsClient = api()) => ({
  list: () => call(client.GET('/profiles')),
  select: (profile_id: string, proof: ProfileProof = {}, changedMind?: AbortSignal) =>
    switching(
      (keepalive) =>
        call(
          client.POST('/profiles/{profile_id}/select', {
            ...perhapsWithProof,
            params: at(profile_id),
            body: proof,
            keepalive,
          }),
        ),
      changedMind,
    ),
  leaveKids: (body: { profile_id: string } & ProfileProof, changedMind?: AbortSignal) =>
    switching(
      (keepalive) => call(client.POST('/profiles/leave-kids', { ...perhapsWithProof, body, keepalive })),
      changedMind,
    ),
  create: (body: NewProfile) => changing(call(client.POST('/profiles', { body }))),
  update: (profile_id: string, body: ProfilePatch & { current_pin?: string; current_password?: string }) =>
    changing(call(client.PATCH('/profiles/{profile_id}', { ...perhapsWithProof, params: at(profile_id), body }))),
  resetPIN: (profile_id: string, proof: StepUpProof) =>
    changing(
      call(
        client.POST('/profiles/{profile_id}/reset-pin', { ...perhapsWithProof, params: at(profile_id), body: proof }),
      ),
    ),
  uploadAvatar: async (profile_id: string, file: Blob) =>
    call(client.PUT('/profiles/{profile_id}/avatar', { params: at(profile_id), ...(await avatarUpload(file)) })),
  removeAvatar: (profile_id: string) =>
    call(client.DELETE('/profiles/{profile_id}/avatar', { params: at(profile_id) })),
  remove: (profile_id: string, headers: Record<string, string> = {}) =>
    changing(
      callToRemove(
        client.DELETE('/profiles/{profile_id}', {
          ...perhapsWithProof,
          params: { ...at(profile_id), header: headers },
        }),
      ),
    ),
})

/** Reads the profiles into the store. */
export const loadProfiles = async (): Promise<void> => void (await profileState.take(() => profilesApi().list()))
