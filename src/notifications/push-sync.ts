import { createPushApi, type PushApi } from './api.ts'
import { permission, resync } from './push-client.ts'

/** Renews this device's subscription now, and whenever the background worker reports that the browser changed it. */
export function startPushSync(api: PushApi = createPushApi()): () => void {
  if (permission() !== 'granted') return () => {}
  // The next start tries again.
  const sync = () => void resync(api).catch(() => {})
  const onMessage = ({ data }: MessageEvent) => {
    if (data === 'orvan:push-resync') sync()
  }
  sync()
  navigator.serviceWorker.addEventListener('message', onMessage)
  return () => navigator.serviceWorker.removeEventListener('message', onMessage)
}
