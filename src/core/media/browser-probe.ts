import { device } from '../tv/device.ts'
import type { MediaProbe } from './capabilities.ts'

/** Asks this browser, through a media element of the page. */
export function browserMediaProbe(element: HTMLMediaElement): MediaProbe {
  const capabilities = 'mediaCapabilities' in navigator ? navigator.mediaCapabilities : undefined
  return {
    canPlay: (type) => element.canPlayType(type),
    decodesVideo: capabilities && ((video) => capabilities.decodingInfo({ type: 'media-source', video })),
    // TVs claim channels that never leave their own speakers.
    decodesAudio:
      capabilities && !device.tv ? (audio) => capabilities.decodingInfo({ type: 'media-source', audio }) : undefined,
    hdrDisplay: () => matchMedia('(dynamic-range: high)').matches,
    screenPixels() {
      const sides = [screen.width, screen.height].map((side) => Math.round(side * (devicePixelRatio || 1)))
      return { long: Math.max(...sides), short: Math.min(...sides) }
    },
  }
}
