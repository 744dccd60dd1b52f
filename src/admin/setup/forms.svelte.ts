import { hasCode, isLost } from '#core/api/errors.ts'
import { i18n, translate } from '#core/i18n/i18n.svelte.ts'
import { merge, mergeLists } from '#core/ui/draft.svelte.ts'
import { type CheckView, checkResultView } from '../services/check-view.ts'
import type { HardwareCheck, ServiceCheck, ServiceId, ServiceMode, SimpleResult } from '../services/records.ts'
import { serviceIds } from '../services/tables.ts'
import type { SetupApi } from './api.ts'
import {
  adminBody,
  connectionBody,
  emailBody,
  googleBody,
  hardwareBody,
  librariesBody,
  storageBody,
  tmdbBody,
} from './bodies.ts'
import {
  hydrateDraft,
  type LibraryFolder,
  newLibraryFolder,
  newSetupDraft,
  recordOf,
  type ServiceDraft,
  type SetupDraft,
} from './draft.ts'
import type { Acceleration, AdminBody, HardwareProbe, SetupState } from './records.ts'
import { defaultDevices } from './tables.ts'
import { Verdict } from './verdict.svelte.ts'

const simply = (check: ServiceCheck, passed: string): SimpleResult => ({
  ok: check.ok,
  message: check.ok ? { key: passed } : checkResultView(check).detail,
})

const signatureOf = ({ mode, url, apiKey, username, password }: ServiceDraft): string =>
  JSON.stringify([mode, url.trim(), apiKey, username.trim(), password])

/** Each device may have changed another folder. The rows of this one keep their ids, and new ones get their own. */
function mergeFolders(before: LibraryFolder[][], mine: LibraryFolder[], theirs: LibraryFolder[]): LibraryFolder[] {
  const arrived = theirs.map(({ kind, path }) => newLibraryFolder(kind, path))
  return mergeLists(before, mine, arrived, ({ kind, path }) => `${kind} ${path}`)
}

/** What is typed, what the server holds and what the tests said. Its requests throw; the store words their failures. */
export class SetupForms {
  /** The draft as the server has it; what differs was typed here. */
  #base = $state.raw(newSetupDraft())
  /** As it was sent without an answer: the server may have it by now. */
  #perhapsStored: SetupDraft[] = []
  draft = $state(this.#base)
  /** The server's last answer, kept up to date with every save. */
  server = $state.raw<SetupState>({ completed: false, admin_created: false, steps: [] })
  hardware = $state.raw<HardwareProbe>()

  readonly checks = recordOf(
    serviceIds,
    (service) => new Verdict<CheckView>(() => signatureOf(this.draft.services[service])),
  )
  readonly hardwareCheck = new Verdict<HardwareCheck>(() => hardwareBody(this.draft.hardware))
  readonly emailCheck = new Verdict<SimpleResult>(() => [emailBody(this.draft.email), this.draft.email.testTo])
  readonly tmdbCheck = new Verdict<SimpleResult>(() => tmdbBody(this.draft.tmdb))

  #calls: SetupApi
  /** The administrator that was asked for without a clear answer. */
  #unanswered: AdminBody | undefined

  constructor(calls: SetupApi) {
    this.#calls = calls
  }

  get unansweredEmail(): string | undefined {
    return this.#unanswered?.email
  }

  /** The chosen mail provider is the one for which the server holds a secret. */
  get mailSecretSet(): boolean {
    const { secretSet, provider } = this.draft.email
    return secretSet && provider === this.server.email?.provider
  }

  /** `saved` is what was sent, and no change any more. */
  noteSaved(changes: Partial<SetupState>, saved: Partial<SetupDraft> = {}): void {
    this.server = { ...this.server, ...changes }
    const known = (draft: SetupDraft) => ({ ...draft, ...$state.snapshot(saved) })
    this.#base = known(this.#base)
    this.#perhapsStored = this.#perhapsStored.map(known)
  }

  noteUnanswered(): void {
    this.#perhapsStored.push($state.snapshot(this.draft))
  }

  /** Another device may set the same server up: what was not touched here follows it. */
  follow(): void {
    const base = this.#base
    const before = [base, ...this.#perhapsStored]
    const theirs = structuredClone(base)
    hydrateDraft(theirs, this.server)
    this.#base = theirs
    this.#perhapsStored = this.#perhapsStored.map((sent) => merge([base], sent, theirs))
    const mine = $state.snapshot(this.draft)
    const merged = merge(before, mine, theirs)
    if (merged.libraries !== theirs.libraries) {
      const foldersBefore = before.map(({ libraries }) => libraries)
      merged.libraries = mergeFolders(foldersBefore, mine.libraries, theirs.libraries)
    }
    Object.assign(this.draft, merged)
    for (const service of serviceIds) {
      const isNews = signatureOf(theirs.services[service]) !== signatureOf(base.services[service])
      // Nobody asked, so a failure is nobody's business; the summary counts it as unchecked.
      if (isNews && this.savedMode(service) === 'existing') this.testService(service).catch(() => {})
    }
  }

  /** That the administrator exists is no failure when an earlier try with the same values lost its answer. */
  async createAdmin(): Promise<void> {
    const body = adminBody(this.draft.admin, i18n.locale)
    try {
      await this.#calls.createAdmin(body)
    } catch (error) {
      if (isLost(error)) this.#unanswered = body
      if (!hasCode(error, 'admin_exists') || JSON.stringify(this.#unanswered) !== JSON.stringify(body)) throw error
    }
    this.#unanswered = undefined
  }

  testService(service: ServiceId): Promise<void> {
    const body = connectionBody(service, this.draft.services[service])
    return this.checks[service].take(async () => checkResultView(await this.#calls.testService(service, body)))
  }

  savedMode(service: ServiceId): ServiceMode | undefined {
    return this.server.services?.find((each) => each.service === service)?.mode
  }

  /** The form holds what the server does. */
  isSaved(service: ServiceId): boolean {
    const saved = this.savedMode(service) && signatureOf(this.#base.services[service])
    return saved === signatureOf(this.draft.services[service])
  }

  async saveService(service: ServiceId): Promise<void> {
    if (this.isSaved(service)) return
    const draft = this.draft.services[service]
    const body = connectionBody(service, draft)
    const { api_key_set, password_set } = await this.#calls.putService(service, body)
    const secretSet = api_key_set || password_set
    this.checks[service].keepThrough(() => Object.assign(draft, { apiKey: '', password: '', secretSet }))
    const others = this.server.services?.filter((each) => each.service !== service) ?? []
    this.noteSaved(
      { services: [...others, { service, mode: body.mode, api_key_set, password_set }] },
      { services: { ...this.#base.services, [service]: draft } },
    )
  }

  addFolder(): void {
    this.draft.libraries.push(newLibraryFolder('movies'))
  }

  removeFolder(id: number): void {
    this.draft.libraries = this.draft.libraries.filter((folder) => folder.id !== id)
  }

  async saveLibraries(): Promise<void> {
    const { libraries } = this.draft
    const body = librariesBody(libraries, (kind) => translate(`setup.libraries.name.${kind}`))
    this.noteSaved({ libraries: (await this.#calls.putLibraries(body)).items }, { libraries })
  }

  async saveStorage(): Promise<void> {
    const { storage, retentionDays } = this.draft
    this.noteSaved({ storage: await this.#calls.putStorage(storageBody(this.draft)) }, { storage, retentionDays })
  }

  async loadHardware(): Promise<void> {
    this.hardware ??= await this.#calls.hardware()
  }

  chooseAcceleration(acceleration: Acceleration): void {
    const found = this.hardware?.options.find((option) => option.acceleration === acceleration)
    this.draft.hardware = { acceleration, device: found?.device ?? defaultDevices[acceleration] ?? '' }
    this.hardwareCheck.forget()
  }

  /** Answers whether to go on. A device that nobody could confirm holds the step once, a wrong one every time. */
  async saveHardware(): Promise<boolean> {
    if (this.hardwareCheck.value?.status === 'unverified') return true
    const hardware = hardwareBody(this.draft.hardware)
    await this.hardwareCheck.take(async () => (await this.#calls.putHardware(hardware)).check)
    this.noteSaved({ hardware }, { hardware: this.draft.hardware })
    return (this.hardwareCheck.value?.status ?? 'usable') === 'usable'
  }

  async putEmail(): Promise<void> {
    const { email } = this.draft
    const body = emailBody(email)
    await this.#calls.putEmail(body)
    const { api_key, password, ...fields } = body
    const secretSet = !!(api_key ?? password) || this.mailSecretSet
    this.emailCheck.keepThrough(() => Object.assign(email, { apiKey: '', password: '', secretSet }))
    this.noteSaved({ email: { ...fields, secret_set: secretSet } }, { email })
  }

  /** With the settings that are saved. */
  testEmail(): Promise<void> {
    const to = this.draft.email.testTo.trim()
    return this.emailCheck.take(async () => simply(await this.#calls.testEmail({ to }), 'setup.email.sent'))
  }

  async saveGoogle(): Promise<void> {
    const { google, googleRedirectUri: redirect_uri } = this.draft
    google.enabled = google.clientId.trim() !== ''
    const { client_secret_set } = await this.#calls.putGoogle(googleBody(google))
    Object.assign(google, { clientSecret: '', secretSet: client_secret_set })
    this.noteSaved({ google_oauth: { enabled: google.enabled, client_secret_set, redirect_uri } }, { google })
  }

  async saveTmdb(): Promise<void> {
    const { tmdb } = this.draft
    const body = tmdbBody(tmdb)
    if (!body.api_key) return
    await this.#calls.putTmdb(body)
    this.tmdbCheck.keepThrough(() => Object.assign(tmdb, { apiKey: '', configured: true }))
    this.noteSaved({ tmdb: { configured: true } }, { tmdb })
  }

  testTmdb(): Promise<void> {
    const body = tmdbBody(this.draft.tmdb)
    return this.tmdbCheck.take(async () =>
      simply(await this.#calls.testTmdb(body.api_key ? body : {}), 'setup.tmdb.ok'),
    )
  }
}
