import type { BearerTokens } from '#core/api/records.ts'
import type { ProfilePrivacy, RatingCap } from '#core/app/profiles.svelte.ts'
import type { Account } from '#core/app/session.svelte.ts'
import type { MediaCaps } from '#core/media/records.ts'

export type { Profile, ProfileList } from '#core/app/profiles.svelte.ts'
export type { Account, ProfilePrivacy, RatingCap }

/** The answer of every call that signs in. */
export interface SignInReply {
  account: Account
  /** Only for native shells, which asked for them with `token_delivery`. */
  tokens?: BearerTokens
  device_key?: string
}

/** A mailed code that is waited for. */
export interface CodeChallenge {
  challenge: string
  /** Where the code went. */
  email: string
}

export interface DeviceCodeStart {
  device_code: string
  user_code: string
  verification_uri: string
  verification_uri_complete: string
  interval_s: number
}

export interface DeviceCodePoll {
  /** Every other value than the first three means that the answer is still awaited. */
  status: 'approved' | 'denied' | 'expired' | 'pending'
  /** Present once approved. */
  sign_in?: SignInReply
  interval_s?: number
}

/** A device that waits for approval. */
export interface LinkRequest {
  user_code: string
  /** What the device reported about itself. */
  agent_name?: string
  /** The name the device gives itself. */
  device_name?: string
  network?: string
  requested_at: string
}

export type DeviceKind = 'browser' | 'phone' | 'tablet' | 'tv' | 'desktop' | 'car' | 'other'

export interface AccountSession {
  id: string
  device_name: string
  device_kind: DeviceKind
  last_seen_at: string
  ip?: string
  current: boolean
  /** Opened by a mailed link. */
  signin_link: boolean
  /** The first sign-in from that device. */
  new_device: boolean
}

export interface DeviceCapabilities {
  /** Accepts remote control and hand-off. */
  remote_target: boolean
  /** What the device can decode. */
  media?: MediaCaps
  offline_target?: boolean
}

/** A device that ever signed in to the account. */
export interface Device {
  id: string
  name: string
  kind: DeviceKind
  online: boolean
  last_seen_at?: string
  signed_in: boolean
  offline_bytes: number
  current: boolean
  profile_id?: string
  capabilities: DeviceCapabilities
}

export interface OidcProvider {
  id: string
  display_name: string
}

export interface LinkedIdentity {
  provider: string
  display_name: string
  linked_at: string
}

export interface RequestRule {
  allowed: boolean
  approval: 'manual' | 'auto'
  /** Absent without a monthly limit. */
  quota_per_month?: number
}

export interface RequestRules {
  films: RequestRule
  series: RequestRule
  uhd: RequestRule
  music: RequestRule
  /** May decide other members' requests. */
  manage: boolean
}

/** What an account other than an administrator may open. */
export interface Share {
  all_libraries: boolean
  libraries: string[]
  collections: string[]
  folders: string[]
  may_download: boolean
  /** `may_download` stands for it when absent. */
  may_download_file?: boolean
  /** Highest age opened; none without a limit. */
  rating_cap?: number | null
  requests: RequestRules
}

/** What an invitation shows before the account exists. */
export interface InviteLanding {
  inviter: { display_name?: string }
  expires_at: string
  /** The address the invitation is bound to. */
  email_hint?: string
  /** An address must be proven before the sign-up. */
  verify_address: boolean
  share: Share
}

/** A sign-in method that was added lately, as the password reset lists it. */
export interface ResetMethod {
  id: string
  kind: 'passkey' | 'provider'
  name: string
  added_at: string
  device?: string
  ip?: string
  /** Whether the device that added it is still signed in. */
  origin?: 'live_session' | 'ended_session'
}

export interface ResetMethods {
  items: ResetMethod[]
  /** The address was never confirmed: the reset removes every method whatever is chosen. */
  drops_all: boolean
}

export interface EmailStatus {
  password: boolean
  passkey: boolean
  /** Signed in or proven within the last ten minutes. */
  fresh_sign_in: boolean
  mail_configured: boolean
  pending?: { new_email: string; expires_at: string }
}

export type StepUpKind = 'passkey' | 'code' | 'password' | 'provider'

export interface SecurityStatus {
  /** Every password sign-in also asks for a mailed code. */
  signin_code: boolean
  password_signin: boolean
  has_password: boolean
  mail_configured: boolean
  /** There is a passkey or a linked account, so password sign-in may be turned off. */
  strong_method: boolean
  proofs: StepUpKind[]
}

export interface PasswordSigninResult {
  security: SecurityStatus
  ended_sessions: number
}

export interface Passkey {
  id: string
  name: string
  last_used_at?: string
  synced: boolean
  clone_warning: boolean
  /** Made for an earlier address of the server. */
  stale: boolean
}

/** A WebAuthn ceremony; byte members of the options are base64url text. */
export interface PasskeyChallenge<Options = PasskeyCreationOptions | PasskeyRequestOptions> {
  challenge_id: string
  options: Options
}

export interface PasskeyDescriptor {
  type: 'public-key'
  id: string
  transports?: string[]
}

export interface PasskeyCreationOptions {
  challenge: string
  rp: { id?: string; name: string }
  user: { id: string; name: string; displayName: string }
  pubKeyCredParams: { type: 'public-key'; alg: number }[]
  timeout?: number
  excludeCredentials?: PasskeyDescriptor[]
  authenticatorSelection?: {
    residentKey?: 'required' | 'preferred' | 'discouraged'
    requireResidentKey?: boolean
    userVerification?: 'required' | 'preferred' | 'discouraged'
  }
  attestation?: 'none'
}

export interface PasskeyRequestOptions {
  challenge: string
  rpId?: string
  timeout?: number
  allowCredentials?: PasskeyDescriptor[]
  userVerification?: 'required' | 'preferred' | 'discouraged'
}

/** A credential on the wire: byte members are base64url without padding. */
export interface PasskeyCredential {
  id: string
  rawId: string
  type: string
  clientExtensionResults: object
  authenticatorAttachment?: string
  response:
    | { clientDataJSON: string; attestationObject: string; transports: string[] }
    | { clientDataJSON: string; authenticatorData: string; signature: string; userHandle: string }
}

/** A passkey as proof of presence. */
export interface PasskeyAssertion {
  challenge_id: string
  credential: PasskeyCredential
}

/** A typed mailed code. */
export interface CodeProof {
  challenge: string
  code: string
}

/** Exactly one proof of identity. */
export type StepUpProof =
  | { passkey: PasskeyAssertion; code?: never; password?: never }
  | { code: CodeProof; passkey?: never; password?: never }
  | { password: string; passkey?: never; code?: never }

export interface NewProfile {
  name: string
  color: string
  pin?: string
  kids?: true
  rating_cap?: RatingCap
  audio_langs?: string[]
  sub_langs?: string[]
  privacy?: ProfilePrivacy
}

/** Only what changed; a typed `pin` wins over `clear_pin`. */
export interface ProfilePatch {
  name?: string
  color?: string
  kids?: boolean
  rating_cap?: RatingCap
  pin?: string
  clear_pin?: true
  audio_langs?: string[]
  sub_langs?: string[]
  privacy?: ProfilePrivacy
  /** The subtitle look, owned by the player. */
  sub_style?: unknown
}

/** Proves that a profile with a PIN may be used: the PIN or the account's password. */
export interface ProfileProof {
  pin?: string
  password?: string
}
