/*
 * Replaces the hub's `send` with one that adds `driving` from the car store to state messages and
 * keeps their data. The store's reports and the hub's hello send that data again, and the returned
 * function puts the former `send` back.
 */
import { closeVideo, openVideo } from '../app/video.svelte.ts'
import type { HubMessage } from '../hub/messages.ts'
import { car } from './car.svelte.ts'

/** What the service needs of the hub. */
export interface CarHub {
  send(message: HubMessage): boolean
  onHello(callback: () => void): () => void
}

/** Tells the server and the other devices while this one drives, and keeps video closed meanwhile. */
export function startCar(hub: CarHub): () => void {
  const { send } = hub
  let state: HubMessage['data'] = {}
  let wasDriving = false

  hub.send = (message) => {
    if (message.type !== 'state') return send.call(hub, message)
    // A caller's own `driving` is dropped, so that a resent state carries none that is out of
    // date.
    const { driving: _, ...data } = message.data ?? {}
    state = data
    return send.call(hub, { ...message, data: car.driving ? { ...data, driving: true } : data })
  }
  const resend = () => hub.send({ type: 'state', data: state })

  const follow = () => {
    const { driving } = car
    document.documentElement.dataset.car = driving ? 'driving' : 'parked'
    if (driving && openVideo.itemId) closeVideo()
    // The store reports every position: while driving each one resends, the first parked one
    // withdraws the flag, later ones send nothing.
    if (driving || wasDriving) resend()
    wasDriving = driving
  }
  const stops = [hub.onHello(resend), car.listen(follow)]
  follow()

  return () => {
    for (const stop of stops) stop()
    hub.send = send
    delete document.documentElement.dataset.car
  }
}
