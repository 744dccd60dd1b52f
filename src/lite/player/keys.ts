import type { RemoteCommand } from '#playback/messages.ts'

const skip = (delta_s: number): RemoteCommand => ({ action: 'skip', delta_s })

/** Names and codes; `null` takes a key and does nothing, so that the focus stays still behind the picture. */
const playerKeys: [(string | number)[], RemoteCommand | null][] = [
  [['Enter', 13, 'MediaPlayPause', 179], { action: 'toggle' }],
  [['MediaPlay', 415, 250], { action: 'play' }],
  [['MediaPause', 19], { action: 'pause' }],
  [['ArrowLeft', 37], skip(-10)],
  [['ArrowRight', 39], skip(10)],
  [['MediaRewind', 412, 227], skip(-30)],
  [['MediaFastForward', 417, 228], skip(30)],
  [['MediaTrackNext', 'MediaTrackPrevious', 'ArrowUp', 38, 'ArrowDown', 40], null],
]

const rowOf = (key: string | number) => playerKeys.find(([keys]) => keys.includes(key))

/** Nothing for a key that is not the player's. */
export const commandOf = ({ key, keyCode }: KeyboardEvent) => (rowOf(key) ?? rowOf(keyCode))?.[1]
