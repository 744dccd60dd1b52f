/** What the keys of a remote control ask for. */
export type FocusAction = 'up' | 'down' | 'left' | 'right' | 'select' | 'back'
export type MediaAction = 'toggle' | 'play' | 'pause' | 'stop'

type Key = Pick<KeyboardEvent, 'key' | 'keyCode'>

/** Remotes often send a bare code, so names and codes are looked up in one table, the name first. */
const lookUp =
  <Action>(table: Map<string | number, Action>) =>
  ({ key, keyCode }: Key): Action | undefined =>
    table.get(key) ?? table.get(keyCode)

const WEBOS_BACK = 461
const TIZEN_BACK = 10009

export const tvKeyAction = lookUp(
  new Map<string | number, FocusAction>([
    ['ArrowUp', 'up'],
    [38, 'up'],
    ['ArrowDown', 'down'],
    [40, 'down'],
    ['ArrowLeft', 'left'],
    [37, 'left'],
    ['ArrowRight', 'right'],
    [39, 'right'],
    ['Enter', 'select'],
    [13, 'select'],
    ['Escape', 'back'],
    ['BrowserBack', 'back'],
    ['GoBack', 'back'],
    [27, 'back'],
    [166, 'back'],
    [WEBOS_BACK, 'back'],
    [TIZEN_BACK, 'back'],
  ]),
)

export const mediaKeyAction = lookUp(
  new Map<string | number, MediaAction>([
    ['MediaPlayPause', 'toggle'],
    [179, 'toggle'],
    [10252, 'toggle'],
    ['MediaPlay', 'play'],
    [415, 'play'],
    ['MediaPause', 'pause'],
    [19, 'pause'],
    ['MediaStop', 'stop'],
    [413, 'stop'],
  ]),
)
