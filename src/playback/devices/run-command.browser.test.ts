/*
 * Gives each command twice to `runCommand` with a spy on the `music` method it should reach: first
 * while `engaged` is false, then while it is true. Exactly one recorded call shows that the first
 * was dropped and the second carried out.
 */
import { afterEach, expect, test, vi } from 'vitest'
import type { RemoteCommand } from '../messages.ts'
import { music } from '../music.ts'
import { musicState } from '../music-state.svelte.ts'
import { runCommand } from './run-command.ts'

afterEach(() => void Object.assign(musicState, { engaged: false, position: 0 }))

// A skip becomes a seek: from position 42, -10 gives 32. Muting alone still passes the current
// volume, here 1.
test.each<[RemoteCommand, keyof typeof music, unknown[]]>([
  [{ action: 'play' }, 'resume', []],
  [{ action: 'pause' }, 'pause', []],
  [{ action: 'next' }, 'next', []],
  [{ action: 'stop' }, 'stop', []],
  [{ action: 'seek', position_s: 12 }, 'seek', [12]],
  [{ action: 'skip', delta_s: -10 }, 'seek', [32]],
  [{ action: 'volume', muted: true }, 'setVolume', [1, true]],
])('%o steers music that plays here, and none that only lies in the queue', async (command, name, args) => {
  const steered = vi.spyOn(music, name).mockResolvedValue()
  await runCommand(command)
  Object.assign(musicState, { engaged: true, position: 42 })
  await runCommand(command)
  expect(steered.mock.calls).toEqual([args])
})
