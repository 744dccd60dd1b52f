/*
 * Renders the backdrop and the trailer of a title page in a browser and checks what they do to the
 * document around them: the accent colour on the root element, the depth while scrolling, the
 * loading state, the frame of a video and the focus.
 */
import { expect, test, vi } from 'vitest'
import { render } from 'vitest-browser-svelte'
import Backdrop from '#core/cards/Backdrop.svelte'
import { i18n } from '#core/i18n/i18n.svelte.ts'
import Trailer from '#discover/Trailer.svelte'

await i18n.ready()
await i18n.ensure('discover')

/**
 * Reads the inline style of the root element, so an empty result means that no picture has its
 * colour set there.
 */
const accent = () => document.documentElement.style.getPropertyValue('--acc')
const grey = { ref: 'grey', placeholder: '00GwBz' }
const red = { ref: 'red', placeholder: '00TSUA' }

test('the page takes the colours of its picture and gives them back', async () => {
  const { rerender, unmount } = await render(Backdrop, { image: grey })
  const first = accent()
  expect(first).toContain('hsl(')
  await rerender({ image: red })
  expect(accent()).not.toBe(first)
  // The next page may set its own before this one has gone.
  const next = await render(Backdrop, { image: grey })
  // The older backdrop goes while the newer one stands. It must not clear a colour that now
  // belongs to the other, so the property is empty only after both are gone.
  await unmount()
  expect(accent()).toBe(first)
  await next.unmount()
  expect(accent()).toBe('')
})

test('the picture steps back as the page is scrolled, and a broken one does not load for ever', async () => {
  const { container } = await render(Backdrop, { image: red })
  const backdrop = container.querySelector<HTMLElement>('.backdrop')
  // Without this tall block the document might have nothing to scroll.
  const room = document.createElement('div')
  room.style.height = '4000px'
  document.body.append(room)
  // Half the depth is reached at 210 pixels, and 900 shows that the value stops at 1.
  for (const [y, depth] of [
    [210, '0.5'],
    [900, '1'],
  ] as const) {
    scrollTo(0, y)
    await vi.waitFor(() => expect(backdrop?.style.getPropertyValue('--depth')).toBe(depth))
  }
  room.remove()
  await vi.waitFor(() => expect(backdrop?.classList.contains('loading')).toBe(false))
})

const video = (key: string, name: string) => ({ key, name, type: 'teaser' })

test('a chosen video plays at once, and nothing is asked of the video site before', async () => {
  // The policy blocks the load of the frame, so the test can look at the iframe element without
  // reaching the video site.
  const policy = document.createElement('meta')
  policy.httpEquiv = 'Content-Security-Policy'
  policy.content = "frame-src 'none'"
  document.head.append(policy)
  const { container, getByRole } = await render(Trailer, {
    videos: [video('abcdef', 'One'), video('ghijkl', 'Two')],
    id: 'x',
  })
  expect(container.querySelector('iframe')).toBeNull()
  await getByRole('button', { name: 'Two' }).click()
  const frame = container.querySelector('iframe')
  expect(frame?.src).toContain('/embed/ghijkl?')
  expect(frame?.getAttribute('sandbox')).toBe('allow-scripts allow-same-origin allow-presentation')

  // The play button goes when it is pressed; the focus stays at its place, outside the frame.
  const single = await render(Trailer, { videos: [video('mnopqr', 'Three')] })
  await single.getByRole('button', { name: /Three/ }).click()
  await expect.poll(() => document.activeElement).toBe(single.container.querySelector('iframe')?.parentElement)
})

test('one video needs no list, and a key that is none hides the player', async () => {
  expect(
    (await render(Trailer, { videos: [video('abcdef', 'One')] })).container.querySelectorAll('button'),
  ).toHaveLength(1)
  // The first key is too short to be accepted, and the player stays away although the second video
  // has a usable one.
  const { container } = await render(Trailer, { videos: [video('abc', 'One'), video('ghijkl', 'Two')] })
  expect(container.querySelector('button, iframe')).toBeNull()
})

test('a plain picture leaves the colours of the page alone', async () => {
  await render(Backdrop, { image: red, plain: true })
  expect(accent()).toBe('')
})
