import type { Faults } from './faults.ts'
import type { Household, Settings } from './household.ts'
import { buildOf } from './pages.ts'

/** What tests may do to a running server from outside. */
export function createControl(household: Household, faults: Faults, site: { dist: string | undefined }) {
  const { hub, mail, sessions, settings } = household
  return {
    /** The mails to an address, newest first. */
    mails: (to: string) => mail.mails.filter((each) => each.to === to),
    setMail(configured: boolean) {
      mail.configured = configured
    },
    addFault: faults.add,
    clearFaults: faults.clear,
    /** Moves the server's clock: proofs, tokens, codes and lockouts grow old. */
    advance: household.advance,
    set: (changes: Partial<Settings>) => void Object.assign(settings, changes),
    /** Ends every sign-in of an account, as its owner would from another device. */
    endSessions(email: string) {
      const account = household.accountByEmail(email)
      if (account) sessions.endAll(account.id)
    },
    /** The hub loses its connections as in a restart. */
    dropHub: hub.dropAll,
    /** Serves another build from now on. */
    async setBuild(dist: string) {
      site.dist = dist
      settings.build = (await buildOf(dist)) ?? settings.build
    },
  }
}
