import { device } from '#core/tv/device.ts'

/** Some platforms leave the volume to their own buttons. */
function canSetVolume(): boolean {
  const probe = document.createElement('video')
  probe.volume = 0.5
  return probe.volume === 0.5
}

const volumeSettable = canSetVolume()
const touchCapable = navigator.maxTouchPoints > 0 || matchMedia('(any-pointer: coarse)').matches

/** What people hold in their hands. */
export const input = {
  /** Taps show and hide the controls. */
  touch: touchCapable && !device.tv,
  /** Nothing here can hover. */
  tap: !matchMedia('(any-hover: hover)').matches,
  fine: device.tv || matchMedia('(any-pointer: fine)').matches,
  volumeSettable,
  volumeSlider: volumeSettable && !device.tv,
}
