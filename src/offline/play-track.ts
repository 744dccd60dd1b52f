import { logRejection } from '#core/plain/log-rejection.ts'
import { features } from '#core/shell/features.ts'
import type { DownloadRecord } from './records.ts'

/** For the links that play a download: they lead to the video player, and a track belongs into the music player. */
export function playTrack(event: MouseEvent, download: DownloadRecord): void {
  if (download.kind !== 'track') return
  event.preventDefault()
  logRejection(features.music().then((music) => music.playDownloaded([download])))
}
