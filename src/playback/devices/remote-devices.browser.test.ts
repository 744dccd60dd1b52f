/*
 * Checks which devices `remoteDevices` offers and how often it reads their list. `know` sets up an
 * open hub, the presences and the API's answers, then does a first read, so the tests begin with
 * one request already in `sent`. From there they change the profile or the hub's count of changes
 * and look at the items, the requests or the sheet that shows them.
 */
import { flushSync } from 'svelte'
import { SvelteMap } from 'svelte/reactivity'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { page } from 'vitest/browser'
import { render } from 'vitest-browser-svelte'
import type { Device } from '#accounts/records.ts'
import { type Profile, profileState } from '#core/app/profiles.svelte.ts'
import { type DevicePresence, hub } from '#core/hub/hub.svelte.ts'
import { answerApi } from '#core/testing/api.ts'
import HandoffSheet from '../HandoffSheet.svelte'
import { startRemote } from './remote.svelte.ts'
import { remoteDevices } from './remote-devices.svelte.ts'

const device = (id: string, more: Partial<Device> = {}): Device => ({
  id,
  name: id,
  kind: 'browser',
  online: true,
  signed_in: true,
  offline_bytes: 0,
  current: false,
  profile_id: 'anna',
  capabilities: { remote_target: true },
  ...more,
})
const anna: Profile = { id: 'anna', name: 'Anna', color: '#6c8cff', kids: false, has_pin: false, selected: true }

/**
 * Makes these devices known. An offline one is in the list but has no presence.
 */
async function know(...devices: Device[]) {
  const online = devices
    .filter((each) => each.online)
    .map(({ id }): [string, DevicePresence] => [id, { device_id: id, online: true }])
  vi.spyOn(hub, 'status', 'get').mockReturnValue('open')
  // `refresh` does nothing with fewer than two presences, so this page's own is added: a single
  // online device then makes two.
  vi.spyOn(hub, 'presence', 'get').mockReturnValue(new Map([['this', { device_id: 'this', online: true }], ...online]))
  const sent = answerApi({
    'GET /devices': { items: devices },
    'GET /me/continue?limit=1&resume_only=true': { items: [] },
  })
  await remoteDevices.refresh()
  return sent
}

beforeEach(() => profileState.set({ items: [anna], max: 3 }))
// This also forgets the count of the last read. Otherwise the next `know` would meet the same
// count and skip its read.
afterEach(() => remoteDevices.reset())

test('only devices that are there, signed in and willing take playback; a child’s only the own profile’s', async () => {
  await know(
    device('tv'),
    device('asleep', { online: false }),
    device('signed out', { signed_in: false }),
    device('old app', { capabilities: { remote_target: false } }),
    device('this', { current: true }),
    device('brother', { profile_id: 'max' }),
  )
  const names = () => remoteDevices.items.map(({ device: { name } }) => name)
  expect(names()).toEqual(['tv', 'brother'])
  // The same devices and no new read: `items` is derived from the profile too, and for a child
  // `brother` drops out because its profile is `max`.
  profileState.set({ items: [{ ...anna, kids: true }], max: 3 })
  expect(names()).toEqual(['tv'])
})

test('the list is read once per change', async () => {
  const sent = await know(device('tv'))
  await remoteDevices.refresh()
  // The count has not moved since the read in `know`, so this call returns before asking.
  expect(sent).toHaveLength(1)
  vi.spyOn(hub, 'changes', 'get').mockReturnValue(7)
  // The first call marks itself as reading before it waits, so the second returns at once. When
  // the read ends, `refresh` calls itself, finds 7 already seen and stops: one more request, not
  // two.
  await Promise.all([remoteDevices.refresh(), remoteDevices.refresh()])
  expect(sent).toHaveLength(2)
})

test('changes are heard of also after one that came during a read', async () => {
  const sent = await know(device('tv'))
  // A reactive map behind the getter lets the effect in `startRemote` notice a new count, which a
  // fixed return value would not.
  const counts = new SvelteMap([['changes', 1]])
  vi.spyOn(hub, 'changes', 'get').mockImplementation(() => counts.get('changes') ?? 0)
  const stop = startRemote()
  const change = (count: number) => flushSync(() => counts.set('changes', count))
  change(2)
  change(3)
  // One read from `know`, one started by the effect, and one that follows it for what changed
  // meanwhile.
  await expect.poll(() => sent.length).toBe(3)
  // This is heard only if the effect that ran during a read still looked at `hub.changes` before
  // it returned.
  change(4)
  await expect.poll(() => sent.length).toBe(4)
  stop()
})

test('without anything to send the devices wait', async () => {
  await know(device('tv'))
  await render(HandoffSheet, { props: { onclose: () => {} } })
  await expect.element(page.getByText('Start something first, then send it from here.')).toBeVisible()
  await expect.element(page.getByRole('button', { name: 'Continue on tv' })).toBeDisabled()
})
