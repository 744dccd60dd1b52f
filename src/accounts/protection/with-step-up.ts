import { hasCode } from '#core/api/errors.ts'

export const needsStepUp = (error: unknown): boolean => hasCode(error, 'reauth_required', 'step_up_required')

/** Runs an action and, when the server asks for a fresh proof and the user gives it, once more. */
export async function withStepUp<T>(action: () => Promise<T>, asks = needsStepUp): Promise<T> {
  try {
    return await action()
  } catch (error) {
    if (!asks(error)) throw error
    const { stepUp } = await import('../step-up.ts')
    if (!(await stepUp())) throw error
    return action()
  }
}
