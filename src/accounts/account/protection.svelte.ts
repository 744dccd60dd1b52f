import { Reading } from '#core/ui/reading.svelte.ts'
import { emailApi } from '../api/email.ts'
import { securityApi } from '../api/security.ts'
import { accountProofKind } from './proof.ts'

/** What protects the account and how it can prove itself. The panels share it, so that each follows the others. */
export class Protection {
  email = new Reading(() => emailApi().status())
  security = new Reading(() => securityApi().status())
  proof = $derived(accountProofKind(this.email.value))

  load = () => Promise.all([this.email.load(), this.security.load()])
}
