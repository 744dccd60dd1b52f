import {
  mdiAccountGroup,
  mdiCar,
  mdiCellphone,
  mdiCheck,
  mdiChevronDown,
  mdiClose,
  mdiClosedCaptionOutline,
  mdiCog,
  mdiDevices,
  mdiDownload,
  mdiEmailOutline,
  mdiEye,
  mdiEyeOff,
  mdiFastForward,
  mdiFullscreen,
  mdiFullscreenExit,
  mdiLaptop,
  mdiLock,
  mdiLogout,
  mdiMonitor,
  mdiPause,
  mdiPlay,
  mdiPlus,
  mdiRewind,
  mdiSkipNext,
  mdiSkipPrevious,
  mdiTablet,
  mdiTelevision,
  mdiVolumeHigh,
  mdiVolumeOff,
  mdiWeb,
} from '@mdi/js'

/** Outlines by meaning. The frame never uses this table, so the first screen does not carry it. */
export const glyphs = {
  check: mdiCheck,
  mail: mdiEmailOutline,
  lock: mdiLock,
  plus: mdiPlus,
  logout: mdiLogout,
  group: mdiAccountGroup,
  download: mdiDownload,
  gear: mdiCog,
  close: mdiClose,
  down: mdiChevronDown,
  visible: mdiEye,
  hidden: mdiEyeOff,

  browser: mdiWeb,
  car: mdiCar,
  desktop: mdiMonitor,
  devices: mdiDevices,
  laptop: mdiLaptop,
  phone: mdiCellphone,
  tablet: mdiTablet,
  tv: mdiTelevision,

  play: mdiPlay,
  pause: mdiPause,
  back: mdiRewind,
  forward: mdiFastForward,
  skipPrev: mdiSkipPrevious,
  skipNext: mdiSkipNext,
  volume: mdiVolumeHigh,
  volumeOff: mdiVolumeOff,
  cc: mdiClosedCaptionOutline,
  full: mdiFullscreen,
  fullExit: mdiFullscreenExit,
}

export type GlyphName = keyof typeof glyphs

type DeviceKind = 'browser' | 'phone' | 'tablet' | 'tv' | 'desktop' | 'car' | 'other'

/** The glyph that stands for a kind of device; one the client does not know yet gets the general one. */
export const deviceKindGlyph = (kind: DeviceKind): GlyphName =>
  kind !== 'other' && Object.hasOwn(glyphs, kind) ? kind : 'devices'
