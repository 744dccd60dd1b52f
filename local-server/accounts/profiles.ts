/*
 * Answers the requests that list, create, change, delete and select the profiles of the signed-in
 * account. A profile is looked up in the session's own account, and refusals and proofs come
 * before anything is written, so a refused request leaves the account as it was. Sessions and
 * devices point at the profile object itself and are compared with it by identity, so a change has
 * to alter that object in place, and a deletion has to clear those pointers.
 */
import type { ProfileExchanges } from '#accounts/exchanges.ts'
import type { ProfilePatch, RatingCap } from '#accounts/records.ts'
import type { CoreExchanges } from '#core/api/core-exchanges.ts'
import { absent, type FieldRefusals, type Handlers, refuse } from '../handlers.ts'
import { adultsOnly, checkName, insist } from './checks.ts'
import { pictureResponse, readPicture } from './pictures.ts'
import { keepSecret, randomId } from './secrets.ts'
import type { AccountState, ProfileState, Session } from './state.ts'
import type { Tools } from './tools.ts'
import { profileView } from './views.ts'

/** The picture is read by image elements, not through the typed client. */
interface PictureExchange {
  '/profiles/{profile_id}/avatar': { get: { path: { profile_id: string }; answer: Response } }
}

type Exchanges = Pick<CoreExchanges, '/profiles'> & ProfileExchanges & PictureExchange

const MOST_PROFILES = 8
const caps: RatingCap[] = ['0+', '6+', '12+', '16+', '18+']
/**
 * Reads the digits in front of the plus sign, so '12+' gives 12. A missing cap counts as 0.
 */
const age = ({ rating_cap }: ProfileState) => Number.parseInt(rating_cap ?? '0', 10)

/** Whether a child on `current` may go to `target` without a grown-up. */
export const isWithin = (target: ProfileState, current: ProfileState): boolean =>
  !current.kids || (target.kids && age(target) <= age(current))

/**
 * The given fields are spread last and win over the defaults, which lets the seed bring ids of its
 * own. A key that is present but undefined replaces its default too.
 */
export const newProfile = (fields: Pick<ProfileState, 'name' | 'color'> & Partial<ProfileState>): ProfileState => ({
  id: randomId(),
  kids: false,
  audio_langs: [],
  sub_langs: [],
  privacy: { hide_presence: false, hide_history: false, hide_lists: false, hide_activity: false },
  hints: { enabled: true, dismissed: [] },
  ...fields,
})

/**
 * Fields left undefined are passed over, so a patch is judged by what it brings. A child without a
 * cap from the list is refused as 'required', which covers an unknown one such as '7+' as well.
 * Colours are six lowercase hex digits and PINs four to eight digits.
 */
function checkFields({ name, color, kids, rating_cap, pin }: ProfilePatch): FieldRefusals {
  return {
    ...(name === undefined ? {} : checkName('/name', name)),
    ...(color === undefined || /^#[0-9a-f]{6}$/.test(color) ? {} : { '/color': 'invalid' }),
    ...(!kids || (rating_cap && caps.includes(rating_cap)) ? {} : { '/rating_cap': 'required' }),
    ...(pin === undefined || /^\d{4,8}$/.test(pin) ? {} : { '/pin': 'invalid' }),
  }
}

/** A child's profile is left with the PIN of a grown-up's, so one must remain. */
function keepGuardian({ profiles }: AccountState, changed?: { from: ProfileState; to: ProfileState }): void {
  // Works on the list as it would become, before the change is made. The swap goes by identity, so
  // `from` must be the very object in the list. In the sample family only Катя has a PIN: clearing
  // it leaves two children and no guardian, which is refused. Without children no PIN is needed.
  const after = profiles.map((profile) => (profile === changed?.from ? changed.to : profile))
  const guarded = after.some(({ kids, pin }) => !kids && pin)
  if (!guarded && after.some(({ kids }) => kids)) throw refuse(409, 'no_guardian_pin')
}

export function profileHandlers({ household, proofs }: Tools): Handlers<Exchanges> {
  const { hub, now, sessions } = household
  // Searches the session's own account alone, so the id of a profile in another account is treated
  // like one that does not exist.
  const find = ({ account }: Session, id: string) => account.profiles.find((profile) => profile.id === id) ?? absent()

  function choose(session: Session, profile: ProfileState): void {
    session.profile = profile
    session.device.profile = profile
    hub.send(session.account.id, { type: 'devices.changed' })
  }

  return {
    '/profiles': {
      get: ({ session }) => ({
        items: session.account.profiles.map((profile) => profileView(profile, session)),
        max: MOST_PROFILES,
      }),
      async post({ session, body }) {
        const { account } = session
        adultsOnly(session)
        if (account.profiles.length >= MOST_PROFILES) {
          throw refuse(409, 'profile_limit', { params: { max: MOST_PROFILES } })
        }
        // The name is checked on its own as well, because checkFields passes over an undefined one
        // and a new profile needs it.
        insist(checkName('/name', body.name), checkFields(body))
        // Takes the plain PIN out of the fields, so that only its hash is stored.
        const { pin, name, ...fields } = body
        const profile = newProfile({ ...fields, name: name.trim(), pin: pin ? await keepSecret(pin) : undefined })
        keepGuardian({ ...account, profiles: [...account.profiles, profile] })
        account.profiles.push(profile)
        return profileView(profile, session)
      },
    },
    '/profiles/{profile_id}': {
      async patch({ session, path, body }) {
        const { current_pin, current_password, clear_pin, pin, ...fields } = body
        const profile = find(session, path.profile_id)
        const own = profile === session.profile
        // The look of subtitles is set while watching, by children too.
        if (!own || Object.keys(body).some((name) => name !== 'sub_style')) adultsOnly(session)
        const { kids, rating_cap } = profile
        // The stored values lie under the body, so the outcome is checked and not just the patch:
        // `kids: true` alone is refused on a profile that has no cap yet.
        insist(checkFields({ kids, ...(rating_cap && { rating_cap }), ...body }))
        // The owner may change a name or colour without the PIN, but not the PIN itself. Somebody
        // else's protected profile asks for it on any change.
        if (profile.pin && (!own || pin || clear_pin)) {
          await proofs.verifyProfile(session, profile, { pin: current_pin, password: current_password })
        }
        const changed: ProfileState = { ...profile, ...fields, name: (fields.name ?? profile.name).trim() }
        // A new PIN wins over clear_pin when both are sent.
        if (pin) changed.pin = await keepSecret(pin)
        else if (clear_pin) changed.pin = undefined
        if (!changed.kids) changed.rating_cap = undefined
        keepGuardian(session.account, { from: profile, to: changed })
        // Copies onto the existing object, which sessions and devices refer to. A PIN or cap set
        // to undefined is copied as well and so overwrites the old one.
        return profileView(Object.assign(profile, changed), session)
      },
      async delete({ session, path, headers }) {
        const { account } = session
        const profile = find(session, path.profile_id)
        adultsOnly(session)
        if (account.profiles.length === 1) throw refuse(409, 'last_profile')
        if (profile.pin) {
          // A missing header becomes an empty text, which verifyProfile takes as not given. If
          // both are sent, the PIN decides.
          const pin = headers.get('X-Orvan-Profile-Pin') ?? ''
          // A header holds bytes; the password's are UTF-8.
          const password = Buffer.from(headers.get('X-Orvan-Password') ?? '', 'latin1').toString()
          await proofs.verifyProfile(session, profile, { pin, password })
        }
        const rest = account.profiles.filter((each) => each !== profile)
        keepGuardian({ ...account, profiles: rest })
        account.profiles = rest
        // Without this, sessions and devices would keep pointing at a profile that is no longer in
        // the account.
        for (const each of sessions.of(account.id)) if (each.profile === profile) each.profile = undefined
        for (const device of account.devices) if (device.profile === profile) device.profile = undefined
      },
    },
    '/profiles/{profile_id}/select': {
      async post({ session, path, body }) {
        const target = find(session, path.profile_id)
        // Comes before the PIN: a child at 6 is refused a profile at 12 whatever proof is sent,
        // and has to go through leave-kids.
        if (session.profile && !isWithin(target, session.profile)) throw refuse(403, 'kids_leave_requires_pin')
        if (target.pin && target !== session.profile) await proofs.verifyProfile(session, target, body)
        choose(session, target)
      },
    },
    '/profiles/leave-kids': {
      async post({ session, body }) {
        const target = find(session, body.profile_id)
        if (!session.profile?.kids) throw refuse(409, 'not_kids')
        // Grown-ups without a PIN yield undefined here, which never matches. Tries are counted
        // under the child's profile, so naming another target does not bring new ones.
        const guardians = session.account.profiles.filter(({ kids }) => !kids).map(({ pin }) => pin)
        await proofs.verifyProfile(session, session.profile, body, guardians)
        choose(session, target)
      },
    },
    '/profiles/{profile_id}/reset-pin': {
      async post(call) {
        const profile = find(call.session, call.path.profile_id)
        // Asks for a proof of the account, since the PIN is what was forgotten. Unlike check,
        // verify does not make the sign-in count as fresh.
        await proofs.verify(call, call.body, 403)
        profile.pin = undefined
      },
    },
    '/profiles/{profile_id}/avatar': {
      get: ({ session, path }) => pictureResponse(find(session, path.profile_id).picture),
      async put({ session, path, body }) {
        adultsOnly(session)
        // The profile is looked up before the picture is read, as the left side of an assignment
        // is evaluated first.
        find(session, path.profile_id).picture = await readPicture(body, now())
      },
      delete({ session, path }) {
        adultsOnly(session)
        find(session, path.profile_id).picture = undefined
      },
    },
  }
}
