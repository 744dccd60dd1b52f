import { isRefusal } from '#core/platform/android/bridge.ts'
import { type Fetch, META_PATH } from '#core/platform/native/address-check.ts'
import { fill, h, listen } from '../../dom.ts'
import { oneAtATime } from '../context.ts'
import type { NativeKey, Text } from '../texts.ts'
import { httpsRoot, PLAIN_HTTP } from './https-root.ts'
import { showQuestion } from './question.ts'

type Save = (root: string) => Promise<unknown>

/** Saves the root if a server answers there; else answers what to tell. */
async function tryServer(root: string, fetch: Fetch, save: Save): Promise<NativeKey | undefined> {
  try {
    const answer = await fetch(root + META_PATH, { headers: { Accept: 'application/json' } })
    if (!answer.ok || !(await answer.json()).api_version) return 'litenative.connect.failed'
    await save(root)
    return
  } catch (error) {
    return isRefusal(error, 'EHTTPS') ? 'litenative.connect.https' : 'litenative.connect.failed'
  }
}

/** Asks for a server until one is saved, and answers its root. */
export function connectScreen(app: HTMLElement, text: Text, fetch: Fetch, save: Save): Promise<string> {
  const field = h('input', {
    class: 'field',
    type: 'url',
    autocomplete: 'url',
    placeholder: 'https://',
    'aria-label': text('litenative.connect.label'),
  })
  // The browser's own check would refuse a host name typed alone.
  const form = h('form', { class: 'choices', novalidate: '' })
  const status = showQuestion(app, {
    title: text('litenative.connect.title'),
    hint: text('litenative.connect.hint'),
    row: form,
    controls: [field, h('button', { type: 'submit', class: 'choice primary' }, text('litenative.connect.go'))],
  })

  return new Promise((resolve) => {
    const connect = oneAtATime()(async () => {
      const root = httpsRoot(field.value)
      if (!root) return fill(status, text('litenative.connect.failed'))
      if (root === PLAIN_HTTP) return fill(status, text('litenative.connect.https'))
      fill(status)
      const failure = await tryServer(root, fetch, save)
      if (failure) fill(status, text(failure))
      else resolve(root)
    })
    listen(form, 'submit', (event) => {
      event.preventDefault()
      void connect()
    })
  })
}
