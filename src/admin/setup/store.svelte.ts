import { api } from '#core/api/client.ts'
import { ApiError, hasCode, isLost, type Message } from '#core/api/errors.ts'
import { errorMessage, fieldErrors } from '#core/api/present.ts'
import { router } from '#core/app/router.svelte.ts'
import { session } from '#core/app/session.svelte.ts'
import { setupGate } from '#core/boot/setup-gate.svelte.ts'
import { translate } from '#core/i18n/i18n.svelte.ts'
import { perTab } from '#core/plain/storage.ts'
import { Attempt } from '#core/ui/attempt.svelte.ts'
import { Reading } from '#core/ui/reading.svelte.ts'
import type { ServiceId } from '../services/records.ts'
import { serviceIds } from '../services/tables.ts'
import { createSetupApi } from './api.ts'
import { namedFolders } from './bodies.ts'
import { isOptional, isStep, nextPage, pageAt, type SetupPage, setupGuard, stepPath } from './flow.ts'
import { SetupForms } from './forms.svelte.ts'
import {
  adminSlots,
  emailSlots,
  folderSlots,
  googleSlots,
  hardwareSlots,
  inSlots,
  isFine,
  type Problems,
  type SlotOf,
  serviceSlots,
  storageSlots,
  tmdbSlots,
  validateAdmin,
  validateEmail,
  validateService,
} from './problems.ts'
import type { SetupStep } from './records.ts'
import { Startup } from './startup.svelte.ts'

const TOKEN_KEY = 'orvan.setupToken'
const ADMIN_EMAIL_KEY = 'orvan.setupAdminEmail'

/** Anything else cannot travel in a header, so it is no token. */
const tokenPattern = /^[\x20-\x7e]+$/

const fixFields: Message = { key: 'setup.fixFields' }

/** What is wrong, said on one page only. */
interface Said {
  page?: SetupPage
  banner?: Message | undefined
  problems: Problems
}

const nothing: Said = { problems: {} }

/** The server names the steps that are left by their ids. */
function wordRefusal(error: unknown): Message {
  const message = errorMessage(error)
  if (!hasCode(error, 'setup_incomplete')) return message
  const ids = String(message.params?.steps ?? '')
  const steps = ids.replace(/\w+/g, (id) => (isStep(id) ? translate(`setup.nav.${id}`) : id))
  return { ...message, params: { ...message.params, steps } }
}

type Operation = 'save' | `check:${ServiceId}` | 'email-test' | 'tmdb-test' | 'complete' | 'open'

/** The wizard: who may see which page, and what its buttons do. No operation throws. */
export class SetupStore {
  /** Only ever one that the server accepted. */
  token = $state(perTab.get(TOKEN_KEY) ?? '')
  tokenRejected = $state(false)
  /** The server takes this page for the one that sets it up, by its token or by the administrator's session. */
  accepted = $state(false)
  /** Whatever was typed now would be taken for saved, so the form is read-only. */
  saving = $state(false)

  #attempt = new Attempt((error) => this.#refused(error))
  #operation = $state<Operation>()
  /** Finds the field that a refusal of the last request is about. */
  #slotOf: SlotOf = () => undefined
  #said = $state.raw(nothing)
  /** Where the operation in progress was started: what it has to say belongs there, whatever is open by then. */
  #startedOn: SetupPage = 'token'
  /** The address that the token page stands in the way of. */
  #wanted: string | undefined
  #tried: string | undefined
  #calls = createSetupApi(api(), () => this.#tried ?? this.token)

  forms = $state.raw(new SetupForms(this.#calls))
  readonly startup = new Startup()

  adminCreated = $derived(this.forms.server.admin_created)

  /** The page to show, whatever the address asks for. */
  segment = $derived.by((): SetupPage => {
    if (setupGate.finishing) return 'done'
    const page = setupGuard(pageAt(router.path), this.accepted, this.adminCreated)
    return page === 'done' && this.busy !== 'complete' ? 'summary' : page
  })

  #here = $derived(this.#said.page === this.segment ? this.#said : nothing)

  get busy(): Operation | undefined {
    return this.#attempt.busy ? this.#operation : undefined
  }

  get banner(): Message | undefined {
    return this.#here.banner
  }

  get problems(): Problems {
    return this.#here.problems
  }

  optional(step: SetupStep): boolean {
    return isOptional(step, this.forms.server.steps)
  }

  advance(step: SetupStep): void {
    router.go(stepPath(nextPage(step)))
  }

  #say(banner: Message | undefined, problems: Problems = {}, page = this.#startedOn): void {
    this.#said = { page, banner, problems }
  }

  // --- Getting in

  readonly opening = new Reading(async (signal) => {
    await this.#load(signal)
    return true
  })

  /** For a page that comes back into view: the setup may have gone on elsewhere. */
  readonly catchUp = (): void => {
    if (isStep(this.segment) && this.adminCreated && !this.busy) void this.opening.load()
  }

  async submitToken(text: string): Promise<boolean> {
    const token = text.trim()
    this.#said = nothing
    this.tokenRejected = !tokenPattern.test(token)
    if (this.tokenRejected) return false
    const taken = await this.#run('save', async () => {
      this.#tried = token
      await this.#load().finally(() => (this.#tried = undefined))
      if (this.accepted) this.#holdToken(token)
      return this.accepted
    })
    this.tokenRejected = !taken && !this.banner
    return taken
  }

  async #load(signal?: AbortSignal): Promise<void> {
    const { forms } = this
    const answer = await this.#calls.state()
    if (answer.notModified || signal?.aborted) return
    const { completed, admin_created, services } = answer.data
    if (completed) return this.#end()
    const adminIsNews = admin_created && !this.adminCreated
    forms.server = answer.data
    if (!services) return this.#askForToken()
    if (this.#wanted) router.go(this.#wanted, true)
    this.#wanted = undefined
    this.accepted = true
    forms.follow()
    if (adminIsNews) this.#rememberAdmin(forms.unansweredEmail ?? perTab.get(ADMIN_EMAIL_KEY) ?? '')
  }

  #holdToken(token: string): void {
    this.token = token
    perTab.set(TOKEN_KEY, token || null)
  }

  /** The server restarted, or another device began the setup. */
  #askForToken(): void {
    this.accepted = false
    this.tokenRejected = this.token !== ''
    this.#holdToken('')
    if (pageAt(router.path) !== 'token') this.#wanted = router.path
  }

  // --- Next

  /** Answers whether to go on. */
  async save(step: Exclude<SetupStep, 'summary'>): Promise<boolean> {
    const { forms } = this
    const work = {
      services: () => this.#saveServices(),
      libraries: () => this.#send(forms.saveLibraries(), folderSlots(namedFolders(forms.draft.libraries))),
      storage: () => this.#send(forms.saveStorage(), storageSlots),
      hardware: () => this.#send(forms.saveHardware(), hardwareSlots),
      email: () => this.#send(forms.putEmail(), emailSlots),
      google_oauth: () => this.#send(forms.saveGoogle(), googleSlots),
      tmdb: () => this.#send(forms.saveTmdb(), tmdbSlots),
    }
    return this.#run('save', () => {
      this.#said = nothing
      return this.#readOnly(() => (step === 'admin' ? this.#saveAdmin() : this.#onTop(work[step])))
    })
  }

  async #saveAdmin(): Promise<boolean> {
    const { admin } = this.forms.draft
    const problems = validateAdmin(admin)
    this.#say(undefined, problems)
    if (!isFine(problems)) return false
    let other: Message | undefined
    const created = this.forms.createAdmin().catch((error) => {
      if (!hasCode(error, 'admin_exists')) throw error
      other = errorMessage(error)
    })
    await this.#send(created, adminSlots)
    Object.assign(admin, { password: '', confirm: '' })
    this.#rememberAdmin(other ? (perTab.get(ADMIN_EMAIL_KEY) ?? '') : admin.email)
    this.forms.noteSaved({ admin_created: true })
    // The step is over either way, but nobody may believe in a password that was not taken.
    this.#say(other, {}, 'services')
    await this.#load().catch(() => {})
    return true
  }

  #rememberAdmin(email: string): void {
    const { draft } = this.forms
    draft.admin.email = email.trim()
    draft.email.testTo ||= draft.admin.email
    perTab.set(ADMIN_EMAIL_KEY, draft.admin.email || null)
  }

  async #saveServices(): Promise<boolean> {
    const problems: Problems = Object.assign({}, ...serviceIds.map((service) => this.#problemsOf(service)))
    if (!isFine(problems)) {
      this.#say(fixFields, problems)
      return false
    }
    for (const service of serviceIds) await this.#send(this.forms.saveService(service), serviceSlots(service))
    return true
  }

  #problemsOf(service: ServiceId): Problems {
    return inSlots(validateService(this.forms.draft.services[service]), serviceSlots(service))
  }

  // --- Tests

  checkService(service: ServiceId): Promise<boolean> {
    return this.#run(`check:${service}`, async () => {
      const own = this.#problemsOf(service)
      const others = inSlots(this.problems, (slot) => (slot.startsWith(`${service}:`) ? undefined : slot))
      this.#say(isFine(own) ? undefined : this.banner, { ...others, ...own })
      if (!isFine(own)) return false
      return this.#send(this.forms.testService(service), serviceSlots(service))
    })
  }

  /** The server sends only with settings it holds, so they are saved first. */
  testEmail(): Promise<boolean> {
    const { forms } = this
    return this.#run('email-test', async () => {
      forms.emailCheck.forget()
      const problems = validateEmail('/to', forms.draft.email.testTo)
      this.#say(undefined, problems)
      if (!isFine(problems)) return false
      const save = () => this.#send(forms.putEmail(), emailSlots)
      return (await this.#readOnly(() => this.#onTop(save))) && this.#send(forms.testEmail(), emailSlots)
    })
  }

  testTmdb(): Promise<boolean> {
    return this.#run('tmdb-test', () => {
      this.#said = nothing
      return this.#send(this.forms.testTmdb(), tmdbSlots)
    })
  }

  /** The step works without knowing what the server found. */
  async loadHardware(): Promise<void> {
    await this.forms.loadHardware().catch((error) => this.#rejected(error))
  }

  // --- Getting out

  /** The done page shows while the request is on its way. */
  complete(): Promise<boolean> {
    return this.#run('complete', async () => {
      this.#said = nothing
      this.advance('summary')
      await this.#complete().catch((error) => {
        if (this.segment === 'done') router.go(stepPath('summary'), true)
        throw error
      })
      return true
    })
  }

  async #complete(): Promise<void> {
    const state = await this.#calls.complete()
    this.#forgetKeys()
    setupGate.completed(true)
    void this.startup.follow(state.startup ?? [], this.#calls.state)
  }

  /** From the done page into the application. */
  open(): Promise<boolean> {
    return this.#run('open', () => this.#end(() => setupGate.leave()).then(() => true))
  }

  /** Every way out. Nothing that was typed stays behind. */
  async #end(close = () => setupGate.completed(false)): Promise<void> {
    // A 401 on the way made the session anonymous, and the application would not ask again.
    if (session.status !== 'loading') await session.load()
    this.#forgetKeys()
    this.#said = nothing
    this.accepted = false
    this.forms = new SetupForms(this.#calls)
    this.startup.reset()
    close()
  }

  #forgetKeys(): void {
    this.#holdToken('')
    perTab.set(ADMIN_EMAIL_KEY, null)
  }

  // --- What every operation shares

  async #run(operation: Operation, task: () => Promise<boolean>): Promise<boolean> {
    if (this.busy) return false
    this.#operation = operation
    this.#startedOn = this.segment
    // What is being read knows nothing of what is done now.
    this.opening.set(true)
    let passed = false
    await this.#attempt.run(async () => {
      passed = await task()
    })
    return passed
  }

  async #readOnly(save: () => Promise<boolean>): Promise<boolean> {
    this.saving = true
    return save().finally(() => (this.saving = false))
  }

  /** Saves on top of what other devices have saved since, unless they have finished the setup. */
  async #onTop(save: () => Promise<boolean>): Promise<boolean> {
    await this.#load()
    return this.accepted && save()
  }

  /** Answers false when the request itself does. */
  async #send(request: Promise<unknown>, slotOf: SlotOf): Promise<boolean> {
    this.#slotOf = slotOf
    return (await request) !== false
  }

  async #refused(error: unknown): Promise<undefined> {
    if (await this.#rejected(error)) return
    if (isLost(error)) this.forms.noteUnanswered()
    const fields = fieldErrors(error)
    const problems = inSlots(fields, this.#slotOf)
    // What is wrong with a choice, for example, has no place beside it.
    const [unmarked] = Object.keys(fields).filter((path) => !this.#slotOf(path))
    const marked = hasCode(error, 'validation_failed') && !isFine(problems)
    this.#say(unmarked ? fields[unmarked] : marked ? fixFields : wordRefusal(error), problems)
  }

  /** Deals with the answers that end the wizard or the use of its token, and says whether this was one. */
  async #rejected(error: unknown): Promise<boolean> {
    if (hasCode(error, 'setup_completed')) {
      await this.#end()
      return true
    }
    const refused = error instanceof ApiError && [401, 403].includes(error.status)
    if (!refused || error.code === 'step_up_required') return false
    this.#askForToken()
    return true
  }
}

export const setupWizard = new SetupStore()
