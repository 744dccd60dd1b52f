import { i18n } from '../i18n/i18n.svelte.ts'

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
  const [title, hint, action] = BOOT_FAILURE[i18n.locale] as [string, string, string]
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
  const button = add('button', action)
  button.addEventListener('click', retry)
  element.replaceChildren(section)
  // A remote has only OK to press here.
  button.focus()
}
