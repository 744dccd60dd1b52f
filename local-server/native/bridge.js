/*
 * What a shell puts into its page before any other script runs. This one passes everything to the stand-in
 * over a socket, which the page's own wrappers of `fetch` and `WebSocket` never see.
 */
;(() => {
  const { kind, network } = document.currentScript.dataset
  const socket = new WebSocket(`ws://${location.host}/host/bridge`)
  const opened = new Promise((resolve) => socket.addEventListener('open', resolve))
  const waiting = new Map()
  const listeners = new Set()
  let asked = 0

  function encode(bytes) {
    let text = ''
    for (let at = 0; at < bytes.length; at += 8192) text += String.fromCharCode(...bytes.subarray(at, at + 8192))
    return btoa(text)
  }

  function decode(base64) {
    const text = atob(base64)
    return new Uint8Array(text.length).map((_, at) => text.charCodeAt(at)).buffer
  }

  async function ask(name, options, bytes) {
    await opened
    return new Promise((resolve, reject) => {
      waiting.set(++asked, { resolve, reject })
      socket.send(JSON.stringify({ id: asked, name, options, bytes: bytes && encode(bytes) }))
    })
  }

  async function listen(event, callback) {
    const listener = { event, callback }
    listeners.add(listener)
    return () => void listeners.delete(listener)
  }

  socket.addEventListener('message', ({ data }) => {
    const { id, answer, bytes, refusal, event, payload } = JSON.parse(data)
    if (event) {
      for (const listener of listeners) if (listener.event === event) listener.callback(payload)
      return
    }
    const { resolve, reject } = waiting.get(id)
    waiting.delete(id)
    if (refusal) reject(typeof refusal === 'string' ? refusal : Object.assign(new Error(), refusal))
    else resolve(bytes === undefined ? answer : decode(bytes))
  })

  // The pages still come from the shell while the device has no network.
  let online = network !== 'none'
  Object.defineProperty(navigator, 'onLine', { get: () => online })
  listen('network', ({ type }) => {
    if (online === (type !== 'none')) return
    online = !online
    dispatchEvent(new Event(online ? 'online' : 'offline'))
  })

  if (kind === 'android') {
    window.OrvanAndroid = {
      native: true,
      platform: 'android',
      call: (plugin, method, options) => ask(`${plugin}.${method}`, options),
      listen: (plugin, event, callback) => listen(`${plugin}.${event}`, callback),
    }
  } else {
    window.OrvanMac = { invoke: ask, invokeRaw: (command, bytes, headers) => ask(command, headers, bytes), listen }
  }
})()
