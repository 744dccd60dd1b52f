/*
 * Turns a command into calls on what plays on this page. An open video comes first, even when
 * music is engaged as well; with neither, the command is dropped without an error. Both branches
 * read only the fields their action needs.
 */
import type { RemoteCommand } from '../messages.ts'
import { music } from '../music.ts'
import { musicState } from '../music-state.svelte.ts'
import { isVideoOpen, leavePlayer, loadHost } from './here.svelte.ts'

/**
 * There may be no controller yet; then playing, pausing and seeking quietly do nothing.
 */
async function steerVideo({ action, position_s, delta_s, volume, muted }: RemoteCommand): Promise<void> {
  const video = await loadHost()
  const { controller, itemId } = video
  switch (action) {
    case 'play':
    case 'pause':
    case 'toggle':
      return controller?.[action]()
    case 'seek':
      // Compared with undefined because 0 is a valid place to go to.
      if (position_s !== undefined) controller?.seek(position_s)
      return
    case 'skip':
      if (delta_s !== undefined) controller?.skip(delta_s)
      return
    case 'previous':
      return controller?.seek(0)
    case 'next':
      return video.advance(false)
    case 'volume': {
      // Volume and muting are independent here: whichever is left out keeps its value on the
      // element.
      const element = video.element()
      if (volume !== undefined) element.volume = volume
      if (muted !== undefined) element.muted = muted
      return
    }
    case 'stop':
      // Closing is not waited for. `itemId` was read before it, so `leavePlayer` gets the film
      // that was open.
      void video.close()
      leavePlayer(itemId)
  }
}

async function steerMusic({ action, position_s, delta_s, volume, muted }: RemoteCommand): Promise<void> {
  switch (action) {
    case 'play':
      return music.resume()
    case 'pause':
    case 'toggle':
    case 'next':
    case 'previous':
    case 'stop':
      return music[action]()
    case 'seek':
      return position_s === undefined ? undefined : music.seek(position_s)
    case 'skip':
      // Held at the start: from position 5, a skip of -10 would give -5 and becomes 0.
      return delta_s === undefined ? undefined : music.seek(Math.max(0, musicState.position + delta_s))
    case 'volume':
      return music.setVolume(volume ?? musicState.volume, muted)
  }
}

/** Does what another device asks for, with what plays here. */
export async function runCommand(command: RemoteCommand): Promise<void> {
  if (isVideoOpen()) await steerVideo(command)
  else if (musicState.engaged) await steerMusic(command)
}
