let settle: () => void

/** Resolves once the first screen is on the page; what must not compete with it waits here. */
export const settled = new Promise<void>((resolve) => {
  settle = resolve
})

/** The home screen is painted, or will not be. */
export const markSettled = (): void => settle()

/** Any other route settles with the outcome of loading its screen. */
export const markRouteSettled = (_outcome: unknown): void => settle()

/** Runs a step the application cannot start without; a thrown error counts as a failed step. */
export async function bootStep<T>(step: () => Promise<T>): Promise<T | undefined> {
  try {
    return await step()
  } catch (error) {
    console.error('start', error)
    return
  }
}

const BOOT_FAILURE = {
  en: ['Orvan could not start', 'Check the network and try again.', 'Try again'],
  ru: ['Орван не запустился', 'Проверьте сеть и попробуйте ещё раз.', 'Повторить'],
}

/** The one display that works without a catalogue, so it carries its own texts. */
export function showBootFailure(element: Element, retry: () => void): void {
  const [title, hint, action] = BOOT_FAILURE[document.documentElement.lang === 'en' ? 'en' : 'ru'] as [
    string,
    string,
    string,
  ]
  const section = document.createElement('section')
  section.className = 'boot-failure'
  section.setAttribute('role', 'alert')
  const add = <K extends 'h1' | 'p' | 'button'>(name: K, text: string) => {
    const child = document.createElement(name)
    child.textContent = text
    section.append(child)
    return child
  }
  add('h1', title)
  add('p', hint)
  add('button', action).addEventListener('click', retry)
  element.replaceChildren(section)
}
