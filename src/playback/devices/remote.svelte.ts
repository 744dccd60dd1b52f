import { openVideo } from '#core/app/video.svelte.ts'
import { viewer } from '#core/app/viewer.svelte.ts'
import { type HubMessage, hub } from '#core/hub/hub.svelte.ts'
import { readCommand } from '../messages.ts'
import { loadHost, localNowPlaying } from './here.svelte.ts'
import { incoming } from './incoming.svelte.ts'
import { outgoing } from './outgoing.svelte.ts'
import { remoteControl } from './remote-control.svelte.ts'
import { remoteDevices } from './remote-devices.svelte.ts'
import { runCommand } from './run-command.ts'
import { StateReport } from './state-report.ts'

const REPORT_MS = 2000

function hear({ type, re, data = {} }: HubMessage): void {
  if (type === 'command') {
    const command = readCommand(data.command)
    if (command) runCommand(command).catch((error) => console.error('remote: command failed', error))
  } else if (type === 'handoff.offer') incoming.receive(data)
  else if (type === 'handoff.result') outgoing.answered(data)
  else if (type === 'error' && re) {
    outgoing.refused(re, data.code)
    remoteControl.refused(re)
  }
}

/** Lets the account's devices know, steer, send and take what they play; answers the stop. */
export function startRemote(): () => void {
  const report = new StateReport((message) => hub.send(message))
  const update = () => {
    if (hub.status === 'open') report.publishState(localNowPlaying())
    else report.forget()
  }
  const timer = setInterval(update, REPORT_MS)
  const reset = () => {
    for (const store of [outgoing, incoming, remoteControl]) store.reset()
  }
  const stops = [
    () => clearInterval(timer),
    // What was offered or asked for was so by somebody who has gone.
    viewer.onChange(reset),
    hub.listen(hear),
    $effect.root(() => {
      $effect(update)
      $effect(() => {
        // A film that plays elsewhere may come here, and should not wait for its player.
        const near = remoteDevices.playing.some(({ playing }) => playing.media === 'video')
        if (near || openVideo.itemId) loadHost().catch(console.error)
      })
      $effect(() => void remoteDevices.refresh())
    }),
  ]
  return () => {
    for (const stop of stops) stop()
    reset()
    remoteDevices.reset()
  }
}
