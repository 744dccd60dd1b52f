import type { SetupStep, SetupStepEntry } from './records.ts'

export const setupSteps: readonly SetupStep[] = [
  'admin',
  'services',
  'libraries',
  'storage',
  'hardware',
  'email',
  'google_oauth',
  'tmdb',
  'summary',
]

export type SetupPage = 'token' | SetupStep | 'done'

const pages: readonly SetupPage[] = ['token', ...setupSteps, 'done']

const defaultOptionalSteps: readonly SetupStep[] = ['libraries', 'hardware', 'email', 'google_oauth', 'tmdb']

export const isStep = (page: string): page is SetupStep => setupSteps.includes(page as SetupStep)

/** 0 for the token page, 1 to 9 for the steps, 10 for the done page. */
export const positionOf = (page: SetupPage): number => pages.indexOf(page)

export const nextPage = (step: SetupStep): SetupPage => pages[positionOf(step) + 1] ?? 'done'

/** Where Back leads. The administrator is created once, so that step cannot be visited again. */
export function previousStep(page: SetupPage, adminCreated: boolean): SetupStep | undefined {
  const previous = isStep(page) ? setupSteps[setupSteps.indexOf(page) - 1] : undefined
  return previous === 'admin' && adminCreated ? undefined : previous
}

export const stepPath = (page: SetupPage): string => (page === 'token' ? '/setup' : `/setup/${page}`)

/** The page that an address names, if any. */
export function pageAt(path: string): SetupPage | undefined {
  const segment = path.split('/')[2]
  if (!segment) return 'token'
  return segment === 'done' || isStep(segment) ? segment : undefined
}

export function isOptional(step: SetupStep, entries: SetupStepEntry[]): boolean {
  if (step === 'admin' || step === 'summary') return false
  const entry = entries.find((each) => each.step === step)
  return entry ? !entry.required : defaultOptionalSteps.includes(step)
}

/** The page to show for the one that was asked for. Whom the server does not accept needs the token, whatever exists. */
export function setupGuard(asked: SetupPage | undefined, accepted: boolean, adminCreated: boolean): SetupPage {
  if (!accepted) return 'token'
  if (!adminCreated) return 'admin'
  return asked === undefined || asked === 'token' || asked === 'admin' ? 'services' : asked
}

/** The heading and the lead of a page. Those of the done page follow the start of the services. */
export function headingKeys(page: SetupPage, startup?: { settled: boolean; failures: number }) {
  if (isStep(page)) return { title: `setup.title.${page}`, lead: `setup.lead.${page}` }
  const outcome = page === 'token' || !startup?.settled ? '' : startup.failures > 0 ? 'Attention' : 'Ready'
  return { title: `setup.${page}.title${outcome}`, lead: `setup.${page}.lead${outcome}` }
}
