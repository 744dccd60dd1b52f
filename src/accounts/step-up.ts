import { mount, unmount } from 'svelte'
import { viewer } from '#core/app/viewer.svelte.ts'
import { i18n } from '#core/i18n/i18n.svelte.ts'
import { securityApi } from './api/security.ts'
import { proofKinds } from './protection/proofs.ts'
import StepUpDialog, { type StepUpRecovery } from './protection/StepUpDialog.svelte'
import type { StepUpKind } from './records.ts'

type Kinds = readonly string[] | string

async function offeredKinds(kinds: Kinds | undefined, recovery: boolean): Promise<StepUpKind[]> {
  try {
    const offered = proofKinds(kinds ?? (await securityApi().status()).proofs)
    return recovery ? offered.filter((kind) => kind !== 'provider') : offered
  } catch {
    return []
  }
}

async function openStepUpDialog(kinds?: Kinds, recovery?: StepUpRecovery, signal?: AbortSignal): Promise<boolean> {
  const [offered] = await Promise.all([
    offeredKinds(kinds, recovery !== undefined),
    i18n.ensure('account', 'server').catch(() => {}),
  ])
  if (signal?.aborted) return false
  return new Promise((resolve) => {
    const finish = (answer: boolean) => {
      signal?.removeEventListener('abort', cancel)
      forget()
      void unmount(dialog)
      resolve(answer)
    }
    const cancel = () => finish(false)
    const forget = viewer.onChange(cancel)
    signal?.addEventListener('abort', cancel)
    const dialog = mount(StepUpDialog, {
      target: document.body,
      props: { kinds: offered, recovery, ondone: finish },
    })
  })
}

let shared: Promise<boolean> | undefined

/** Asks the user for a fresh proof of identity. Everyone who waits at the same time shares one dialog. */
export function stepUp(kinds?: Kinds): Promise<boolean> {
  shared ??= openStepUpDialog(kinds).finally(() => {
    shared = undefined
  })
  return shared
}

/** The dialog of `stepUp` for a forgotten PIN: its proof goes where `recovery` sends it. */
export const confirmPINReset = (recovery: StepUpRecovery, signal: AbortSignal): Promise<boolean> =>
  openStepUpDialog(undefined, recovery, signal)

/** The user does not want to prove anything now. */
let declined = false

/** Whoever has put the dialog away is not asked again until they press something: what asks by itself has to wait. */
function noteDecline(): void {
  if (declined) return
  declined = true
  const forget = ({ target }: Event) => {
    if (!(target instanceof Element && target.closest('button, a[href], [type="checkbox"], [type="radio"]'))) return
    declined = false
    removeEventListener('click', forget, true)
  }
  addEventListener('click', forget, true)
}

/** Repeats a request that was refused for want of a fresh proof, once the user has given it. */
export async function retry(answer: Response, resend: () => Promise<Response>, ask = stepUp): Promise<Response> {
  const body = await answer
    .clone()
    .json()
    .catch(() => undefined)
  if (body?.code !== 'step_up_required' || declined) return answer
  if (!(await ask(body.params?.proofs || undefined))) {
    noteDecline()
    return answer
  }
  void answer.body?.cancel()
  return resend()
}
