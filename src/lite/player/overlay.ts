import { fill, h } from '../dom.ts'
import { createTimer, type Scope } from '../scope.ts'

const BAR_MS = 4000

/** Minutes are not split into hours: 75:03. */
function clockText(seconds: number): string {
  const whole = Math.floor(seconds) || 0
  return `${Math.floor(whole / 60)}:${String(whole % 60).padStart(2, '0')}`
}

/** The picture over the whole page, for as long as the scope lives. */
export function openOverlay(scope: Scope, label: string) {
  const video = h('video', { preload: 'auto', playsinline: '' })
  const bar = h('p', { class: 'bar' })
  const hint = h('p', { class: 'hint', role: 'status' })
  const element = h('section', { class: 'player', 'aria-label': label, tabindex: -1 }, video, bar, hint)
  const resting = createTimer(scope)

  document.body.append(element)
  document.body.classList.add('watching')
  element.focus()
  scope.own(() => {
    // Otherwise the stream goes on loading.
    video.removeAttribute('src')
    video.load()
    element.remove()
    document.body.classList.remove('watching')
  })

  return {
    element,
    video,
    setHint(text: string) {
      // A screen reader would say the same words again.
      if (hint.textContent !== text) fill(hint, text)
    },
    showTime(position: number, duration: number) {
      fill(bar, `${clockText(position)} / ${clockText(duration)}`)
      bar.style.setProperty('--played', `${duration ? (100 * position) / duration : 0}%`)
    },
    /** Brings the bar back; it leaves a running picture again after a while. */
    wake() {
      bar.classList.remove('resting')
      element.classList.toggle('paused', video.paused)
      resting.set(BAR_MS, () => bar.classList.toggle('resting', !video.paused))
    },
  }
}

export type Overlay = ReturnType<typeof openOverlay>
