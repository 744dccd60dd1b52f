import { api } from '../../core/api/client.ts'
import { emailApi } from '../api/email.ts'
import { securityApi } from '../api/security.ts'
import { accountProofKind } from './proof.ts'
import { Reading } from './reading.svelte.ts'

/** What protects the account and how it can prove itself. The panels share it, so that each follows the others. */
export class Protection {
  email = new Reading(() => emailApi(api()).status())
  security = new Reading(() => securityApi(api()).status())
  proof = $derived(accountProofKind(this.email.value))

  load = () => Promise.all([this.email.load(), this.security.load()])
}
