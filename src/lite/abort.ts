/* Deadlines need an abort with a reason. The oldest engines have no abort, and most old ones drop the reason. */

const reasonOf = (given: unknown) => given ?? new DOMException('The operation was aborted.', 'AbortError')

class OwnAbortController {
  // These engines cannot make a bare event target either.
  signal = Object.assign(document.createDocumentFragment(), { aborted: false, reason: undefined as unknown })

  abort(reason?: unknown): void {
    if (this.signal.aborted) return
    Object.assign(this.signal, { aborted: true, reason: reasonOf(reason) })
    this.signal.dispatchEvent(new Event('abort'))
  }
}

/** The request itself runs on, but nobody waits for it. */
function giveUpOnAbort(plain: typeof fetch): typeof fetch {
  return (input, options) =>
    new Promise((resolve, reject) => {
      const signal = options?.signal
      if (signal?.aborted) return reject(signal.reason)
      signal?.addEventListener('abort', () => reject(signal.reason))
      plain(input, { ...options, signal: undefined }).then(resolve, reject)
    })
}

function keepReason(): void {
  const { abort } = AbortController.prototype
  AbortController.prototype.abort = function (this: AbortController, reason) {
    if (!this.signal.aborted) Object.defineProperty(this.signal, 'reason', { value: reasonOf(reason) })
    abort.call(this)
  }
}

export function ensureAbort(): void {
  if (typeof AbortController === 'undefined') {
    Object.assign(window, { AbortController: OwnAbortController, fetch: giveUpOnAbort(fetch.bind(window)) })
  } else if (!('reason' in new AbortController().signal)) keepReason()
}
