/*
 * Answers the administration's update requests from state held in one closure: updater status,
 * installed versions, history, settings and the last check. Applying and rolling back both build a
 * run and hand it to the runner, which calls back to install versions and to file the finished
 * run. Handlers that act go through `reach`, which refuses when the updater is out of reach and
 * brings the run up to date with the clock. Versions and history change only through the runner's
 * callbacks.
 */
import type { UpdatesExchanges } from '#admin/exchanges.ts'
import type { ProductId } from '#admin/products.ts'
import { isCancelableRun } from '#admin/updates/model.ts'
import type { ServiceUpdate, UpdateCheck, UpdateRun, UpdaterStatus, UpdatesStatus } from '#admin/updates/records.ts'
import { drainMinutes, isClock, updateChannels } from '#admin/updates/settings-form.ts'
import { randomId } from '../../accounts/secrets.ts'
import { type Feature, refuse } from '../../handlers.ts'
import { type Household, iso } from '../../household.ts'
import type { Backups } from '../backups.ts'
import { insistOn, notAmong, outOfRange } from '../fields.ts'
import { HOUR } from '../load.ts'
import { newRun, offers, sampleHistory, sampleInstalled, sampleSettings, testedVersions } from './releases.ts'
import { createRunner, type Mishaps } from './runner.ts'

/** The update service, as the server passes it on. */
export function updatesFeature(household: Household, backups: Backups, streams: () => number) {
  const { now, settings: server } = household
  const updater: UpdaterStatus = {
    configured: true,
    reachable: true,
    feed_configured: true,
    image_pins_disabled: false,
  }
  const companions = sampleInstalled()
  const history = sampleHistory(now())
  let settings = sampleSettings()
  let last_check: UpdateCheck = { at: iso(now() - 3 * HOUR), refused: false }
  let mishaps: Mishaps & { check?: 'failed' | 'refused' } = {}

  // Built on each call, because a finishing run changes both the server's version and
  // `companions`.
  const installed = (): Partial<Record<ProductId, string>> => ({ orvan: server.version, ...companions })
  const runner = createRunner(household, {
    streams,
    // `mishaps` and `settings` are reassigned later, so the runner gets functions; plain values
    // would stay at what they were here.
    mishaps: () => mishaps,
    drainMinutes: () => settings.drain_minutes ?? drainMinutes.usual,
    backUp: () => void backups.begin('pre_update'),
    install(service, version) {
      if (service === 'orvan') server.version = version
      else companions[service] = version
    },
    // Newest first: the searches through `history` below take the first match as the latest run.
    finished: (run) => void history.unshift(run),
  })

  /** Only the update that made a service what it is now can be taken back. */
  function undoable(service: ProductId): UpdateRun | undefined {
    // Failed runs are passed over, as they changed no version. A finished rollback is itself the
    // newest `done` run, so it cannot be undone in turn. For jellyfin the sample gives the run
    // from 10.11.1 to 10.11.2.
    const last = history.find(({ services, state }) => state === 'done' && services.includes(service))
    return last?.kind === 'apply' ? last : undefined
  }

  function rowOf(service: ProductId): ServiceUpdate {
    const versions = installed()
    const current = versions[service] ?? ''
    const mode = settings.modes[service] ?? 'notify'
    // An offer that is already installed is dropped, which clears the target and the breaking mark
    // of the row too.
    const offer = offers[service]?.available === current ? undefined : offers[service]
    const last = history.find(({ services }) => services.includes(service))
    // `...offer` has to come before the fields that normalize it, or its raw companion ids would
    // replace the objects built here. `can_apply` needs a target: rendvik has an offer but none,
    // so it moves only along with orvan.
    return {
      service,
      mode,
      current,
      ...offer,
      breaking: !!offer?.breaking,
      compatible: !offer?.blocked,
      companions: (offer?.companions ?? []).map((each) => ({
        service: each,
        from: versions[each] ?? '',
        to: offers[each]?.available ?? '',
      })),
      ...(last && { last_result: { kind: last.kind, state: last.state, at: last.updated_at } }),
      can_apply: !!offer?.target && mode !== 'off',
      can_rollback: !!undoable(service),
    }
  }

  function status(): UpdatesStatus {
    // Has to come first: catching up may finish the run, and the rows and history below must
    // already show its result.
    const current_run = runner.current()
    const services = (Object.keys(installed()) as ProductId[]).map(rowOf)
    const always = { updater, matrix: { orvan: server.version, services: testedVersions }, time_zone: 'Europe/Lisbon' }
    if (updater.configured)
      return { ...always, services, history, settings, last_check, ...(current_run && { current_run }) }
    // Without an updater the rows keep just service and version, with everything else switched
    // off.
    const bare = { mode: 'off', compatible: true, breaking: false, can_apply: false, can_rollback: false } as const
    return { ...always, history: [], services: services.map(({ service, current }) => ({ service, current, ...bare })) }
  }

  /** Answers the run that is under way. */
  function reach(): UpdateRun | undefined {
    if (!updater.configured) throw refuse(409, 'updater_not_configured')
    if (!updater.reachable) throw refuse(503, 'updater_unavailable')
    return runner.current()
  }

  function insistIdle(): void {
    if (reach()) throw refuse(409, 'update_running')
  }

  return {
    handlers: {
      '/admin/updates': { get: status },
      '/admin/updates/check': {
        post() {
          insistIdle()
          if (!updater.feed_configured) throw refuse(409, 'update_no_feed')
          const refused = mishaps.check === 'refused'
          const error = refused ? 'The signature does not match.' : 'The feed did not answer.'
          // Recorded before the throw, so a failed check still shows as the last one. A refused
          // feed is no failed request: it answers normally with `refused` and the error.
          last_check = { at: iso(now()), refused, ...(mishaps.check && { error }) }
          if (mishaps.check === 'failed') throw refuse(502, 'update_check_failed')
          return status()
        },
      },
      '/admin/updates/apply': {
        post({ body: { service, version } }) {
          insistIdle()
          if (!(service in installed())) throw refuse(409, 'update_not_bundled')
          const row = rowOf(service)
          // Blocked is tested before the target, so radarr, which has both problems, gets the more
          // telling code.
          if (row.blocked) throw refuse(409, 'update_blocked')
          if (row.mode === 'off') throw refuse(409, 'update_mode_off')
          // The version must be the one on offer now, so a page loaded before the offer changed
          // cannot apply another.
          if (!row.target || row.target !== version) throw refuse(409, 'update_not_planned')
          const along = (row.companions ?? []).map(({ service, from, to }) => ({
            service,
            from_version: from,
            to_version: to,
          }))
          // The requested service leads, since `newRun` takes the target from the first step. For
          // orvan the steps are orvan 0.1.0 to 1.0.0, then rendvik 0.8.4 to 1.0.0.
          runner.start(
            newRun(randomId(), [{ service, from_version: row.current, to_version: version }, ...along], now()),
          )
        },
      },
      '/admin/updates/rollback': {
        post({ body: { service } }) {
          insistIdle()
          // Each step of the earlier run is turned round, companions included, so services that
          // moved together go back together. Nothing to undo leaves `first` undefined.
          const [first, ...along] = (undoable(service)?.steps ?? []).map((step) => ({
            service: step.service,
            from_version: step.to_version,
            to_version: step.from_version,
          }))
          if (!first) throw refuse(409, 'update_no_rollback')
          // `kind` must follow the spread, which brings `apply`; `undoable` relies on it.
          runner.start({ ...newRun(randomId(), [first, ...along], now()), kind: 'rollback' })
        },
      },
      '/admin/updates/cancel': {
        post({ body: { service } }) {
          const run = reach()
          if (!run?.services.includes(service) || !isCancelableRun(run)) throw refuse(409, 'update_not_cancelable')
          runner.cancel(run)
        },
      },
      '/admin/updates/proceed': {
        post({ body: { service } }) {
          const run = reach()
          if (run?.state !== 'draining' || !run.services.includes(service)) throw refuse(409, 'update_not_draining')
          // Just a flag: the run leaves draining at its next due step, even while streams play.
          run.proceed = true
        },
      },
      '/admin/updates/settings': {
        put({ body: { channel, modes, window, drain_minutes = drainMinutes.usual } }) {
          // Called for its refusals alone; settings may be saved during a run, and a drain under
          // way then uses the new limit.
          reach()
          insistOn({
            '/channel': notAmong(channel, updateChannels),
            '/window/start': isClock(window.start) ? undefined : 'invalid',
            '/window/end': isClock(window.end) && window.end !== window.start ? undefined : 'invalid',
            '/drain_minutes': outOfRange(drain_minutes, drainMinutes.min, drainMinutes.max),
          })
          settings = { channel, modes, window, drain_minutes }
          return settings
        },
      },
    },
    control: {
      setUpdater: (some: Partial<UpdaterStatus>) => void Object.assign(updater, some),
      /** Which of a check, a download and the new version fail from now on; `{}` for none. */
      failUpdates(failing: typeof mishaps) {
        // Replaces the whole set, so a mishap left out stops happening.
        mishaps = failing
      },
    },
  } satisfies Feature<UpdatesExchanges>
}
