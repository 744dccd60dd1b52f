import { local } from '../plain/storage.ts'

const KEY = 'orvan.requests.none'

/**
 * The requests have their place in the bottom bar before the server has said whether this viewer has any, so that
 * nothing moves under the thumb. Who had none the last time gets no empty place.
 */
class RequestsPlace {
  #none = $state(local.get(KEY) !== null)

  get kept(): boolean {
    return !this.#none
  }

  learn(hasRequests: boolean): void {
    if (hasRequests === this.kept) return
    this.#none = !hasRequests
    local.set(KEY, hasRequests ? null : '1')
  }
}

export const requestsPlace = new RequestsPlace()
