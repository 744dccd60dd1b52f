/*
 * Takes a server through its first run, from the first administrator to completion. Services,
 * mail, Google and TMDB go into the shared integrations, while libraries, storage and hardware are
 * held in `machine`. Every path but `/setup` passes through `guarded`, which wants an unfinished
 * setup and either the setup token or an administrator. Completing checks the required steps,
 * drops the token and starts the clock behind the startup report; `unconfigure` undoes it all.
 */
import { serviceIds } from '#admin/services/tables.ts'
import type { SetupExchanges } from '#admin/setup/exchanges.ts'
import type { EmailSettings, SetupState, SetupStep } from '#admin/setup/records.ts'
import { checkEmail, checkName, checkPassword, insist } from '../../accounts/checks.ts'
import { newProfile } from '../../accounts/profiles.ts'
import { digest, keepSecret, randomLetters } from '../../accounts/secrets.ts'
import { type Invitations, newAccount } from '../../accounts/sign-in/invitations.ts'
import { signIn } from '../../accounts/sign-in/sign-in.ts'
import { type Call, type Feature, type Handlers, invalid, refuse } from '../../handlers.ts'
import type { Household } from '../../household.ts'
import { insistOnAdmin } from '../../router.ts'
import { testTmdbKey } from '../integrations/samples.ts'
import type { Integrations } from '../integrations/state.ts'
import { checkHardware, openLibraries, openStorage, probe } from './machine.ts'
import { startupOf } from './startup.ts'

type Caller = Pick<Call, 'headers' | 'session' | 'visitor' | 'root'>

/**
 * The order here is also the order in which missing steps are reported.
 */
const required: SetupStep[] = ['admin', 'services', 'storage']
const optional: SetupStep[] = ['libraries', 'hardware', 'email', 'google_oauth', 'tmdb']
const steps = [...required, ...optional].map((step) => ({ step, required: required.includes(step) }))

/** The first run. Services, mail, Google and TMDB are kept where the administration finds them later. */
export function setupFeature(household: Household, integrations: Integrations, invitations: Invitations) {
  const { accounts, now, sessions, settings } = household
  const { services, delivery, saved } = integrations
  // Undefined until `renewSetupToken` is called, and again after completion.
  let token: string | undefined
  let machine: Pick<SetupState, 'libraries' | 'storage' | 'hardware'> = {}
  let completed_at: number | undefined

  const adminExists = () => [...accounts.values()].some(({ role }) => role === 'admin')
  // Without a token this is false, whatever the header holds.
  const showsToken = ({ headers }: Caller) => !!token && digest(headers.get('X-Setup-Token') ?? '') === digest(token)

  /** A handler that answers only whoever is setting the server up, and only as long as that lasts. */
  const guarded =
    <C extends Caller, A>(handler: (call: C) => A) =>
    (call: C): A => {
      // Comes before the question of who is calling, so after completion an administrator gets the
      // 409 as well.
      if (settings.setup_completed) throw refuse(409, 'setup_completed')
      // The token stands in for a session, since before the first administrator exists nobody
      // could have one.
      if (!showsToken(call)) insistOnAdmin(call.session, household)
      return handler(call)
    }

  function email(): EmailSettings {
    // Renames `sender_address` to the wizard's `from` and drops the sender fields that the wizard
    // does not show. The email handler renames it back.
    const { sender_address, sender_name: _name, reply_to: _reply, domain: _domain, ...fields } = delivery.settings()
    return { ...fields, ...(sender_address && { from: sender_address }) }
  }

  function state(call: Caller): SetupState {
    const known = { completed: settings.setup_completed, admin_created: adminExists(), steps }
    // Once setup was completed here, everybody gets the startup report, timed from that moment.
    if (completed_at !== undefined) return { ...known, startup: startupOf(services, now() - completed_at) }
    // Callers with neither the token nor an administrator's account learn just whether setup is
    // complete, whether an administrator exists, and the steps.
    if (known.completed || !(showsToken(call) || call.visitor?.account.role === 'admin')) return known
    return {
      ...known,
      ...machine,
      services: serviceIds.map((service) => ({ service, ...services.settings(service) })),
      email: email(),
      google_oauth: integrations.google(call.root),
      tmdb: { configured: !!saved.tmdb_key },
    }
  }

  function missingSteps(): SetupStep[] {
    // A step is done when its value is truthy. Each service needs a saved mode, and `none` is one
    // too: a service left out on purpose counts, one never decided on does not.
    const done: Partial<Record<SetupStep, unknown>> = {
      admin: adminExists(),
      services: serviceIds.every((service) => services.settings(service).mode),
      storage: machine.storage,
    }
    return required.filter((step) => !done[step])
  }

  const handlers: Handlers<SetupExchanges> = {
    '/setup': { get: state },
    '/setup/admin': {
      post: guarded(async ({ body, headers, reply, root, ip }) => {
        const { email, display_name } = body
        insist(
          checkName('/display_name', display_name),
          checkEmail('/email', email),
          checkPassword('/password', body.password),
        )
        const password = await keepSecret(body.password)
        // Asked after the wait for the password, because another request may have added an
        // administrator meanwhile. Nothing is awaited from here to `accounts.set`, so two requests
        // cannot both get through.
        if (adminExists()) throw refuse(409, 'admin_exists')
        const profiles = [newProfile({ name: display_name, color: '#6c8cff' })]
        const account = newAccount({ email, display_name, password, role: 'admin', profiles })
        accounts.set(account.id, account)
        // Signs the new administrator in with the same reply. The body is passed on empty, not
        // with the fields of this form.
        return signIn(household, { body: {}, headers, reply, root, ip }, account, 'password')
      }),
    },
    '/setup/services/{service}': { put: guarded(({ path, body }) => services.save(path.service, body)) },
    '/setup/services/{service}/test': { post: guarded(({ path, body }) => services.test(path.service, body)) },
    '/setup/libraries': {
      put: guarded(({ body }) => {
        machine.libraries = openLibraries(body.items)
        return { items: machine.libraries }
      }),
    },
    '/setup/storage': {
      put: guarded(({ body }) => {
        machine.storage = openStorage(body)
        return machine.storage
      }),
    },
    '/setup/hardware': {
      get: guarded(() => probe),
      put: guarded(({ body }) => {
        // Judged against the transcoder as it is saved, or undefined if it is not used. When a
        // finding is returned, the choice is kept all the same.
        const check = checkHardware(body, services.testSaved('transcoder'))
        machine.hardware = body
        return check ? { check } : {}
      }),
    },
    '/setup/email': {
      put: guarded(({ body: { from, ...fields } }) => {
        const body = { ...fields, ...(from && { sender_address: from }) }
        // The pointer makes a complaint about the sender name the field `from`, as the wizard
        // calls it.
        delivery.check(body, '/from')
        // Both checks come before the save, so a refused body leaves the earlier mail settings in
        // place.
        if (body.provider === 'resend' && !delivery.secretOf(body)) throw invalid({ '/api_key': 'required' })
        delivery.save(body)
      }),
    },
    '/setup/email/test': {
      post: guarded(({ body: { to } }) => {
        insist(checkEmail('/to', to))
        // Tries the saved settings, so changes have to be saved before they can be tested.
        return delivery.test(delivery.settings(), to).connection
      }),
    },
    '/setup/google-oauth': {
      put: guarded(({ body, root }) => {
        integrations.saveGoogle(body)
        return integrations.google(root)
      }),
    },
    '/setup/tmdb': {
      put: guarded(({ body: { api_key } }) => {
        // Only `unauthorized` refuses the key. With any other outcome, such as a failed
        // connection, it is saved.
        if (testTmdbKey(api_key).reason === 'unauthorized') throw invalid({ '/api_key': 'invalid' })
        saved.tmdb_key = api_key
      }),
    },
    '/setup/tmdb/test': { post: guarded(({ body }) => testTmdbKey(body.api_key ?? saved.tmdb_key)) },
    '/setup/complete': {
      post: guarded((call) => {
        const missing = missingSteps()
        // The steps go out as one text, for example `services, storage`.
        if (missing.length > 0) throw refuse(409, 'setup_incomplete', { params: { steps: missing.join(', ') } })
        settings.setup_completed = true
        // Set before `state` is called, which then answers with the startup report.
        completed_at = now()
        token = undefined
        return state(call)
      }),
    },
  }

  /** As a restart does while the setup is incomplete. */
  function renewSetupToken(): string {
    // Replaces the previous token, which stops working at once.
    token = randomLetters(20)
    return token
  }

  return {
    handlers,
    open: Object.keys(handlers) as (keyof SetupExchanges)[],
    control: {
      renewSetupToken,
      /** Back to a server that was just installed: nobody has an account. Answers the setup token. */
      unconfigure(): string {
        // Sessions end first, because the ids to end come from the accounts cleared next.
        for (const id of accounts.keys()) sessions.endAll(id)
        accounts.clear()
        // Emptied in place, as the array belongs to `invitations`, which others may hold.
        invitations.all.length = 0
        integrations.clear()
        machine = {}
        completed_at = undefined
        settings.setup_completed = false
        // With no account left, the new token is the one way through `guarded`.
        return renewSetupToken()
      },
    },
  } satisfies Feature<SetupExchanges>
}
