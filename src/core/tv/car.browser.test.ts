/*
 * Drives the car store with made-up positions and checks what reaches the hub, the mark on the
 * page and the store's own verdict. The hub test uses the shared `car`, the others create stores
 * of their own. Positions go to the store that asked last, so the hub test has to run before
 * another store is created.
 */
import { afterEach, describe, expect, test, vi } from 'vitest'
import { onCloseVideo, openVideo } from '../app/video.svelte.ts'
import type { HubMessage } from '../hub/messages.ts'
import { Car, car } from './car.svelte.ts'
import { startCar } from './car-service.ts'

/**
 * Hoisted above the imports, because `car` asks for the position as soon as its module loads.
 */
const gps = vi.hoisted(() => {
  const watch = vi.fn<Geolocation['watchPosition']>(() => 1)
  navigator.geolocation.watchPosition = watch
  return watch
})
vi.mock('./device.ts', () => ({ device: { car: true } }))

/** What the store created last hears of the position. */
const listener = () => gps.mock.lastCall as [PositionCallback, PositionErrorCallback]
const drive = (speed: number | null) => listener()[0]({ coords: { speed } } as GeolocationPosition)

afterEach(() => sessionStorage.clear())

describe('the hub', () => {
  const sent: HubMessage[] = []
  let hello: () => void
  const send = (message: HubMessage) => {
    sent.push(message)
    return true
  }
  const hub = {
    send,
    onHello(callback: () => void) {
      hello = callback
      return () => {}
    },
  }
  const state = (data: object) => ({ type: 'state', data })
  const mark = () => document.documentElement.dataset.car

  test('hears with every state whether this device drives, and again after a reconnect', () => {
    const closed = vi.fn()
    onCloseVideo({ close: closed, leave: vi.fn() })
    openVideo.itemId = 'film'
    const stop = startCar(hub)
    expect(mark()).toBe('parked')

    // The `driving` given here must not get through: the car is still parked.
    hub.send({ type: 'state', data: { volume: 1, driving: true } })
    hub.send({ type: 'command', id: 'm-1' })
    drive(20)
    drive(20)
    expect(mark()).toBe('driving')
    drive(0)
    drive(0)
    expect(mark()).toBe('parked')
    hello()
    // Starting sends nothing. The state and the command come first, then one state for each
    // position at 20, one for the first at 0, none for the second, and one for the hello.
    expect(sent).toEqual([
      state({ volume: 1 }),
      { type: 'command', id: 'm-1' },
      state({ volume: 1, driving: true }),
      state({ volume: 1, driving: true }),
      state({ volume: 1 }),
      state({ volume: 1 }),
    ])
    expect(closed).toHaveBeenCalled()

    stop()
    expect(hub.send).toBe(send)
    expect(mark()).toBeUndefined()
    // The store still calls its listeners, but the service is no longer among them.
    car.setManual(true)
    expect(mark()).toBeUndefined()
    openVideo.itemId = undefined
  })
})

test('the speed tells whether the car moves, and the user where nothing does', () => {
  const store = new Car(true)
  const driving = (speed: number | null) => {
    drive(speed)
    return store.driving
  }
  // The limit itself, 2.2, still counts as parked, and an unknown speed counts as 0.
  expect([driving(2.2), driving(2.21), driving(null), driving(30)]).toEqual([false, true, false, true])
  // A failed position ends the driving that the speed of 30 began.
  listener()[1]({} as GeolocationPositionError)
  expect(store.driving).toBe(false)
  store.setManual(true)
  expect(store.driving).toBe(true)
  expect(new Car(true).manual).toBe(true)
})

test('with car mode off nothing is asked and nobody drives', () => {
  gps.mockClear()
  const store = new Car(false)
  store.setManual(true)
  expect(store.driving).toBe(false)
  expect(gps).not.toHaveBeenCalled()
})
