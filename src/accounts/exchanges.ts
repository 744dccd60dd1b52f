/*
 * Describes the accounts endpoints to the type checker: path, method, then path parameters, body,
 * headers and answer. Nothing here runs; `AccountsClient` is typed over the combined
 * `AccountsExchanges`, so a call with a wrong path or body fails to compile. The interfaces are
 * split by topic and joined at the end by an intersection, which also merges methods that
 * different interfaces declare for one path. The types are not checked against real answers, so
 * they must be changed together with the server.
 */
import type { CoreExchanges } from '#core/api/core-exchanges.ts'
import type { BearerTokens } from '#core/api/records.ts'
import type { HintExchanges } from '#core/hints/exchanges.ts'
import type { DeviceKindExchanges } from '#core/tv/device-kind.ts'
import type {
  Account,
  AccountSession,
  CodeChallenge,
  CodeProof,
  Device,
  DeviceCapabilities,
  DeviceCodePoll,
  DeviceCodeStart,
  EmailStatus,
  InviteLanding,
  LinkedIdentity,
  LinkRequest,
  NewProfile,
  OidcProvider,
  Passkey,
  PasskeyAssertion,
  PasskeyChallenge,
  PasskeyCreationOptions,
  PasskeyCredential,
  PasskeyRequestOptions,
  PasswordSigninResult,
  Profile,
  ProfilePatch,
  ProfileProof,
  ResetMethods,
  SecurityStatus,
  SignInReply,
  StepUpProof,
} from './records.ts'

/** Added by native shells to every request that signs in. */
export interface BearerDelivery {
  /**
   * Optional here, but `/auth/signin-link` requires it, as its body is typed without
   * `BearerDelivery`.
   */
  token_delivery?: 'bearer' | 'cookie'
  device_name?: string
  /** Names the device that signed in here before. */
  device_key?: string
}

/**
 * A sign-in may take two rounds. For example, `/auth/password/login` answers with a
 * `CodeChallenge`, and `/auth/password/login/code` then takes that challenge with the code and
 * answers with a `SignInReply`.
 */
export interface SignInExchanges {
  '/auth/password/login': {
    post: { body: { email: string; password: string } & BearerDelivery; answer: SignInReply | CodeChallenge }
  }
  '/auth/password/login/code': { post: { body: CodeProof & BearerDelivery; answer: SignInReply } }
  '/auth/password/login/code/resend': { post: { body: { challenge: string }; answer: CodeChallenge } }
  '/auth/signin-link': { post: { body: { email: string; token_delivery: 'bearer' | 'cookie' }; answer: CodeChallenge } }
  /** `code` is the typed code, or the link's token; the latter comes without `challenge`. */
  '/auth/signin-link/finish': {
    /**
     * Finishing a link can itself answer with a challenge, so callers have to tell the two answers
     * apart here as well.
     */
    post: { body: { code: string; challenge?: string } & BearerDelivery; answer: SignInReply | CodeChallenge }
  }
  '/auth/logout': { post: { answer: undefined } }
  '/auth/refresh': { post: { body: { refresh_token: string }; answer: BearerTokens } }
  '/auth/device/start': { post: { body: { device_kind?: 'tv' }; answer: DeviceCodeStart } }
  '/auth/device/poll': { post: { body: { device_code: string } & BearerDelivery; answer: DeviceCodePoll } }
  '/link/{user_code}': { get: { path: { user_code: string }; answer: LinkRequest } }
  '/link/{user_code}/approve': {
    post: { path: { user_code: string }; body: { profile_id: string; pin?: string }; answer: undefined }
  }
  '/link/{user_code}/deny': { post: { path: { user_code: string }; answer: undefined } }
  '/auth/oidc/providers': { get: { answer: { items: OidcProvider[] } } }
  '/auth/oidc/exchange': {
    /**
     * `code_verifier` is the PKCE secret: the side that began the sign-in keeps it and reveals it
     * only here, so that the code alone is not enough.
     */
    post: { body: { code: string; code_verifier: string } & BearerDelivery; answer: SignInReply }
  }
}

/**
 * These requests identify the user by address or by token, except for the resend, which has no
 * body. None of them answers with a `SignInReply`, so a confirmed reset does not sign in by
 * itself.
 */
export interface RecoveryExchanges {
  '/auth/password/reset': { post: { body: { email: string }; answer: undefined } }
  '/auth/password/reset/methods': { post: { body: { token: string }; answer: ResetMethods } }
  '/auth/password/reset/confirm': {
    post: {
      /**
       * `methodSplit` fills both lists from the methods that were listed, so each id lands in
       * exactly one. With a, b and c listed and b removed, `keep_methods` is a and c, and
       * `remove_methods` is b.
       */
      body: { token: string; password: string; keep_methods: string[]; remove_methods: string[] }
      answer: undefined
    }
  }
  '/auth/email/verify': { post: { body: { token: string }; answer: undefined } }
  '/auth/email/verify/resend': { post: { answer: undefined } }
  '/auth/email/change/confirm': { post: { body: { token: string }; answer: undefined } }
  '/auth/email/change/report': { post: { body: { token: string }; answer: undefined } }
}

/** `{token}` is the token of the link or the code mailed to a proven address. */
export interface InviteExchanges {
  '/invites/{token}': {
    get: { path: { token: string }; answer: InviteLanding }
    /**
     * Accepting with a password answers only with the address, so a sign-in has to follow.
     * Accepting with a passkey answers with a `SignInReply` straight away.
     */
    post: {
      path: { token: string }
      body: { email?: string; password: string; display_name: string; locale: string }
      answer: { email: string }
    }
  }
  '/invites/{token}/address': { post: { path: { token: string }; body: { email: string }; answer: undefined } }
  '/invites/{token}/passkey/start': {
    post: {
      path: { token: string }
      body: { email?: string; display_name: string }
      answer: PasskeyChallenge<PasskeyCreationOptions>
    }
  }
  '/invites/{token}/passkey/finish': {
    /**
     * The name is sent again although the start had it, and the locale is sent only now.
     */
    post: {
      path: { token: string }
      body: PasskeyAssertion & { name?: string; display_name: string; locale: string } & BearerDelivery
      answer: SignInReply
    }
  }
}

/**
 * Passkeys work in pairs of requests: the start answers with a challenge for the browser, and the
 * finish sends back what the browser made of it. The login start has no body, so it names no
 * account.
 */
export interface PasskeyExchanges {
  '/auth/passkey/login/start': { post: { answer: PasskeyChallenge<PasskeyRequestOptions> } }
  '/auth/passkey/login/finish': { post: { body: PasskeyAssertion & BearerDelivery; answer: SignInReply } }
  '/auth/passkey/register/start': {
    /**
     * The proof of identity belongs to the start; the finish has no field for it and refers to the
     * start by `challenge_id`.
     */
    post: {
      body: { password?: string; passkey?: PasskeyAssertion }
      answer: PasskeyChallenge<PasskeyCreationOptions>
    }
  }
  '/auth/passkey/register/finish': {
    post: { body: { challenge_id: string; credential: PasskeyCredential; name?: string }; answer: undefined }
  }
  '/me/passkeys': { get: { answer: { items: Passkey[] } } }
  '/me/passkeys/{passkey_id}': {
    patch: { path: { passkey_id: string }; body: { name: string }; answer: undefined }
    delete: { path: { passkey_id: string }; answer: undefined }
  }
}

/** The account's own data and protection. */
export interface AccountExchanges {
  '/me/profile': { put: { body: { display_name: string }; answer: Account } }
  '/me/avatar': {
    /**
     * The picture is the whole body, with no JSON around it. Both methods answer with the full
     * account, so a caller can replace its copy without another read.
     */
    put: { body: Blob; answer: Account }
    delete: { answer: Account }
  }
  '/me/password': {
    put: {
      body: { new_password: string; sign_out_others: boolean; current_password?: string; passkey?: PasskeyAssertion }
      answer: { ended_sessions: number }
    }
  }
  '/me/deletion': {
    post: { body: { confirm_email: string; password?: string; passkey?: PasskeyAssertion }; answer: undefined }
  }
  '/me/email': {
    get: { answer: EmailStatus }
    /**
     * The answer repeats the requested address. Confirming is a separate request,
     * `/auth/email/change/confirm`, with a token.
     */
    post: { body: { new_email: string; password?: string; passkey?: PasskeyAssertion }; answer: { new_email: string } }
    delete: { answer: undefined }
  }
  '/me/security': { get: { answer: SecurityStatus } }
  '/me/security/code': { post: { answer: CodeChallenge } }
  '/me/security/code/resend': { post: { body: { challenge: string }; answer: CodeChallenge } }
  '/me/security/signin-code': {
    /**
     * `enabled` decides the shape: true needs a code with its challenge, false allows none. The
     * answer is the whole status and can replace the one held.
     */
    put: { body: { enabled: true; code: CodeProof } | { enabled: false }; answer: SecurityStatus }
  }
  '/me/security/password-signin': {
    /**
     * Unlike the switch for codes, the answer wraps the status: `SignInProtection` reads
     * `security` and `ended_sessions` from it.
     */
    put: { body: { enabled: boolean; passkey?: PasskeyAssertion }; answer: PasswordSigninResult }
  }
  '/me/step-up': { post: { body: StepUpProof; answer: undefined } }
  '/me/identities': { get: { answer: { items: LinkedIdentity[] } } }
  '/me/identities/{provider}': { delete: { path: { provider: string }; answer: undefined } }
  '/me/identities/{provider}/link': {
    /**
     * The body has no field for a proof, so a demand for one cannot be met by adding it to this
     * request.
     */
    post: { path: { provider: string }; body: { return_to: string }; answer: { authorize_url: string } }
  }
  '/me/sessions': {
    get: { answer: { items: AccountSession[] } }
    /**
     * Gives no count of the ended sessions, unlike a password change.
     */
    delete: { answer: undefined }
  }
  '/me/sessions/{session_id}': { delete: { path: { session_id: string }; answer: undefined } }
}

/**
 * Taken from the core definition by its path, so a change there carries over to the path and
 * answer used below.
 */
type KindChange = DeviceKindExchanges['/devices/{device_id}']['patch']

/**
 * Only `/devices` is inherited. An extending interface may narrow a property but not widen it, and
 * the `patch` below accepts more bodies than the core one.
 */
export interface DeviceExchanges extends Pick<DeviceKindExchanges, '/devices'> {
  '/devices': { get: { answer: { items: Device[] } } }
  '/devices/{device_id}': {
    /**
     * `Omit` has to take the old body out first. Intersecting with it would demand the kind change
     * in each request, and a plain `{ name }` would no longer fit.
     */
    patch: Omit<KindChange, 'body'> & { body: KindChange['body'] | { name: string } }
    delete: { path: { device_id: string }; answer: undefined }
  }
  '/me/device/capabilities': { put: { body: DeviceCapabilities; answer: undefined } }
}

/**
 * `/profiles` has only `post` here; the `get` that `loadProfiles` relies on comes in through the
 * intersection with the imported exchanges.
 */
export interface ProfileExchanges {
  '/profiles': { post: { body: NewProfile; answer: Profile } }
  '/profiles/{profile_id}': {
    patch: {
      path: { profile_id: string }
      /**
       * The `current_` fields prove the right to change and stand beside the patch, so a new value
       * and the old proof can travel in one request.
       */
      body: ProfilePatch & { current_pin?: string; current_password?: string }
      answer: Profile
    }
    /**
     * The proof travels in headers, not in a body. Header values cannot hold characters above
     * U+00FF, hence the byte form: "é" is the bytes C3 A9 and is sent as the two characters "Ã©".
     */
    delete: {
      path: { profile_id: string }
      /** The password travels as its UTF-8 bytes, one character each. */
      headers: { 'X-Orvan-Profile-Pin'?: string; 'X-Orvan-Password'?: string }
      answer: undefined
    }
  }
  '/profiles/{profile_id}/select': { post: { path: { profile_id: string }; body: ProfileProof; answer: undefined } }
  '/profiles/leave-kids': { post: { body: { profile_id: string } & ProfileProof; answer: undefined } }
  '/profiles/{profile_id}/reset-pin': { post: { path: { profile_id: string }; body: StepUpProof; answer: undefined } }
  '/profiles/{profile_id}/avatar': {
    /**
     * Neither method answers with the profile, unlike `/me/avatar`, so the new state has to be
     * read separately.
     */
    put: { path: { profile_id: string }; body: Blob; answer: undefined }
    delete: { path: { profile_id: string }; answer: undefined }
  }
}

/**
 * An intersection and not a chain of `extends`: methods for the same path add up, where an
 * inherited path would be replaced by its redeclaration.
 */
export type AccountsExchanges = CoreExchanges &
  HintExchanges &
  SignInExchanges &
  RecoveryExchanges &
  InviteExchanges &
  PasskeyExchanges &
  AccountExchanges &
  DeviceExchanges &
  ProfileExchanges
