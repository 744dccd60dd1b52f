import { Listeners } from '../plain/listeners.ts'

/*
 * Cross-tab messages. The tabs of a browser share one sign-in, and the server keeps one chosen profile for it. Whoever
 * changes either tells the others, which do not trust what they know until they have asked.
 */

const channel = typeof BroadcastChannel === 'undefined' ? undefined : new BroadcastChannel('orvan:profile')
const told = new Listeners()

if (channel) channel.onmessage = () => told.call()

/** Has the other tabs look whose page they are now. */
export const tellTabs = (): void => channel?.postMessage('switched')

/** Called when another tab has changed it; answers how to stop. */
export const onTold = told.add

/** This tab may have missed a change, too. */
export const lookAgain = (): void => told.call()
