import type { NowPlayingInfo } from '#core/hub/messages.ts'
import { Listeners } from '#core/plain/listeners.ts'
import type { FocusManager } from '#core/tv/manager.ts'
import type { RemoteCommand } from '#playback/messages.ts'
import { listen } from '../dom.ts'
import type { StartResult } from '../host.ts'
import type { Translate } from '../i18n.ts'
import type { LiteRouter } from '../router.ts'
import { createScope, type Scope } from '../scope.ts'
import { commandOf } from './keys.ts'
import { type Overlay, openOverlay } from './overlay.ts'
import { Playback } from './playback.ts'
import type { StartRecord } from './session.ts'

/** Plays one title at a time over the page, with the browser's own video element. */
export class LitePlayer {
  #root: string
  #focus: FocusManager
  #t: Translate
  #cover: LiteRouter['cover']
  #playback: Playback | undefined
  #stopped = new Listeners<[saved: Promise<void>]>()

  /** Called after every change that other devices should hear of. */
  onchange = (): void => {}
  onStopped = this.#stopped.add

  constructor(root: string, focus: FocusManager, t: Translate, cover: LiteRouter['cover']) {
    this.#root = root
    this.#focus = focus
    this.#t = t
    this.#cover = cover
  }

  busy(): boolean {
    return this.#playback !== undefined
  }

  now(): NowPlayingInfo | undefined {
    return this.#playback?.now()
  }

  command(command: RemoteCommand): void {
    this.#playback?.command(command)
  }

  start(record: StartRecord): Promise<StartResult> {
    if (this.busy()) return Promise.resolve('busy')
    const scope = createScope()
    const overlay = openOverlay(scope, this.#t('screen.player'))
    this.#takeKeys(scope, overlay)
    return new Promise((settle) => {
      this.#playback = new Playback(record, {
        root: this.#root,
        t: this.#t,
        scope,
        overlay,
        settle,
        onChange: () => this.onchange(),
        onStop: (saved) => {
          this.#playback = undefined
          scope.end()
          // The remote has not moved it meanwhile, but a screen that was drawn beneath may have.
          const { current } = this.#focus
          if (current) this.#focus.focusItem(current.id)
          this.onchange()
          if (saved) this.#stopped.call(saved)
        },
      })
    })
  }

  #takeKeys({ own }: Scope, { element, wake }: Overlay): void {
    const press = (command: RemoteCommand | null) => {
      wake()
      if (command) this.#playback?.press(command)
    }
    const onKey = (event: KeyboardEvent) => {
      const command = commandOf(event)
      if (command === undefined) return
      event.preventDefault()
      event.stopPropagation()
      // An OK that is still held from starting the film must not pause it.
      if (!(event.repeat && command?.action === 'toggle')) press(command)
    }
    const leave = () => {
      this.command({ action: 'stop' })
      return true
    }
    own(listen(window, 'keydown', onKey, true))
    own(this.#focus.pushBack(leave))
    // A screen that is drawn beneath would otherwise get the keys that the player leaves alone.
    own(listen(document.body, 'focusin', ({ target }) => (target as Element).closest('.lite') && element.focus()))
    // Weak phones come here too, and have only a finger and the browser's Back.
    own(listen(element, 'click', () => press({ action: 'toggle' })))
    own(this.#cover(leave))
  }
}
