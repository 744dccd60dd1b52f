import { musicState } from '../../music-state.svelte.ts'
import type { Slot } from './slot.ts'

export function showQuality({ plan, downloaded }: Slot): void {
  if (!plan) return
  const { mode, reason, causes } = plan
  const { codec, bitrate_kbps } = reason.params ?? {}
  const original = mode !== 'audio_transcode'
  musicState.playsAs({
    original,
    ...(downloaded && { downloaded }),
    ...(!original && typeof codec === 'string' && { codec }),
    ...(!original && typeof bitrate_kbps === 'number' && { bitrateKbps: bitrate_kbps }),
    reason: { key: reason.message_key, params: reason.params },
    causes: causes.map(({ message_key: key, params }) => ({ key, params })),
  })
}
