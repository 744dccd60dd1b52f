let settle: () => void

/** Resolves once the first screen is on the page; what must not compete with it waits here. */
export const settled = new Promise<void>((resolve) => {
  settle = resolve
})

/** The home screen is painted, or will not be. */
export const markSettled = (): void => settle()

/** Any other route settles with the outcome of loading its screen. */
export const markRouteSettled = (_outcome: unknown): void => settle()
