/*
 * Finds the object that the Android shell puts on the window and wraps it as a bridge with two
 * ways in: calls that answer once, and events that go on until stopped. Code that takes an
 * AndroidBridge needs no window, since the object can also be handed in.
 */
import { SHELL_GLOBALS } from '../native-shell.ts'

export interface AndroidBridge {
  /** A refusal is an error, which may carry a `code`. */
  call<Answer = unknown>(plugin: string, method: string, options?: object): Promise<Answer>
  /** Answers the end of the calls. */
  listen<Event>(plugin: string, event: string, callback: (event: Event) => void): Promise<() => void>
}

/** What the shell puts into the page as `OrvanAndroid`. */
export interface AndroidGlobal extends AndroidBridge {
  native: boolean
  platform: string
}

const inPage = (): Partial<AndroidGlobal> | undefined => Reflect.get(window, SHELL_GLOBALS.android)

export function isAndroidShell(): boolean {
  const shell = inPage()
  return typeof shell?.call === 'function' && shell.native === true && shell.platform === 'android'
}

export function androidBridge(given = inPage()): AndroidBridge {
  if (!given?.call || !given.listen) throw new Error('not inside the Android shell')
  const shell = given as AndroidBridge
  return {
    // Being async, this turns an error thrown at once by the shell into a rejection.
    call: async (plugin, method, options = {}) => shell.call(plugin, method, options),
    async listen(plugin, event, callback) {
      const remove = await shell.listen(plugin, event, callback)
      // Whether the removal throws at once or rejects later, the error is swallowed, so stopping
      // never fails for the caller.
      return () => void new Promise((resolve) => resolve(remove())).catch(() => {})
    },
  }
}

/**
 * Accepts any thrown value, also undefined or null, which match no code.
 */
export const isRefusal = (error: unknown, code: string): boolean =>
  (error as { code?: unknown } | undefined)?.code === code
