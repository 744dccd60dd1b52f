import { button } from '../dom.ts'
import type { ScreenHost } from '../host.ts'
import type { Scope } from '../scope.ts'
import type { Text } from './texts.ts'

/** What a screen, or a part of one that is drawn anew by itself, works with. */
export interface NativeContext extends Scope {
  main: HTMLElement
  host: ScreenHost
  text: Text
}

/** A button that the remote reaches for as long as the context lives. */
export function choice({ own, host }: NativeContext, id: string, label: string, onPress: () => void) {
  const element = button(label, onPress)
  own(host.register(element, id))
  return element
}

/** For buttons that exclude each other: a press does nothing while the action of another still runs. */
export function oneAtATime(): (action: () => Promise<unknown>) => () => Promise<void> {
  let busy = false
  return (action) => async () => {
    if (busy) return
    busy = true
    try {
      await action()
    } finally {
      busy = false
    }
  }
}
