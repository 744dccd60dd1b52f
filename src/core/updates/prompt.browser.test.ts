/*
 * Raises updates through the exported functions of prompt.ts and reads the resulting bar back from
 * the DOM. Time is faked, so `pass` both moves the clock and gives the page a real moment to
 * render. The state inside prompt.ts, such as the mounted bar, the declined build and the
 * registered busy checks, lives on from test to test; only the session storage and the current
 * kind are cleared before each.
 */
import { beforeEach, expect, it, vi } from 'vitest'
import { registerBusy } from '../app/busy.ts'
import { type ServerMeta, serverMeta } from '../app/meta.svelte.ts'
import { CLIENT } from '../app/server.ts'
import { setOpenVideo } from '../app/video.svelte.ts'
import { nativeAvailable, outdated, schemaTooNew, startUpdates } from './prompt.ts'
import { updatePrompt } from './update-prompt.svelte.ts'

/**
 * Taken before the clock is faked, because `pass` has to wait in real time.
 */
const { setTimeout } = window
const shown = () => document.querySelector('[data-kind]')
const kind = () => shown()?.getAttribute('data-kind')
const buttons = () => [...(shown()?.querySelectorAll('button') ?? [])].map((button) => button.textContent?.trim())

async function pass(ms: number) {
  await vi.advanceTimersByTimeAsync(ms)
  await new Promise((resolve) => setTimeout(resolve, 20))
}

beforeEach(() => {
  sessionStorage.clear()
  // `raiseUpdate` ignores everything while a blocking kind is set, so a refusal left by one test
  // would silence the next.
  updatePrompt.kind = undefined
  vi.useFakeTimers()
  return () => void vi.useRealTimers()
})

it('offers the build that the server names when there can be no background worker, once', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  // A failed registration makes `startUpdates` fall back to comparing builds in
  // `serverMeta.onMeta`.
  vi.spyOn(navigator.serviceWorker, 'register').mockRejectedValue(new Error('insecure'))
  const read = async (build: string) => {
    serverMeta.meta = { version: '1.0.0', build } as ServerMeta
    serverMeta.onMeta?.(serverMeta.meta)
    await pass(0)
    return kind()
  }
  await startUpdates()
  expect(await read(CLIENT.split('+')[1] ?? '')).toBeUndefined()
  expect(await read('next')).toBe('ready')
  // The first button puts the offer off: "next" is remembered as declined and stays silent, while
  // "after next" differs from it and is offered.
  shown()?.querySelector('button')?.click()
  expect(await read('next')).toBeUndefined()
  expect(await read('after next')).toBe('ready')
  shown()?.querySelector('button')?.click()
})

it('holds an offer back while a video is open, and a refusal never', async () => {
  const install = vi.fn(async () => {})
  setOpenVideo('film')
  nativeAvailable(install)
  await pass(5000)
  // prompt.ts counts an open video as busy, and the offer looks again every second until that
  // ends.
  expect(shown()).toBeNull()
  setOpenVideo()
  await pass(5000)
  expect([kind(), buttons()]).toEqual(['native', ['Later', 'Update']])
  shown()?.querySelector('button')?.click()
  await pass(5000)
  expect(shown()).toBeNull()

  // Without this the page of this test would reload.
  let busy = true
  registerBusy(() => busy)
  schemaTooNew()
  await pass(0)
  expect([kind(), buttons(), shown()?.role]).toEqual(['schema', ['Reload'], 'alert'])
  outdated()
  nativeAvailable(install)
  await pass(0)
  expect(kind()).toBe('schema')

  // The automatic reload gives up after 120 seconds of being busy, so the idle time that follows
  // must not bring it back.
  await pass(125_000)
  busy = false
  await pass(600_000)
  expect(sessionStorage.getItem('orvan.autoReload')).toBeNull()
  expect(kind()).toBe('schema')
})

it('leaves the page alone while it holds what somebody has typed, also once they have pressed "Save"', async () => {
  // Where nothing can be kept there is no reload, which would end this test.
  const keep = vi.spyOn(Storage.prototype, 'setItem').mockReturnValue()
  const [field, box, save] = [
    document.createElement('input'),
    document.createElement('input'),
    document.createElement('button'),
  ]
  box.type = 'checkbox'
  document.body.append(field, box, save)
  field.value = 'Films for long evenings'
  for (const changed of [field, box]) changed.dispatchEvent(new InputEvent('input', { bubbles: true }))
  // With the focus on the button, only the recorded input event still marks the field as typed
  // into.
  save.focus()
  outdated()
  await pass(10_000)
  expect(keep).not.toHaveBeenCalled()

  field.remove()
  await pass(2000)
  // The ticked box is still there, so it does not count as typed text; the next two-second check
  // gets as far as asking for a reload.
  expect(keep).toHaveBeenCalledExactlyOnceWith('orvan.autoReload', expect.any(String))
  box.remove()
  save.remove()
})
