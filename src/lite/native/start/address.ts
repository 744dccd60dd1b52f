import { withDeadline } from '#core/plain/deadline.ts'
import { checkAddress, type Fetch } from '#core/platform/native/address-check.ts'
import { hostOf } from '#core/platform/native/roots.ts'
import { ignore } from '#core/platform/storage/errors.ts'
import { button, fill, h } from '../../dom.ts'
import { oneAtATime } from '../context.ts'
import type { Text } from '../texts.ts'
import { showQuestion } from './question.ts'

/** A slow server must not hold up the start. */
const CHECK_MS = 4000

export interface AddressActions {
  move(from: string, to: string): Promise<unknown>
  forget(): Promise<unknown>
  reload(): void
}

const PRIMARY = { class: 'choice primary' }

function offerMove(app: HTMLElement, text: Text, from: string, to: string, { move }: AddressActions): Promise<string> {
  return new Promise((resolve) => {
    const guarded = oneAtATime()
    const switchOver = guarded(() => {
      fill(status)
      return move(from, to).then(
        () => resolve(to),
        () => fill(status, text('litenative.address.failed')),
      )
    })
    const stay = guarded(async () => resolve(from))
    const status = showQuestion(app, {
      title: text('litenative.address.moved.title'),
      hint: text('litenative.address.moved', { to: hostOf(to) }),
      row: h('div', { class: 'choices' }),
      controls: [
        button(text('litenative.address.switch'), switchOver, PRIMARY),
        button(text('litenative.address.later'), stay),
      ],
    })
  })
}

function offerChange(app: HTMLElement, text: Text, root: string, { forget, reload }: AddressActions): Promise<string> {
  return new Promise((resolve) => {
    const guarded = oneAtATime()
    const change = guarded(() => forget().then(reload, ignore))
    const stay = guarded(async () => resolve(root))
    showQuestion(app, {
      title: text('litenative.address.foreign.title'),
      hint: text('litenative.address.foreign', { name: hostOf(root) }),
      row: h('div', { class: 'choices' }),
      controls: [
        button(text('litenative.server.change'), change, PRIMARY),
        button(text('litenative.address.continue'), stay),
      ],
    })
  })
}

/** The root to use: the saved one, unless its server has moved and the user follows. */
export async function raceAddressCheck(
  app: HTMLElement,
  text: Text,
  root: string,
  fetch: Fetch,
  actions: AddressActions,
): Promise<string> {
  const verdict = await withDeadline(() => checkAddress(root, fetch), CHECK_MS).catch(ignore)
  if (verdict?.state === 'moved') return offerMove(app, text, root, verdict.to, actions)
  return verdict?.state === 'foreign' ? offerChange(app, text, root, actions) : root
}
