/*
 * Builds the helpers of the account handlers once for a household and hands them out as one
 * object.
 */
import type { Household } from '../household.ts'
import { type Codes, createCodes } from './codes.ts'
import { createLinks, type Links } from './links.ts'
import { type Ceremonies, createCeremonies } from './passkeys/ceremonies.ts'
import { createProofs, type Proofs } from './proofs.ts'

/** What the account handlers share. */
export interface Tools {
  household: Household
  codes: Codes
  links: Links
  ceremonies: Ceremonies
  proofs: Proofs
}

export function createTools(household: Household): Tools {
  // Made ahead of the rest because the proofs must work on the same codes and ceremonies as the
  // handlers.
  const codes = createCodes(household)
  const ceremonies = createCeremonies(household)
  return {
    household,
    codes,
    links: createLinks(household),
    ceremonies,
    proofs: createProofs(household, codes, ceremonies),
  }
}
