/** What is not there (an empty text, a failed condition) is left out. */
export type Child = Node | string | false | undefined

type Attributes = Record<string, string | number | boolean | undefined>

export function append(parent: Element, ...children: Child[]): void {
  for (const child of children) if (child) parent.append(child)
}

export function fill(parent: Element, ...children: Child[]): void {
  parent.textContent = ''
  append(parent, ...children)
}

/** Makes an element; texts are never read as markup. */
export function h<Tag extends keyof HTMLElementTagNameMap>(
  tag: Tag,
  attributes: Attributes = {},
  ...children: Child[]
): HTMLElementTagNameMap[Tag] {
  const element = document.createElement(tag)
  for (const [name, value] of Object.entries(attributes)) {
    if (value !== undefined) element.setAttribute(name, String(value))
  }
  append(element, ...children)
  return element
}

export function button(label: string, onPress: () => void, attributes: Attributes = {}): HTMLButtonElement {
  const element = h('button', { type: 'button', class: 'choice', ...attributes }, label)
  element.addEventListener('click', onPress)
  return element
}

/** A button that takes no press while its action runs. `disabled` would cost it the focus, and the remote its keys. */
export function busyButton(label: string, action: () => Promise<unknown>, attributes?: Attributes): HTMLButtonElement {
  const element = button(label, press, attributes)
  async function press(): Promise<void> {
    if (element.hasAttribute('aria-disabled')) return
    element.setAttribute('aria-disabled', 'true')
    try {
      await action()
    } finally {
      element.removeAttribute('aria-disabled')
    }
  }
  return element
}

export const dim = (text: string, role?: 'status' | 'alert') => h('p', { class: 'dim', role }, text)

export function drawing(viewBox: string, d: string): SVGElement {
  const make = (tag: string) => document.createElementNS('http://www.w3.org/2000/svg', tag)
  const svg = make('svg')
  svg.setAttribute('viewBox', viewBox)
  svg.setAttribute('aria-hidden', 'true')
  svg.appendChild(make('path')).setAttribute('d', d)
  return svg
}

/** Answers how to stop listening. */
export function listen<E extends Event>(
  target: EventTarget,
  type: string,
  listener: (event: E) => void,
  capture = false,
): () => void {
  target.addEventListener(type, listener as EventListener, capture)
  return () => target.removeEventListener(type, listener as EventListener, capture)
}
