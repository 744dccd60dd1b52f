/*
 * Answers the public pages of links and lets guests watch or save what a link offers. A guest
 * first trades the token, and the PIN if there is one, for a key. Later calls to play or save show
 * that key and go through admit, which finds the guest and the item and gives the streams a test
 * of whether the guest may go on. The guests and the number of plays are kept on the link's watch
 * record.
 */
import type { PlaybackStartRequest } from '#playback/records.ts'
import type { GuestExchanges, OfItem, PublicPageExchanges } from '#social/public/exchanges.ts'
import { digest, randomId, randomToken } from '../../accounts/secrets.ts'
import { describeAgent } from '../../accounts/sign-in/agents.ts'
import { absent, type Call, type Feature, refuse } from '../../handlers.ts'
import { type Household, iso } from '../../household.ts'
import type { Library } from '../../library/library.ts'
import { drawingOf, pictureOf } from '../../library/pictures.ts'
import type { Entry } from '../../library/titles/entries.ts'
import { prepareFilm } from '../../playback/film.ts'
import type { Link, Links } from '../links.ts'
import type { Lists } from '../lists.ts'
import { createPages, keyOf, maySave } from './pages.ts'
import { checkPin } from './pins.ts'
import { createStreams, STREAM_LIFE_S } from './streams.ts'

interface PosterExchanges {
  '/p/{token}/poster/{key}': { get: { path: { token: string; key: string }; answer: never } }
}

const POSTER_WIDTH = 480
/**
 * A saved file is meant for no known player, so its plan assumes just these formats.
 */
const anyDevice = { containers: ['mp4'], video_codecs: ['h264'], audio_codecs: ['aac'] }

/** Guests get their addresses with the server's base path. */
const mediaPath = (root: string, id: string, file: string) =>
  `${new URL(root).pathname.replace(/\/$/, '')}/m/g/${id}/${file}`

/**
 * An episode becomes Saltmarsh 1x1 Name.mp4, a film Name (1950).mp4. An episode without a season
 * number is written as season 0.
 */
function fileName({ item: { name, year, series_name, season_number = 0, episode_number } }: Entry): string {
  const whole = series_name ? `${series_name} ${season_number}x${episode_number} ${name}` : `${name} (${year})`
  return `${whole}.mp4`
}

/** Public pages, and watching through them. Nothing here looks at a sign-in or writes to a history. */
export function guestsFeature(
  household: Household,
  library: Library,
  lists: Lists,
  links: Links,
): Feature<GuestExchanges & PosterExchanges & PublicPageExchanges> {
  const { now, notify } = household
  const pages = createPages(library, lists, links)
  const streams = createStreams(household)

  const tellOwner = (link: Link, kind: 'guest.first_play' | 'guest.pin_locked') =>
    notify(link.owner.account, kind, { title: pages.shown(link)[0]?.item.name })

  function watchableLink(token: string) {
    const link = links.byToken(token) ?? absent()
    // The result is dropped; the call is there to throw when the owner may no longer open the
    // title.
    library.open(link.owner, link.ref)
    const watch = link.watch ?? absent()
    if (links.watchRefusal(link.owner)) throw refuse(403, 'guest_off')
    return { link, watch }
  }

  /** Lets a key through to an item of its own link. */
  function admit({ path: { token, item_key }, headers }: Call<OfItem>) {
    const { link, watch } = watchableLink(token)
    // The link stores digests, so the key that was sent is digested before the search.
    const key = digest(headers.get('X-Orvan-Guest') ?? '')
    const guest = watch.guests.find((each) => each.key === key)
    if (!guest) throw refuse(401, 'guest_session')
    guest.last_seen_at = iso(now())
    const entry = pages.watchable(link).find((each) => keyOf(link, each) === item_key) ?? absent()
    // Streams ask this again later, so it looks everything up anew instead of relying on what held
    // at admission: the link may be gone, its owner refused, the guest removed or the item
    // dropped.
    const isAllowed = () =>
      links.byToken(token) === link &&
      !links.watchRefusal(link.owner) &&
      watch.guests.includes(guest) &&
      pages.watchable(link).some(({ item }) => item.id === entry.item.id)
    // Guest and item together name a seat, so replaying an item keeps the seat and another item
    // takes a second one.
    return { link, watch, entry, isAllowed, seat: `${guest.id} ${item_key}` }
  }

  const prepare = (entry: Entry, request: PlaybackStartRequest) =>
    prepareFilm(entry, request, {
      choice: { version: request.version_id },
      resume_s: 0,
      now,
      converter: 'adaptive',
      lite_stream: 'progressive',
    })

  // open lists the paths that need no sign-in. /public/{token} is not among them, though it gives
  // the same page as /p/{token}/info.
  return {
    media: streams.media,
    open: [
      '/p/{token}/info',
      '/p/{token}/poster/{key}',
      '/p/{token}/guest',
      '/p/{token}/file/{item_key}',
      '/p/{token}/play/{item_key}',
      '/p/{token}/play/{item_key}/progress',
      '/p/{token}/play/{item_key}/stop',
    ],
    handlers: {
      '/public/{token}': { get: ({ path }) => pages.page(path.token) },
      '/p/{token}/info': { get: ({ path }) => pages.page(path.token) },
      '/p/{token}/poster/{key}': {
        // Needs no guest key and works on links that cannot be watched; the key in the path just
        // picks one of the entries shown.
        async get({ path }) {
          const link = links.byToken(path.token) ?? absent()
          const { ref } = pages.shown(link).find((entry) => keyOf(link, entry) === path.key)?.item.image ?? absent()
          return (await pictureOf(ref, POSTER_WIDTH, () => drawingOf(ref, library.find))) ?? absent()
        },
      },
      '/p/{token}/guest': {
        async post({ path, body, headers, ip }) {
          const { link, watch } = watchableLink(path.token)
          const onLock = () => tellOwner(link, 'guest.pin_locked')
          if (watch.pin) await checkPin(watch.pin, { typed: body.pin, ip, now: now(), onLock })
          // Comes after the PIN, so nobody learns without it that the link is full. No await lies
          // between this count and the push, so two requests at once cannot both take the last
          // place.
          const max = watch.max_devices
          if (watch.guests.length >= max) throw refuse(409, 'guest_device_limit', { params: { max } })
          // The key itself is given out in this answer alone; the link keeps its digest.
          const key = randomToken()
          const { name } = describeAgent(headers.get('User-Agent') ?? '')
          watch.guests.push({ id: randomId(), name, last_seen_at: iso(now()), key: digest(key) })
          return { key }
        },
      },
      '/p/{token}/file/{item_key}': {
        post(call) {
          const { link, watch, entry, ...guest } = admit(call)
          if (!maySave(link, watch)) throw refuse(403, 'forbidden')
          const name = fileName(entry)
          const id = streams.save({ ...guest, prepared: prepare(entry, { device: anyDevice }) }, name)
          return { url: mediaPath(call.root, id, 'film.mp4'), name }
        },
      },
      '/p/{token}/play/{item_key}': {
        post(call) {
          const { link, watch, entry, ...guest } = admit(call)
          const prepared = prepare(entry, call.body)
          // A change of quality or sound asks for a new plan, too.
          const goesOn = streams.isPlaying(guest.seat)
          const id = streams.play({ ...guest, prepared })
          // Playing on in the same seat does not raise the count, which is why isPlaying is asked
          // before play fills the seat. The owner hears when the count goes from 0 to 1.
          if (!goesOn && ++watch.plays === 1) tellOwner(link, 'guest.first_play')
          // Cuts everything up to the last asterisk and its slash, so what remains, such as
          // film.mp4, becomes /media/m/g/ID/film.mp4 for a server at /media. An empty path stays
          // empty.
          const address = (path: string) => path && mediaPath(call.root, id, path.replace(/^.*\*\//, ''))
          // The fields after the plan win over its own of the same name; item_id is the link's key
          // for the item, not the library's id.
          return {
            ...prepared.plan,
            item_id: call.path.item_key,
            session_id: id,
            expires_in_s: STREAM_LIFE_S,
            url: address(prepared.url),
            subtitle_tracks: prepared.plan.subtitle_tracks.map((track) => ({ ...track, url: address(track.url) })),
          }
        },
      },
      '/p/{token}/play/{item_key}/progress': {
        // admit runs before heard is called, so a call without a valid key does not reach the
        // streams.
        put: (call) => void streams.heard(call.body.session_id, admit(call).seat),
      },
      '/p/{token}/play/{item_key}/stop': { post: (call) => void streams.stop(call.body.session_id, admit(call).seat) },
    },
  }
}
