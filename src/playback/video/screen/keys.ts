/**
 * Turns a key press into a player action, or into undefined when the key has no meaning here.
 * playerKeyAction tries the arrow tables first, each only if its caller has switched it on, then
 * the named keys, and last the numeric codes, so a name that is known wins over the code sent with
 * it.
 */
export type PlayerAction =
  | 'toggle'
  | 'play'
  | 'pause'
  | 'back10'
  | 'forward10'
  | 'previous'
  | 'next'
  | 'fullscreen'
  | 'mute'
  | 'volumeUp'
  | 'volumeDown'
  | 'subtitles'

const PLAYER_KEYS = new Map<string, PlayerAction>([
  [' ', 'toggle'],
  ['k', 'toggle'],
  ['K', 'toggle'],
  ['j', 'back10'],
  ['J', 'back10'],
  ['l', 'forward10'],
  ['L', 'forward10'],
  ['f', 'fullscreen'],
  ['F', 'fullscreen'],
  ['m', 'mute'],
  ['M', 'mute'],
  ['c', 'subtitles'],
  ['C', 'subtitles'],
  // Only with Shift: a slip would lose one's place.
  ['P', 'previous'],
  ['N', 'next'],
  ['MediaPlayPause', 'toggle'],
  ['MediaPlay', 'play'],
  ['MediaPause', 'pause'],
  ['MediaRewind', 'back10'],
  ['MediaFastForward', 'forward10'],
  ['MediaTrackPrevious', 'previous'],
  ['MediaTrackNext', 'next'],
])

/** The bare codes that remotes send. */
const PLAYER_KEY_CODES = new Map<number, PlayerAction>([
  [415, 'play'],
  [19, 'pause'],
  [179, 'toggle'],
  [10252, 'toggle'],
  [412, 'back10'],
  [417, 'forward10'],
  [10232, 'previous'],
  [10233, 'next'],
])

const seeking: Record<string, PlayerAction> = { ArrowLeft: 'back10', ArrowRight: 'forward10' }
const volume: Record<string, PlayerAction> = { ArrowUp: 'volumeUp', ArrowDown: 'volumeDown' }

export function playerKeyAction(
  { key, keyCode }: Pick<KeyboardEvent, 'key' | 'keyCode'>,
  arrows: { seek: boolean; volume: boolean },
): PlayerAction | undefined {
  // With seek switched off, ArrowLeft is found in none of the later tables and gives undefined, so
  // the caller can use the arrows for something else.
  return (
    (arrows.seek && seeking[key]) ||
    (arrows.volume && volume[key]) ||
    PLAYER_KEYS.get(key) ||
    PLAYER_KEY_CODES.get(keyCode)
  )
}
