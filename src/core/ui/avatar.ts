import type { Message } from '../api/errors.ts'
import { within } from '../api/traits.ts'
import { API_PREFIX } from '../app/server.ts'
import { pictureAddress } from '../plain/picture-address.ts'
import { shellLink } from '../platform/native-shell.ts'

export const AVATAR_TYPES = ['image/png', 'image/jpeg', 'image/gif', 'image/webp'] as const

const MAX_BYTES = 2 * 1024 * 1024
const MAX_PIXELS = 2048 * 2048
const SIDE = 256

/** Why a file cannot become a picture; nothing when it can. */
export function checkAvatarFile(file: Blob): Message | undefined {
  if (!AVATAR_TYPES.some((type) => type === file.type)) return { key: 'account.avatar.unreadable' }
  if (file.size > MAX_BYTES) return { key: 'account.avatar.tooLarge' }
}

/** The request options that send a picture as raw bytes. */
export async function avatarUpload(file: Blob) {
  return {
    ...within(600_000),
    body: await cutDown(file),
    bodySerializer: (body: unknown) => body as Blob,
    headers: { 'Content-Type': 'application/octet-stream' },
  }
}

/** Very large pictures shrink to their centred square; whatever cannot be read goes as it is. */
async function cutDown(file: Blob): Promise<Blob> {
  const address = URL.createObjectURL(file)
  try {
    const image = new Image()
    image.src = address
    await image.decode()
    const { naturalWidth: width, naturalHeight: height } = image
    if (width * height <= MAX_PIXELS) return file
    const canvas = document.createElement('canvas')
    canvas.width = canvas.height = SIDE
    const context = canvas.getContext('2d')
    if (!context) return file
    const side = Math.min(width, height)
    context.drawImage(image, (width - side) / 2, (height - side) / 2, side, side, 0, 0, SIDE, SIDE)
    return (await new Promise<Blob | null>((resolve) => canvas.toBlob(resolve))) ?? file
  } catch {
    return file
  } finally {
    URL.revokeObjectURL(address)
  }
}

interface HasAvatar {
  avatar_updated_at?: string | undefined
}

/** The picture of a profile when its id is given, else of the account; nothing without a picture. */
export function avatarUrl(base: string, owner: HasAvatar, profileId?: string): string | undefined {
  if (!owner.avatar_updated_at) return
  const path = profileId === undefined ? 'me' : `profiles/${encodeURIComponent(profileId)}`
  const query = `v=${encodeURIComponent(owner.avatar_updated_at)}`
  return pictureAddress(base + API_PREFIX, `${path}/avatar`, query, shellLink.img)
}

/** Pictures for a profile, the best one first. */
export const avatarCandidates = (
  base: string,
  profile?: HasAvatar & { id: string },
  account?: HasAvatar,
): [string | undefined, string | undefined] => [
  profile && avatarUrl(base, profile, profile.id),
  profile && account && avatarUrl(base, account),
]
