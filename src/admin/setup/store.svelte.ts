import { api } from '#core/api/client.ts'
import { ApiError, hasCode, type Message } from '#core/api/errors.ts'
import { errorMessage, fieldErrors } from '#core/api/present.ts'
import { router } from '#core/app/router.svelte.ts'
import { session } from '#core/app/session.svelte.ts'
import { setupGate } from '#core/boot/setup-gate.svelte.ts'
import { perTab } from '#core/plain/storage.ts'
import { holdFocus } from '#core/ui/in-place.ts'
import type { ServiceId } from '../services/records.ts'
import { serviceIds } from '../services/tables.ts'
import { createSetupApi } from './api.ts'
import { namedFolders } from './bodies.ts'
import { isOptional, nextPage, pageAt, type SetupPage, setupGuard, stepPath } from './flow.ts'
import { SetupForms } from './forms.svelte.ts'
import {
  folderSlots,
  inSlots,
  isFine,
  type Problems,
  type SlotOf,
  serviceSlots,
  storageSlots,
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

type Operation = 'save' | `check:${ServiceId}` | 'email-test' | 'tmdb-test' | 'complete' | 'open'

/** The wizard: who may see which page, and what its buttons do. No operation throws. */
export class SetupStore {
  /** Only ever one that the server accepted. */
  token = $state(perTab.get(TOKEN_KEY) ?? '')
  tokenRejected = $state(false)
  busy = $state<Operation>()
  /** Whatever was typed now would be taken for saved, so the form is read-only. */
  saving = $state(false)
  problems = $state.raw<Problems>({})
  banner = $state.raw<Message>()

  #tried: string | undefined
  #carried: { to: SetupPage; banner: Message | undefined } | undefined
  #calls = createSetupApi(api(), () => this.#tried ?? this.token)

  forms = $state.raw(new SetupForms(this.#calls))
  readonly startup = new Startup()

  adminCreated = $derived(this.forms.server.admin_created)

  /** The page to show, whatever the address asks for. */
  segment = $derived.by((): SetupPage => {
    if (setupGate.finishing) return 'done'
    const page = setupGuard(pageAt(router.path), this.token !== '', this.adminCreated)
    return page === 'done' && this.busy !== 'complete' ? 'summary' : page
  })

  optional(step: SetupStep): boolean {
    return isOptional(step, this.forms.server.steps)
  }

  advance(step: SetupStep): void {
    router.go(stepPath(nextPage(step)))
  }

  /** What was said belongs to the page that was left, unless it was meant for this one. */
  enter(): void {
    this.#clearMessages()
    if (this.#carried?.to === this.segment) this.banner = this.#carried.banner
    this.#carried = undefined
  }

  // --- Getting in

  /** The first load. A token kept from before the server's restart is dropped. */
  async restore(): Promise<void> {
    if (!(await this.#load()) && this.token && !this.banner) this.#rejectToken()
    this.#carry()
  }

  async submitToken(text: string): Promise<boolean> {
    const token = text.trim()
    this.#clearMessages()
    this.tokenRejected = !tokenPattern.test(token)
    if (this.tokenRejected) return false
    return this.#run('save', async () => {
      this.#tried = token
      const accepted = await this.#load()
      this.#tried = undefined
      if (accepted) this.#holdToken(token)
      else this.tokenRejected = !this.banner
      return accepted
    })
  }

  /** Answers whether the server takes this page for the one that sets it up. */
  async #load(): Promise<boolean> {
    const { forms } = this
    try {
      const answer = await this.#calls.state()
      if (answer.notModified) return true
      const { completed, admin_created, services } = answer.data
      if (completed) {
        await this.#end()
        return false
      }
      forms.server = answer.data
      if (!admin_created && !services) return false
      forms.hydrate()
      if (admin_created) this.#rememberAdmin(forms.draft.admin.email || (perTab.get(ADMIN_EMAIL_KEY) ?? ''))
      return true
    } catch (error) {
      this.banner = errorMessage(error)
      return false
    }
  }

  #holdToken(token: string): void {
    this.token = token
    perTab.set(TOKEN_KEY, token || null)
  }

  #rejectToken(): void {
    this.#holdToken('')
    this.tokenRejected = true
  }

  // --- Next

  /** Answers whether to go on. */
  async save(step: Exclude<SetupStep, 'summary'>): Promise<boolean> {
    const { forms } = this
    const work = {
      admin: () => this.#saveAdmin(),
      services: () => this.#saveServices(),
      libraries: () => this.#send(forms.saveLibraries(), folderSlots(namedFolders(forms.draft.libraries))),
      storage: () => this.#send(forms.saveStorage(), storageSlots),
      hardware: () => this.#send(forms.saveHardware()),
      email: () => this.#send(forms.putEmail()),
      google_oauth: () => this.#send(forms.saveGoogle()),
      tmdb: () => this.#send(forms.saveTmdb()),
    }
    return this.#run('save', () => {
      this.#clearMessages()
      return this.#readOnly(work[step]())
    })
  }

  async #saveAdmin(): Promise<boolean> {
    const { admin } = this.forms.draft
    this.problems = validateAdmin(admin)
    if (!isFine(this.problems)) return false
    let other: Message | undefined
    const created = this.forms.createAdmin().catch((error) => {
      if (!hasCode(error, 'admin_exists')) throw error
      other = errorMessage(error)
    })
    if (!(await this.#send(created))) return false
    Object.assign(admin, { password: '', confirm: '' })
    this.#rememberAdmin(other ? (perTab.get(ADMIN_EMAIL_KEY) ?? '') : admin.email)
    this.forms.noteSaved({ admin_created: true })
    // The step is over either way, but nobody may believe in a password that was not taken.
    this.banner = other
    this.#carry()
    await this.#load()
    return true
  }

  #rememberAdmin(email: string): void {
    const { draft } = this.forms
    draft.admin.email = email.trim()
    draft.email.testTo ||= draft.admin.email
    perTab.set(ADMIN_EMAIL_KEY, draft.admin.email || null)
  }

  async #saveServices(): Promise<boolean> {
    this.problems = Object.assign({}, ...serviceIds.map((service) => this.#problemsOf(service)))
    if (!isFine(this.problems)) {
      this.banner = fixFields
      return false
    }
    for (const service of serviceIds) {
      if (!(await this.#send(this.forms.saveService(service), serviceSlots(service)))) return false
    }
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
      this.problems = { ...others, ...own }
      if (!isFine(own)) return false
      this.banner = undefined
      return this.#send(this.forms.testService(service), serviceSlots(service))
    })
  }

  /** The server sends only with settings it holds, so they are saved first. */
  testEmail(): Promise<boolean> {
    const { forms } = this
    return this.#run('email-test', async () => {
      this.#clearMessages()
      forms.emailCheck.forget()
      this.problems = validateEmail('/to', forms.draft.email.testTo)
      if (!isFine(this.problems)) return false
      return (await this.#readOnly(this.#send(forms.putEmail()))) && this.#send(forms.testEmail())
    })
  }

  testTmdb(): Promise<boolean> {
    return this.#run('tmdb-test', () => {
      this.#clearMessages()
      return this.#send(this.forms.testTmdb())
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
      this.#clearMessages()
      this.advance('summary')
      if (await this.#send(this.#complete())) return true
      if (this.segment === 'done') router.go(stepPath('summary'), true)
      this.#carry()
      return false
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
    this.#clearMessages()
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
    const giveBackFocus = holdFocus()
    this.busy = operation
    const passed = await task()
    this.busy = undefined
    giveBackFocus()
    return passed
  }

  async #readOnly(save: Promise<boolean>): Promise<boolean> {
    this.saving = true
    const saved = await save
    this.saving = false
    return saved
  }

  /** Answers false when the request failed, which is then shown, or itself answers false. */
  async #send(request: Promise<unknown>, slotOf: SlotOf = (path) => path): Promise<boolean> {
    try {
      return (await request) !== false
    } catch (error) {
      if (await this.#rejected(error)) return false
      this.problems = inSlots(fieldErrors(error), slotOf)
      this.banner = hasCode(error, 'validation_failed') && !isFine(this.problems) ? fixFields : errorMessage(error)
      return false
    }
  }

  /** Deals with the answers that end the wizard or the use of its token, and says whether this was one. */
  async #rejected(error: unknown): Promise<boolean> {
    if (hasCode(error, 'setup_completed')) {
      await this.#end()
      return true
    }
    const refused = error instanceof ApiError && [401, 403].includes(error.status)
    if (!refused || error.code === 'step_up_required') return false
    this.#rejectToken()
    router.go(stepPath('token'))
    if (this.adminCreated) {
      // The token page, which would say it, is closed by now.
      this.banner = errorMessage(error)
      this.#carry()
    }
    return true
  }

  #carry(): void {
    this.#carried = { to: this.segment, banner: this.banner }
  }

  #clearMessages(): void {
    this.problems = {}
    this.banner = undefined
  }
}

export const setupWizard = new SetupStore()
