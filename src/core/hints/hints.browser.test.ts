/*
 * Runs the hint store, the bubble and the settings group against a fake server that lives in
 * `kept`. The replaced `fetch` notes each request in `asked`, changes `kept`, and lets `travel`
 * decide when or whether the answer arrives. Tests steer a case by swapping `travel` or `kept`
 * before the next request. The store is one object shared by all tests, so `beforeEach` empties it
 * before choosing a profile.
 */
import { beforeEach, describe, expect, it, vi } from 'vitest'
import { render } from 'vitest-browser-svelte'
import { ApiError } from '../api/client.ts'
import { type Profile, profileState } from '../app/profiles.svelte.ts'
import { i18n } from '../i18n/i18n.svelte.ts'
import type { HintSettings } from './exchanges.ts'
import Hint from './Hint.svelte'
import HintsGroup from './HintsGroup.svelte'
import { hints } from './hints.svelte.ts'

/** What the server keeps for the chosen profile. */
let kept: HintSettings
/** What happens to an answer on its way. */
let travel: () => Promise<unknown>
const lost = () => Promise.reject(new DOMException('lost', 'AbortError'))
const arrives = () => Promise.resolve()
let asked: string[]

const choose = (id: string | undefined) =>
  profileState.set({ items: id ? [{ id, selected: true } as Profile] : [], max: 8 })

/**
 * Taken before the stub goes in: the stub passes plain string requests on to it, and would
 * otherwise call itself.
 */
const { fetch } = window

beforeEach(() => {
  kept = { enabled: true, dismissed: ['bell'] }
  travel = arrives
  asked = []
  vi.stubGlobal('fetch', async (request: Request | string, init?: RequestInit) => {
    if (typeof request === 'string') return fetch(request, init)
    // A path without an id gives an empty string, so loading is noted as 'GET ' with a space at
    // the end.
    const [, id] = /\/me\/hints\/?(.*)/.exec(request.url) ?? []
    asked.push(`${request.method} ${id}`)
    if (request.method === 'DELETE') kept = { ...kept, dismissed: [] }
    else if (request.method === 'PUT' && id) kept = { ...kept, dismissed: [...kept.dismissed, id] }
    else if (request.method === 'PUT') kept = { ...kept, ...(await request.json()) }
    // Built before the journey, so an answer that is held up still carries the settings of the
    // moment it was asked for.
    const answer = Response.json(kept)
    await travel()
    return answer
  })
  hints.clear()
  choose('anna')
})

describe('the store', () => {
  it('loads once for everybody who asks, and again only after a failure', async () => {
    travel = lost
    await Promise.all([hints.ensure(), hints.ensure()])
    expect(hints.status).toBe('failed')
    expect(hints.due('skip_30')).toBe(false)
    travel = arrives
    // The two calls share one request and the third finds the store ready. With the lost one
    // before, that makes two GETs for five calls.
    await Promise.all([hints.ensure(), hints.ensure()])
    await hints.ensure()
    expect(asked).toEqual(['GET ', 'GET '])
    expect([hints.due('skip_30'), hints.due('bell')]).toEqual([true, false])
  })

  it('drops what another profile was told', async () => {
    let arrive = () => {}
    await hints.ensure()
    travel = () =>
      new Promise<void>((resolve) => {
        arrive = resolve
      })
    const late = hints.reset()
    // The second request is the DELETE. Once it is noted, `arrive` is set and the store has tied
    // the answer to Anna; choosing Boris earlier would test something else.
    await vi.waitFor(() => expect(asked).toHaveLength(2))
    choose('boris')
    kept = { enabled: false, dismissed: ['apps'] }
    travel = arrives
    await hints.ensure()
    // Anna's answer, enabled with nothing dismissed, lands after Boris's settings are in place and
    // must not replace them.
    arrive()
    await late
    expect([hints.enabled, hints.dismissed]).toEqual([false, ['apps']])
  })

  it('takes a switch back that the server did not', async () => {
    await hints.ensure()
    hints.claim('skip_30')
    let meanwhile: unknown
    // Runs while the request is under way, so it sees that the switch and the bubble's place
    // change before the server has answered.
    travel = () => {
      meanwhile = [hints.enabled, hints.showing]
      return lost()
    }
    await expect(hints.setEnabled(false)).rejects.toThrow(ApiError)
    expect(meanwhile).toEqual([false, undefined])
    expect(hints.enabled).toBe(true)
  })
})

describe('the bubble', () => {
  const anchor = document.createElement('button')
  document.body.append(anchor)
  const show = (id: string, more = {}) =>
    render(Hint, { props: { id, anchor, text: `About ${id}`, dismiss: 'Got it', ...more } })
  const bubbles = () => [...document.querySelectorAll<HTMLElement>('[data-hint]')].map((each) => each.dataset.hint)

  it('stands alone; the next one comes when it is put away', async () => {
    const waiting = await show('waiting', { when: false })
    await show('skip_30')
    await show('swipe_close')
    await show('bell')
    await expect.poll(bubbles).toEqual(['skip_30'])
    // `waiting` shows no bubble of its own. Its query reaches the whole page and finds the button
    // of 'skip_30', as the dismissed list below confirms.
    await waiting.getByRole('button', { name: 'Got it' }).click()
    await expect.poll(bubbles).toEqual(['swipe_close'])
    expect(kept.dismissed).toEqual(['bell', 'skip_30'])
    await hints.setEnabled(false)
    await expect.poll(bubbles).toEqual([])
    expect(hints.showing).toBeUndefined()
  })

  it('gives its place back when it leaves the page', async () => {
    const first = await show('skip_30')
    await show('swipe_close')
    await expect.poll(bubbles).toEqual(['skip_30'])
    // Leaving is not dismissing: the place is released, and 'swipe_close' can claim it.
    await first.unmount()
    await expect.poll(bubbles).toEqual(['swipe_close'])
  })

  it('asks anew for another profile', async () => {
    await show('skip_30')
    await expect.poll(bubbles).toEqual(['skip_30'])
    kept = { enabled: true, dismissed: ['skip_30'] }
    choose('boris')
    await expect.poll(bubbles).toEqual([])
  })
})

it('lets people switch hints off and bring the dismissed ones back', async () => {
  await i18n.ensure('account')
  const group = await render(HintsGroup)
  const show = group.getByRole('switch')
  const again = group.getByRole('button', { name: 'Show dismissed hints again' })
  await expect.element(group.getByText('1 dismissed')).toBeVisible()
  await again.click()
  await expect.element(group.getByText('0 dismissed')).toBeVisible()
  await expect.element(again).toBeDisabled()
  await expect.element(group.getByText('The hints will show again.')).toBeVisible()

  // From here the saving fails: the switch has to return to on, the state before the click.
  travel = lost
  await show.click()
  await expect.element(group.getByRole('alert')).toHaveTextContent('Could not save. Try again.')
  await expect.element(show).toBeChecked()
})
