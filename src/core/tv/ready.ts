import { device } from './device.ts'
import { useEngine } from './focus.ts'

/** Settles when the focus engine is loaded; a page that is not in the TV layout never needs it. */
export const focusReady: Promise<void> = device.tv ? import('./engine.ts').then(useEngine) : Promise.resolve()
