/*
 * Turns stored accounts and profiles into what the client may read, leaving out secrets and adding
 * facts worked out from the session.
 */
import type { Account, Profile } from '#accounts/records.ts'
import type { Settings } from '../household.ts'
import type { AccountState, ProfileState, Session } from './state.ts'

/**
 * The setting for files wins whenever it is present, even as false; only without it does the
 * general one count.
 */
export const mayDownloadFiles = ({ role, share }: AccountState): boolean =>
  role === 'admin' || (share?.may_download_file ?? share?.may_download ?? false)

/** The signed-in account as the client reads it. */
export function accountView({ id, account }: Session, root: string, settings: Settings): Account {
  const { email, email_verified, display_name, role, picture, share, passkeys } = account
  // Passkeys are bound to a host, so they are stale once none was made for this one.
  const host = new URL(root).hostname
  return {
    id: account.id,
    email,
    email_verified,
    display_name,
    session_id: id,
    ...(picture && { avatar_updated_at: picture.updated_at }),
    may_download_file: mayDownloadFiles(account),
    passkeys_stale: passkeys.length > 0 && passkeys.every((passkey) => passkey.host !== host),
    role,
    may_invite: role === 'admin' || settings.members_may_invite,
    ...(share && { share }),
  }
}

export function profileView(profile: ProfileState, session: Session): Profile {
  const { pin, picture, hints: _, ...shown } = profile
  return {
    ...shown,
    has_pin: pin !== undefined,
    selected: session.profile === profile,
    ...(picture && { avatar_updated_at: picture.updated_at }),
  }
}
