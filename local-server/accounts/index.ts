/*
 * Assembles the account feature from the handler groups around it. The tools and the invitations
 * are created once per household and passed to the groups that need them, so that they work on the
 * same state. The result holds the merged handlers, the control functions, the invitations, the
 * providers and the list of open paths, which is derived from the handler paths themselves.
 */
import type { AccountsExchanges } from '#accounts/exchanges.ts'
import type { Feature, Handlers } from '../handlers.ts'
import type { Household } from '../household.ts'
import { accountHandlers } from './account.ts'
import { deviceHandlers } from './devices.ts'
import { emailHandlers } from './email.ts'
import { hintHandlers } from './hints.ts'
import { passkeyHandlers } from './passkeys/passkeys.ts'
import { profileHandlers } from './profiles.ts'
import { recoveryHandlers } from './recovery.ts'
import { securityHandlers } from './security.ts'
import { deviceCodeHandlers } from './sign-in/device-codes.ts'
import { createInvitations, type Invitations, invitationHandlers } from './sign-in/invitations.ts'
import { passwordHandlers } from './sign-in/passwords.ts'
import { providerFeature } from './sign-in/providers.ts'
import { createTools } from './tools.ts'
import { accountView } from './views.ts'

export function accountsFeature(household: Household) {
  const { settings } = household
  const tools = createTools(household)
  // The providers, the invitation handlers and the returned feature must all share this one
  // object; a second one would be separate from it.
  const invitations = createInvitations(household)
  const providers = providerFeature(tools, invitations)

  // If two groups held the same path, the later spread would replace the earlier one. The
  // satisfies at the end checks the merged object against the exchanges and keeps its exact type,
  // which the key list below builds on.
  const handlers = {
    ...passwordHandlers(tools),
    ...deviceCodeHandlers(tools),
    ...passkeyHandlers(tools),
    ...providers.handlers,
    ...recoveryHandlers(tools),
    ...emailHandlers(tools),
    ...invitationHandlers(tools, invitations),
    ...accountHandlers(tools),
    ...securityHandlers(tools),
    ...deviceHandlers(household),
    ...profileHandlers(tools),
    ...hintHandlers,
    '/me': { get: ({ session, root }) => accountView(session, root, settings) },
    '/meta': {
      get() {
        const { instance_id, version, build, public_url, features, updating, native_apps } = settings
        // Without a public address the field is left out of the answer instead of being sent
        // empty.
        const published = public_url ? { public_url } : {}
        return { instance_id, version, build, api_version: '1', ...published, features, updating, native_apps }
      },
    },
  } satisfies Handlers<AccountsExchanges>

  return {
    handlers,
    control: {
      ...providers.control,
      /** The server moved: an account's passkeys belong to its earlier address. */
      movePasskeys(email: string) {
        // An unknown e-mail matches no account and changes nothing. For a known one the host stops
        // matching the page's hostname, so its passkeys are listed as stale and no longer excluded
        // when a new one is made.
        for (const passkey of household.accountByEmail(email)?.passkeys ?? []) passkey.host = 'earlier.orvan.test'
      },
    },
    invitations,
    providers: providers.all,
    /** Reading the session in one of them still refuses strangers. */
    open: (Object.keys(handlers) as (keyof AccountsExchanges)[]).filter((path) =>
      /^\/(auth|invites)\/|^\/meta$/.test(path),
    ),
  } satisfies Feature<AccountsExchanges> & { invitations: Invitations; providers: unknown }
}
