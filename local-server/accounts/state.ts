import type { DeviceCapabilities, DeviceKind, ProfilePrivacy, RatingCap, Share, StepUpKind } from '#accounts/records.ts'
import type { HintSettings } from '#core/hints/exchanges.ts'
import type { PasskeyKey } from './passkeys/webauthn.ts'
import type { Secret } from './secrets.ts'

export interface Picture {
  bytes: Uint8Array<ArrayBuffer>
  type: string
  updated_at: string
}

/** One viewer of an account. */
export interface ProfileState {
  id: string
  name: string
  color: string
  kids: boolean
  rating_cap?: RatingCap | undefined
  pin?: Secret | undefined
  picture?: Picture | undefined
  audio_langs: string[]
  sub_langs: string[]
  privacy: ProfilePrivacy
  sub_style?: unknown
  hints: HintSettings
  /** Of the sample household: it has watched, searched and kept lists before the server started. */
  has_past?: boolean
}

export interface DeviceState {
  id: string
  /** Kept by native shells to be recognised after signing out. */
  key: string
  name: string
  kind: DeviceKind
  last_seen_at: string
  offline_bytes: number
  /** The profile used last on the device. */
  profile?: ProfileState | undefined
  capabilities: DeviceCapabilities
}

/** Who added a sign-in method, as a password reset tells it. */
export interface Origin {
  added_at: number
  session: Session | undefined
}

export interface PasskeyState extends PasskeyKey {
  name: string
  transports: string[]
  clone_warning: boolean
  /** The host it was made for. */
  host: string
  last_used_at?: string
  origin: Origin
}

export interface IdentityState {
  provider: string
  /** The person's id at the provider. */
  subject: string
  display_name: string
  origin: Origin
}

export interface AccountState {
  id: string
  email: string
  email_verified: boolean
  display_name: string
  role: 'admin' | 'member'
  suspended: boolean
  /** In milliseconds; absent until the first sign-in. */
  last_active_at?: number
  /** What a member may open; administrators may open everything. */
  share?: Share
  password?: Secret
  /** Signing in with the password is allowed. */
  password_signin: boolean
  /** A password sign-in also asks for a mailed code. */
  signin_code: boolean
  picture?: Picture | undefined
  profiles: ProfileState[]
  devices: DeviceState[]
  passkeys: PasskeyState[]
  identities: IdentityState[]
  email_change?: { new_email: string; expires_at: number } | undefined
}

export type SignInMethod = 'password' | 'signin_link' | 'passkey' | 'provider' | 'device_code'

/** One sign-in. */
export interface Session {
  id: string
  account: AccountState
  device: DeviceState
  /** The profile chosen for this sign-in. */
  profile?: ProfileState | undefined
  method: SignInMethod
  /** When the person last proved who they are, in milliseconds, and with what. */
  proven_at: number
  proven_by: SignInMethod | StepUpKind
  last_seen_at: number
  ip: string
  new_device: boolean
  ended: boolean
}
