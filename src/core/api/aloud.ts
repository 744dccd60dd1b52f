import type { Message } from './errors.ts'
import { onWait } from './held-up.ts'
import { messageOr } from './present.ts'

/**
 * What somebody has pressed, and would take for dead while it waits for the server. `say` gets the words for that, and
 * nothing once it has succeeded after all; a failure has words of its own.
 */
export async function aloud<T>(begun: Promise<T>, say: (message?: Message) => void): Promise<T> {
  let isSaid = false
  const forget = onWait(() => {
    isSaid = true
    say(messageOr('error.waiting', 'error.network'))
  })
  try {
    const value = await begun
    if (isSaid) say()
    return value
  } finally {
    forget()
  }
}
