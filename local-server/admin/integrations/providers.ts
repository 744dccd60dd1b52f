/*
 * Answers the admin routes for mail, TMDB, Google sign-in, the music catalogue, web push, the
 * webhook and the update feed. A put checks its body first, then changes the shared integrations
 * state and notes the change under the name of the signed-in account. Most answers are built again
 * from that state, so they show what was really stored.
 */
import type { ProviderExchanges } from '#admin/integrations/exchanges.ts'
import type { AuditAction } from '#admin/integrations/records.ts'
import { insist } from '../../accounts/checks.ts'
import type { Session } from '../../accounts/state.ts'
import { absent, type FieldRefusals, type Handlers, invalid, refuse } from '../../handlers.ts'
import type { Household } from '../../household.ts'
import { testTmdbKey } from './samples.ts'
import type { Integrations } from './state.ts'

/**
 * Gives an empty object when the text fits or is missing, so several results can be handed to
 * insist together. A text of exactly max characters still fits.
 */
const atMost = (field: string, text: string | undefined, max: number): FieldRefusals =>
  (text?.length ?? 0) > max ? { [field]: { code: 'too_long', params: { max } } } : {}

/** The connections that are no companion services. */
export function providerHandlers(
  { settings }: Household,
  integrations: Integrations,
  renewPushKey: () => void,
): Handlers<ProviderExchanges> {
  const { delivery, audit, saved, google, catalogueSource } = integrations
  const note = (log: string, { account }: Session, action: AuditAction, mode?: string) =>
    audit.add(log, account.display_name, action, mode)

  const tmdb = () => ({
    key_saved: !!saved.tmdb_key,
    key_configured: !!saved.tmdb_key,
    catalogue_source: catalogueSource(),
  })
  // Without a contact the user agent names the public address instead.
  const music = () => ({
    contact: saved.music_contact,
    user_agent: `Orvan/${settings.version} (${saved.music_contact || settings.public_url})`,
  })
  const push = () => ({ subject: saved.push_subject, key_set: true })

  return {
    '/admin/integrations/mail': {
      get: delivery.settings,
      put({ body, session }) {
        delivery.check(body, '/sender_address')
        // A key left out of the body is looked up among the saved ones, so unchanged mail settings
        // can be saved without typing it again.
        if (!delivery.works(body)) throw refuse(409, 'conflict')
        note('mail', session, 'saved', body.provider)
        return delivery.save(body)
      },
    },
    '/admin/integrations/mail/test': {
      post({ body, session }) {
        delivery.check(body, '/sender_address')
        // The message goes to the signed-in admin's own address, and nothing is saved.
        return delivery.test(body, session.account.email)
      },
    },
    '/admin/integrations/tmdb': {
      get: tmdb,
      put({ body: { api_key }, session }) {
        // An empty key skips the test: it takes the saved key away and is logged with the mode
        // `none`.
        if (api_key && !testTmdbKey(api_key).ok) throw refuse(409, 'conflict')
        saved.tmdb_key = api_key
        note('tmdb', session, 'saved', api_key ? 'key' : 'none')
        return tmdb()
      },
    },
    '/admin/integrations/tmdb/test': { post: ({ body }) => testTmdbKey(body?.api_key ?? saved.tmdb_key) },
    '/admin/integrations/google': {
      get: ({ root }) => google(root),
      put({ body, session, root }) {
        integrations.saveGoogle(body)
        note('google', session, 'saved', body.enabled ? 'enabled' : 'disabled')
        return google(root)
      },
    },
    '/admin/integrations/music-catalog': {
      get: music,
      put({ body, session }) {
        insist(atMost('/contact', body.contact, 320))
        saved.music_contact = body.contact
        note('musicbrainz', session, 'saved')
        return music()
      },
    },
    '/admin/integrations/web-push': {
      get: push,
      put({ body, session }) {
        insist(atMost('/subject', body.subject, 512))
        saved.push_subject = body.subject
        note('web_push', session, 'saved')
        return push()
      },
    },
    '/admin/integrations/web-push/regenerate': {
      post({ session }) {
        renewPushKey()
        note('web_push', session, 'regenerated')
        return push()
      },
    },
    '/admin/integrations/webhook': {
      // Tells only whether there is a token; the token itself is given out by reveal and rotate,
      // which both leave an audit entry.
      get: ({ root }) => ({ url: `${root}/api/v1/hooks/library`, token_set: !!saved.webhook_token }),
    },
    '/admin/integrations/webhook/reveal': {
      post({ session }) {
        // Stops here when no token is set, before anything is logged as revealed.
        const token = saved.webhook_token || absent()
        note('jellyfin_webhook', session, 'revealed')
        return { token }
      },
    },
    '/admin/integrations/webhook/rotate': {
      post({ session }) {
        note('jellyfin_webhook', session, 'rotated')
        return { token: integrations.rotateWebhook() }
      },
    },
    '/admin/integrations/update-feed': {
      get: () => saved.feed,
      put({ body: { channel, repository, signing_key }, session }) {
        const { available, pinned } = saved.feed
        // A pinned feed still lets its channel change, but a body that also brings a repository or
        // a signing key is refused whole. A feed that is not available takes no change at all.
        if (!available || (pinned && (repository ?? signing_key) !== undefined)) throw refuse(409, 'conflict')
        if (channel !== 'stable' && channel !== 'beta') throw invalid({ '/channel': 'invalid' })
        insist(atMost('/repository', repository, 512), atMost('/signing_key', signing_key, 16_384))
        // Object.assign copies undefined too, so on a feed that is not pinned a repository or key
        // left out of the body clears the saved one.
        Object.assign(saved.feed, { channel }, pinned ? {} : { repository, signing_key })
        note('update_feed', session, 'saved', channel)
        return saved.feed
      },
    },
  }
}
