export const CONTROLS_HIDE_MS = 3500

interface HidingState {
  playing: boolean
  menuOpen: boolean
  volumeOpen: boolean
  seeking: boolean
}

interface AutoHide {
  show(visible: boolean): void
  state(): HidingState
  /** Something is being used or read that must not vanish. */
  held(): boolean
  touch: boolean
}

/** Takes the controls away when nobody uses them and the picture moves. */
export function controlsAutoHide({ show, state, held, touch }: AutoHide) {
  let timer: ReturnType<typeof setTimeout> | undefined

  const mayHide = () => {
    const { playing, menuOpen, volumeOpen, seeking } = state()
    return playing && !menuOpen && !(touch && (volumeOpen || seeking))
  }
  const stop = () => clearTimeout(timer)
  const arm = () => {
    stop()
    timer = setTimeout(() => {
      if (held()) arm()
      else if (mayHide()) show(false)
    }, CONTROLS_HIDE_MS)
  }
  const sync = (visible: boolean) => {
    if (visible && mayHide()) arm()
    else stop()
  }
  const reveal = () => {
    show(true)
    if (touch) sync(true)
    else arm()
  }
  return {
    reveal,
    stop,
    /** After the controls or what may hide them have changed. */
    sync,
    toggle(visible: boolean) {
      if (!visible) return reveal()
      stop()
      show(false)
    },
  }
}
