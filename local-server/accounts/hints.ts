/*
 * Reads and changes the hints on the session's profile; a session without a profile is refused
 * with 409 before anything is touched.
 */
import type { HintExchanges } from '#core/hints/exchanges.ts'
import { type Handlers, refuse } from '../handlers.ts'
import type { Session } from './state.ts'

const hintsOf = ({ profile }: Session) => {
  if (!profile) throw refuse(409, 'profile_required')
  return profile.hints
}

export const hintHandlers: Handlers<HintExchanges> = {
  '/me/hints': {
    get: ({ session }) => hintsOf(session),
    // Anything but a literal true switches hints off. Object.assign alters the stored object and
    // returns it as the answer.
    put: ({ session, body }) => Object.assign(hintsOf(session), { enabled: body.enabled === true }),
    delete: ({ session }) => Object.assign(hintsOf(session), { dismissed: [] }),
  },
  '/me/hints/{hint_id}': {
    put({ session, path }) {
      const { dismissed } = hintsOf(session)
      // Dismissing the same hint twice leaves one entry.
      if (!dismissed.includes(path.hint_id)) dismissed.push(path.hint_id)
    },
  },
}
