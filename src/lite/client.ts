import { shellKind } from '#core/platform/native-shell.ts'

export const inAndroidApp = shellKind === 'android'

/** Who asks: `lite/<version>+<build>`, and `android/…` inside the shell. */
export const CLIENT = __CLIENT__.replace(/^\w+/, inAndroidApp ? 'android' : 'lite')

export const BUILD = CLIENT.slice(CLIENT.indexOf('+') + 1)

/** Below the server's root. */
export const API = '/api/v1'
