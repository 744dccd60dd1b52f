/*
 * Wraps the requests about the user's own account and its passkeys as functions that return the
 * answer's promise. The default client is fetched each time a family is made, not when the module
 * loads. Requests that act on a passkey put its id in the path.
 */
import { api, call, callToRemove } from '#core/api/client.ts'
import { withProof } from '#core/api/traits.ts'
import { avatarUpload } from '#core/ui/avatar.ts'
import type { PasskeyAssertion } from '../records.ts'
import type { AccountsClient } from './client.ts'

interface PasswordChange {
  new_password: string
  sign_out_others: boolean
  /** At most one proof; none after a fresh sign-in. */
  current_password?: string
  passkey?: PasskeyAssertion
}

interface Deletion {
  confirm_email: string
  password?: string
  passkey?: PasskeyAssertion
}

/** The account's name, picture and password, and its end. */
export const accountApi = (client: AccountsClient = api()) => ({
  setName: (display_name: string) => call(client.PUT('/me/profile', { body: { display_name } })),
  // The upload is prepared before the request is made, so a picture that cannot be prepared sends
  // nothing.
  uploadAvatar: async (file: Blob) => call(client.PUT('/me/avatar', await avatarUpload(file))),
  removeAvatar: () => call(client.DELETE('/me/avatar')),
  // `withProof` marks requests that can be refused for a mistyped proof; proofs.browser.test.ts
  // checks that such a 401 leaves the session signed in.
  changePassword: (body: PasswordChange) => call(client.PUT('/me/password', { ...withProof, body })),
  deleteAccount: (body: Deletion) => call(client.POST('/me/deletion', { ...withProof, body })),
})

export const passkeysApi = (client: AccountsClient = api()) => ({
  list: () => call(client.GET('/me/passkeys')),
  rename: (passkey_id: string, name: string) =>
    call(client.PATCH('/me/passkeys/{passkey_id}', { params: { path: { passkey_id } }, body: { name } })),
  remove: (passkey_id: string) =>
    callToRemove(client.DELETE('/me/passkeys/{passkey_id}', { params: { path: { passkey_id } } })),
})
