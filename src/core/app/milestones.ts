let settle: () => void
let waiting: (() => void)[] = []

/** Resolves once the first screen is on the page; what must not compete with it waits here. */
export const settled = new Promise<void>((resolve) => {
  settle = resolve
})

/** Like `settled`, for the next screen: a sign-in has a first one of its own. */
export const nextSettled = (): Promise<void> => new Promise((resolve) => void waiting.push(resolve))

/** The home screen is painted, or will not be. */
export function markSettled(): void {
  settle()
  for (const resolve of waiting) resolve()
  waiting = []
}

/** Any other route settles with the outcome of loading its screen. */
export const markRouteSettled = (_outcome: unknown): void => markSettled()
