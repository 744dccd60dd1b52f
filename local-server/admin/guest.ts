/*
 * Answers the admin routes for guest access: the limits kept in the household's settings, and the
 * links that carry a watch part. Settings are checked as a whole before they are replaced, while
 * links are read afresh from the shared store on each request.
 */
import type { GuestExchanges } from '#admin/exchanges.ts'
import { factsLine } from '#core/plain/facts-line.ts'
import { absent, type Feature } from '../handlers.ts'
import type { Household } from '../household.ts'
import type { Library } from '../library/library.ts'
import type { Links } from '../social/links.ts'
import { insistOn, notAmong, outOfRange } from './fields.ts'

/** What guests may do, and the links of every account that they can watch through. */
export function guestFeature({ settings }: Household, library: Library, links: Links): Feature<GuestExchanges> {
  // Both the list and the deletion go through this filter, so a link without a watch part is
  // neither shown nor revoked here.
  const watchable = () => links.all().filter((link) => link.watch)

  return {
    handlers: {
      '/admin/guest/settings': {
        get: () => settings.guest,
        put({ body: { enabled, members_may_share, max_lifetime_days, max_streams, transcode_slots } }) {
          // Reports all refused fields at once. Streams may be 0 to 100 inclusive, the other two
          // only the values listed.
          insistOn({
            '/max_lifetime_days': notAmong(max_lifetime_days, [1, 7, 30]),
            '/max_streams': outOfRange(max_streams, 0, 100),
            '/transcode_slots': notAmong(transcode_slots, [0, 1]),
          })
          settings.guest = { enabled, members_may_share, max_lifetime_days, max_streams, transcode_slots }
          return settings.guest
        },
      },
      '/admin/guest/links': {
        get: () => ({
          links: watchable().map(({ id, ref, owner, watch, expires_at }) => {
            // The title may have left the library since the link was made; the link is still
            // listed.
            const item = library.find(ref)?.item
            const title = factsLine(item?.series_name, item?.name)
            const plays = watch?.plays ?? 0
            return { id, ...(title && { title }), creator: owner.account.display_name, plays, expires_at }
          }),
        }),
      },
      '/admin/guest/links/{link_id}': {
        delete({ path }) {
          links.revoke(watchable().find(({ id }) => id === path.link_id) ?? absent())
        },
      },
    },
  }
}
