import { Listeners } from '../plain/listeners.ts'
import { perTab } from '../plain/storage.ts'
import { device } from './device.ts'

const DRIVING_KEY = 'orvan.driving'
/** In metres per second, about 8 km/h. */
const PARKED_BELOW = 2.2

export class Car {
  #manual = $state(perTab.get(DRIVING_KEY) === '1')
  #moving = $state(false)
  #listeners = new Listeners()

  /** `on`: car mode is on, for as long as the page lives. */
  constructor(readonly on: boolean) {
    if (!on) return
    navigator.geolocation?.watchPosition(
      ({ coords }) => this.#positioned((coords.speed ?? 0) > PARKED_BELOW),
      () => this.#positioned(false),
      { maximumAge: 5000 },
    )
  }

  /** The user says that the car is moving, for devices that cannot tell. */
  get manual(): boolean {
    return this.#manual
  }
  /** Only audio may play. */
  get driving(): boolean {
    return this.on && (this.#manual || this.#moving)
  }

  setManual(on: boolean): void {
    this.#manual = on
    this.#listeners.call()
    perTab.set(DRIVING_KEY, on ? '1' : null)
  }

  /** Called for every position too, also when `driving` stays as it is. */
  listen(callback: () => void): () => void {
    return this.#listeners.add(callback)
  }

  #positioned(moving: boolean): void {
    this.#moving = moving
    this.#listeners.call()
  }
}

export const car = new Car(device.car)
