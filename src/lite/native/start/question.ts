import { isTextEntry, keyLeavesField } from '#core/tv/fields.ts'
import { tvKeyAction } from '#core/tv/keys.ts'
import { dim, fill, h, listen } from '../../dom.ts'

export interface Question {
  title: string
  hint: string
  /** Holds the two controls. */
  row: HTMLElement
  controls: [first: HTMLElement, second: HTMLElement]
}

/** A page with two controls, shown before the focus manager hears any key. Answers its status line. */
export function showQuestion(app: HTMLElement, { title, hint, row, controls }: Question): HTMLElement {
  const [first, second] = controls
  const status = dim('', 'status')
  listen<KeyboardEvent>(row, 'keydown', (event) => {
    const action = tvKeyAction(event)
    if (!action || action === 'select' || action === 'back') return
    if (isTextEntry(event.target) && !keyLeavesField(event.target, action)) return
    event.preventDefault()
    const next = action === 'down' || action === 'right' ? second : first
    next.focus()
  })
  fill(row, first, second)
  fill(app, h('main', { class: 'screen content question' }, h('h1', {}, title), dim(hint), row, status))
  first.focus()
  return status
}
