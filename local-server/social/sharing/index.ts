/*
 * Joins the handlers for people, sharing templates and invites into one feature over the same
 * household.
 */
import type { SharingExchanges } from '#social/sharing/exchanges.ts'
import type { Invitations } from '../../accounts/sign-in/invitations.ts'
import type { Requests } from '../../discover/requests.ts'
import type { Feature } from '../../handlers.ts'
import type { Household } from '../../household.ts'
import { inviteHandlers } from './invites.ts'
import { peopleHandlers } from './people.ts'
import { seedTemplates, templateHandlers } from './templates.ts'

export function sharingFeature(
  household: Household,
  invitations: Invitations,
  requests: Requests,
): Feature<SharingExchanges> {
  // One array for both users below: invites look up their `template_id` in the same templates that
  // the template handlers are given.
  const templates = seedTemplates()
  return {
    handlers: {
      ...peopleHandlers(household, invitations, requests),
      ...templateHandlers(templates),
      ...inviteHandlers(household, invitations, templates),
    },
  }
}
