/*
 * Signs people in through identity providers that are played by built-in sample data, and links
 * such identities to accounts. A start or link request stores an errand under a random state and
 * sends the browser to the callback, which takes the errand out again and carries it out. Browsers
 * end with a redirect into the application, native shells with a short-lived code that they
 * exchange for a session. New accounts come about only through an invitation, by way of
 * invitations.accept().
 */
import { createHash } from 'node:crypto'
import type { AccountExchanges, SignInExchanges } from '#accounts/exchanges.ts'
import type { OidcProviderConfig } from '#admin/providers/records.ts'
import { absent, type Commands, type Handlers, Refusal, refuse } from '../../handlers.ts'
import { iso } from '../../household.ts'
import { adultsOnly } from '../checks.ts'
import { keepOneMethod } from '../passkeys/passkeys.ts'
import { randomToken } from '../secrets.ts'
import type { AccountState, Session } from '../state.ts'
import type { Tools } from '../tools.ts'
import type { Invitations } from './invitations.ts'
import { type SignInCall, signIn } from './sign-in.ts'

/** Pages of the browser on its way to a provider and back. */
interface PageExchanges {
  '/auth/oidc/{provider}/start': {
    get: {
      path: { provider: string }
      query: { invite?: string; return_to?: string; code_challenge?: string }
      answer: Response
    }
  }
  '/auth/oidc/{provider}/callback': {
    get: { path: { provider: string }; query: { state: string }; answer: Response }
  }
}

type Exchanges = Pick<SignInExchanges, '/auth/oidc/providers' | '/auth/oidc/exchange'> &
  Pick<AccountExchanges, '/me/identities' | '/me/identities/{provider}' | '/me/identities/{provider}/link'> &
  PageExchanges

/** Whom a provider says it has before it; with `error` it lets nobody in. */
export interface Person {
  subject: string
  email: string
  email_verified: boolean
  name: string
  error?: string
}

export interface Provider extends Omit<OidcProviderConfig, 'redirect_uri'> {
  /**
   * Stands in for the provider's answer: its fields are read directly where a real sign-in would
   * receive them.
   */
  person: Person
}

/** What the browser went to the provider for. */
interface Errand {
  provider: string
  /** A signed-in account that wants the identity linked. */
  session?: Session
  invite?: string | undefined
  return_to?: string | undefined
  /** A native shell waits for a code in place of a cookie. */
  code_challenge?: string | undefined
  /**
   * In milliseconds of the household's clock; the callback refuses an errand past this time.
   */
  expires_at: number
}

const LIFE_MS = 600_000

/**
 * Spread into each sample provider. The scopes array is therefore one object shared by them all.
 */
const registered = { client_id: 'orvan', client_secret_set: true, scopes: [], enabled: true }

/** Providers that know one person each and let them in without a question. */
const sampleProviders = (): Provider[] => [
  {
    id: 'lantern',
    display_name: 'Lantern',
    issuer_url: 'https://id.lantern.test',
    ...registered,
    person: { subject: 'vera', email: 'vera@orvan.test', email_verified: true, name: 'Вера' },
  },
  {
    id: 'google',
    display_name: 'Google',
    issuer_url: 'https://accounts.google.test',
    ...registered,
    person: { subject: 'sasha', email: 'sasha@orvan.test', email_verified: true, name: 'Sasha Kovalev' },
  },
]

/** Only paths of the application, never another site. */
const inside = (path: string | undefined): string | undefined =>
  path && /^\/(?![/\\])/.test(path) && !/[\\\p{Cc}]/u.test(path) ? path : undefined

export function providerFeature({ household, proofs }: Tools, invitations: Invitations) {
  const { accounts, accountByEmail, now } = household
  const providers = new Map(sampleProviders().map((each) => [each.id, each]))
  // Google follows the household's setting rather than its own enabled flag; the others follow
  // their flag.
  const offered = () =>
    [...providers.values()].filter(({ id, enabled }) => (id === 'google' ? household.settings.google_signin : enabled))
  const errands = new Map<string, Errand>()
  // Codes for native shells, each bound to the challenge given at the start.
  const codes = new Map<string, { account: AccountState; code_challenge: string; expires_at: number }>()

  // An identity is recognised by provider and subject together, never by address, so a changed
  // email at the provider still finds the same account.
  const ownerOf = ({ provider }: Errand, { subject }: Person) =>
    [...accounts.values()].find(({ identities }) =>
      identities.some((identity) => identity.provider === provider && identity.subject === subject),
    )
  // Searches the offered providers only, so one that is switched off while an errand is under way
  // is refused at the callback as well.
  const provider = (id: string): Provider => {
    const found = offered().find((each) => each.id === id)
    if (!found) throw refuse(404, 'oidc_provider_unknown')
    return found
  }
  const identity = ({ id, display_name, person }: Provider, session?: Session) => ({
    provider: id,
    subject: person.subject,
    display_name,
    origin: { added_at: now(), session },
  })

  function link(errand: Errand, session: Session): void {
    const found = provider(errand.provider)
    const { account } = session
    // An account holds at most one identity per provider. The next check keeps one identity from
    // belonging to two accounts.
    if (account.identities.some((each) => each.provider === found.id)) throw refuse(409, 'identity_exists')
    if (ownerOf(errand, found.person)) throw refuse(409, 'oidc_identity_taken')
    account.identities.push(identity(found, session))
  }

  /** The account of the provider's person, or a new one for an invited guest. */
  function admit(errand: Errand): AccountState {
    const found = provider(errand.provider)
    const { email, email_verified, name: display_name } = found.person
    // A known identity needs no invitation, so the owner is settled before any of the checks for
    // guests.
    const owner = ownerOf(errand, found.person)
    if (owner?.suspended) throw refuse(403, 'oidc_account_disabled')
    if (owner) return owner
    // A matching address alone doesn't attach the identity to an existing account; that takes the
    // link errand from a signed-in session.
    if (accountByEmail(email)) throw refuse(409, 'oidc_email_taken')
    if (!errand.invite) throw refuse(403, 'oidc_invite_required')
    if (!email_verified) throw refuse(403, 'oidc_email_unverified')
    const ticket = invitations.find(errand.invite)
    // An invitation meant for one address admits only a person with that address, ignoring case.
    // One without an address skips this.
    if (ticket.email && ticket.email.toLowerCase() !== email.toLowerCase()) throw refuse(403, 'oidc_email_mismatch')
    // The provider's email_verified is passed along and overrides what accept() would derive from
    // the ticket.
    return invitations.accept(ticket, { email, display_name, email_verified, identities: [identity(found)] })
  }

  /** Runs the errand and answers where the browser goes next, below the server's root. */
  function run(errand: Errand, call: SignInCall, visitor: Session | undefined): string {
    const { error } = provider(errand.provider).person
    if (error) throw refuse(403, error)
    if (errand.session) {
      // Compared as objects: the callback has to arrive with the very session that asked for the
      // link. Opened in another browser, it links nothing.
      if (visitor !== errand.session) throw refuse(401, 'oidc_not_signed_in')
      link(errand, visitor)
      return withQuery(errand.return_to ?? '/settings/account', 'linked', errand.provider)
    }
    const account = admit(errand)
    // The returned sign-in data isn't used, because this path answers with a redirect.
    signIn(household, call, account, 'provider')
    return errand.return_to ?? '/home'
  }

  // Leads straight to this server's own callback, since the sample providers have no page to show.
  // The state is the key by which the callback finds the errand again.
  function send(errand: Omit<Errand, 'expires_at'>, root: string): string {
    const state = randomToken()
    errands.set(state, { ...errand, expires_at: now() + LIFE_MS })
    return `${root}/api/v1/auth/oidc/${errand.provider}/callback?state=${state}`
  }

  const handlers: Handlers<Exchanges> = {
    '/auth/oidc/providers': { get: () => ({ items: offered().map(({ id, display_name }) => ({ id, display_name })) }) },
    '/auth/oidc/{provider}/start': {
      get({ path, query, root }) {
        const errand = {
          provider: path.provider,
          invite: query.text('invite'),
          return_to: inside(query.text('return_to')),
          code_challenge: query.text('code_challenge'),
        }
        return redirect(send(errand, root))
      },
    },
    '/auth/oidc/{provider}/callback': {
      get({ query, visitor, headers, reply, root, ip }) {
        const state = query.text('state') ?? ''
        const errand = errands.get(state)
        // Removed before any check, so a state works once even if the errand then fails.
        errands.delete(state)
        if (!errand || errand.expires_at < now()) return redirect(`${root}/signin?error=oidc_state_invalid`)
        try {
          if (errand.code_challenge) {
            const code = randomToken()
            const { code_challenge } = errand
            // The account is admitted before the code is stored, so a refusal leaves no code
            // behind. The shell has one minute to exchange it.
            codes.set(code, { account: admit(errand), code_challenge, expires_at: now() + 60_000 })
            return redirect(appReturn({ provider: errand.provider, code }))
          }
          return redirect(root + run(errand, { body: {}, headers, reply, root, ip }, visitor))
        } catch (error) {
          // Only refusals turn into a redirect with an error code; an unexpected error goes on to
          // the caller.
          if (!(error instanceof Refusal)) throw error
          if (errand.code_challenge) return redirect(appReturn({ provider: errand.provider, error: error.code }))
          // A failure returns to where the errand began: the settings for a link, the invitation
          // page for a guest, otherwise the sign-in page.
          const back = errand.session
            ? (errand.return_to ?? '/settings/account')
            : errand.invite
              ? '/invite'
              : '/signin'
          return redirect(root + withQuery(back, 'error', error.code))
        }
      },
    },
    '/auth/oidc/exchange': {
      post(call) {
        const { code, code_verifier } = call.body
        const entry = codes.get(code)
        // Spent by the first attempt, even one with a wrong verifier.
        codes.delete(code)
        // The S256 method of PKCE: the shell sent this hash at the start and now shows the value
        // behind it, so the code alone isn't enough.
        const challenge = createHash('sha256').update(code_verifier).digest('base64url')
        if (!entry || entry.expires_at < now() || entry.code_challenge !== challenge) {
          throw refuse(401, 'oidc_code_invalid')
        }
        return signIn(household, call, entry.account, 'provider')
      },
    },
    '/me/identities': {
      get: ({ session }) => ({
        items: session.account.identities.map(({ provider: id, display_name, origin }) => ({
          provider: id,
          display_name,
          linked_at: iso(origin.added_at),
        })),
      }),
    },
    '/me/identities/{provider}': {
      delete({ session, path }) {
        const { account } = session
        adultsOnly(session)
        const rest = account.identities.filter((each) => each.provider !== path.provider)
        // Equal lengths mean that nothing was filtered out, so the account has no identity of this
        // provider.
        if (rest.length === account.identities.length) absent()
        keepOneMethod(account)
        account.identities = rest
      },
    },
    '/me/identities/{provider}/link': {
      async post(call) {
        const { session, path, body, root } = call
        adultsOnly(session)
        // Resolved before the proof, so an unknown provider is refused without asking for one.
        const { id } = provider(path.provider)
        await proofs.require(call)
        // The session in the errand is what makes the callback link an identity instead of signing
        // somebody in.
        return { authorize_url: send({ provider: id, session, return_to: inside(body.return_to) }, root) }
      },
    },
  }

  const control = {
    /** Which providers there are; none hides their buttons. */
    setProviders(ids: string[]) {
      // The map is emptied and refilled rather than replaced, because the feature also returns it
      // as "all". Refilling takes fresh samples, so changes made by setPerson are lost.
      providers.clear()
      for (const each of sampleProviders()) if (ids.includes(each.id)) providers.set(each.id, each)
    },
    /** Whom the provider lets in from now on, or with which error it refuses. */
    setPerson: ({ provider: id, ...person }: { provider: string } & Partial<Person>) =>
      void Object.assign(provider(id).person, person),
  } satisfies Commands

  return { handlers, control, all: providers }
}

/** The address by which the macOS shell takes the sign-in back from the system browser. */
const appReturn = (query: Record<string, string>) => `orvan://auth/return?${new URLSearchParams(query)}`

/**
 * Appends to an existing query: "/a" gets "?error=x", "/a?b=1" gets "&error=x". The value is
 * encoded, the name is taken as it is.
 */
const withQuery = (path: string, name: string, value: string) =>
  `${path}${path.includes('?') ? '&' : '?'}${name}=${encodeURIComponent(value)}`

const redirect = (address: string) => new Response(null, { status: 302, headers: { Location: address } })
