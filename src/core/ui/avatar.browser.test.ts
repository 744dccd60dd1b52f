/*
 * Follows an avatar from the chosen file to the picture on show: which files are refused, how very
 * large ones are cut down, which addresses are built, and what the component falls back to when
 * one fails. Test pictures are drawn on a canvas and the result is read back pixel by pixel, so
 * the browser's own decoding takes part. `shellLink.img` and the session are shared state and are
 * reset after use.
 */
import { createRawSnippet } from 'svelte'
import { afterEach, expect, test } from 'vitest'
import { page } from 'vitest/browser'
import { render } from 'vitest-browser-svelte'
import { type Account, session } from '../app/session.svelte.ts'
import { shellLink } from '../platform/native-shell.ts'
import AvatarPicture from './AvatarPicture.svelte'
import { avatarCandidates, avatarUpload, checkAvatarFile } from './avatar.ts'

afterEach(() => {
  shellLink.img = ''
})

const file = (type: string, size: number) => new Blob([new Uint8Array(size)], { type })

test('the type of a file is judged before its size', () => {
  const limit = 2 * 1024 * 1024
  // Exactly 2 MiB still passes and one byte more does not. The `image/bmp` file breaks both rules
  // and is told of its type.
  expect(checkAvatarFile(file('image/gif', limit))).toBeUndefined()
  expect(checkAvatarFile(file('image/png', limit + 1))).toEqual({ key: 'account.avatar.tooLarge' })
  expect(checkAvatarFile(file('image/bmp', limit + 1))).toEqual({ key: 'account.avatar.unreadable' })
})

/** Red, with a blue square of the smaller side in the middle. */
async function picture(width: number, height: number): Promise<Blob> {
  const canvas = new OffscreenCanvas(width, height)
  const context = canvas.getContext('2d')
  const side = Math.min(width, height)
  if (context) {
    context.fillStyle = 'red'
    context.fillRect(0, 0, width, height)
    context.fillStyle = 'blue'
    context.fillRect((width - side) / 2, (height - side) / 2, side, side)
  }
  return canvas.convertToBlob()
}

test('very large pictures shrink to their middle, others go as they are', async () => {
  // This is exactly the pixel limit, so the same Blob comes back.
  const largest = await picture(2048, 2048)
  expect((await avatarUpload(largest)).body).toBe(largest)

  // 4100 × 1024 is 4,198,400 pixels, just over the limit of 4,194,304. The cut starts at x = (4100
  // − 1024) / 2 = 1538 and is 1024 wide, which is precisely the blue square; red near either edge
  // would betray a cut off the centre or a squeezed whole.
  const { body } = await avatarUpload(await picture(4100, 1024))
  const image = await createImageBitmap(body)
  expect([image.width, image.height]).toEqual([256, 256])
  const context = new OffscreenCanvas(256, 256).getContext('2d')
  context?.drawImage(image, 0, 0)
  for (const x of [2, 128, 253]) expect([...(context?.getImageData(x, 128, 1, 1).data ?? [])]).toEqual([0, 0, 255, 255])

  const broken = file('image/png', 10)
  expect((await avatarUpload(broken)).body).toBe(broken)
})

test("a profile's own picture comes before the account's", () => {
  shellLink.img = '&g=x'
  const account = { avatar_updated_at: '2024-01-02T03:04:05Z' }
  const picture = 'http://s/api/v1/me/avatar?v=2024-01-02T03%3A04%3A05Z&g=x'
  expect(avatarCandidates('http://s', { id: 'a b', avatar_updated_at: '1' }, account)).toEqual([
    'http://s/api/v1/profiles/a%20b/avatar?v=1&g=x',
    picture,
  ])
  // A profile without a picture leaves its place empty, so the account's stays second. Without a
  // profile there is no candidate at all, even though the account has a picture.
  expect(avatarCandidates('http://s', { id: 'a' }, account)).toEqual([undefined, picture])
  expect(avatarCandidates('http://s', undefined, account)).toEqual([undefined, undefined])
})

test('a picture that fails gives way to the next one, and at last to the initial', async () => {
  session.signedIn({ session_id: 's', avatar_updated_at: '2' } as Account)
  const children = createRawSnippet(() => ({ render: () => '<b>M</b>' }))
  await render(AvatarPicture, { profile: { id: 'p', avatar_updated_at: '1' }, children })
  const shown = () => document.querySelector('img')?.src ?? ''
  expect(shown()).toContain('/profiles/p/avatar?v=1')
  document.querySelector('img')?.dispatchEvent(new Event('error'))
  await expect.poll(shown).toContain('/me/avatar?v=2')
  document.querySelector('img')?.dispatchEvent(new Event('error'))
  await expect.element(page.getByText('M', { exact: true })).toBeVisible()
  session.anonymous()
})
