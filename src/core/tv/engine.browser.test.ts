/*
 * Runs the focus engine in a real browser: a test draws markup, registers its controls, presses
 * keys on whatever has the focus and reads where the focus went. The `focus` manager, the router
 * and the open video are shared by all tests, so what a test changes there is mostly put on
 * `undo`, which is worked off after it. Layout matters, since arrows go by where the controls lie
 * on the page.
 */
import { tick } from 'svelte'
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest'
import { router } from '../app/router.svelte.ts'
import { markFromTile, takeTileFlag } from '../app/screen-memory.ts'
import { openVideo } from '../app/video.svelte.ts'
import { features } from '../shell/features.ts'
import { focus, focusable, keepFocus, mountShellFocus, onKeydown } from './engine.ts'
import type { FocusOptions } from './focus.ts'

/**
 * The engine asks `features` for the host at the press of a media key, so replacing it after the
 * import is early enough.
 */
const host = { close: vi.fn(), hide: vi.fn(), controller: { toggle: vi.fn(), play: vi.fn(), pause: vi.fn() } }
Object.assign(features, { videoHost: async () => ({ host }) })

let undo: (() => void)[] = []

// The engine exports its key handler without attaching it, so each test does that for itself.
beforeEach(() => {
  addEventListener('keydown', onKeydown)
  undo = [() => removeEventListener('keydown', onKeydown)]
})
afterEach(() => {
  // Last in, first out: controls and handlers go before the key listener they were used with.
  for (const fn of undo.reverse()) fn()
  document.body.replaceChildren()
})

/** Puts markup on the page and registers every control with an id; `data-group` names its group. */
function draw(html: string) {
  const root = document.createElement('div')
  root.innerHTML = html
  document.body.append(root)
  // Elements without an id stay unknown to the engine, which some tests rely on.
  for (const element of root.querySelectorAll<HTMLElement>('[id]')) add(element)
  return root
}

function add(element: HTMLElement, options: Partial<FocusOptions> = {}) {
  const control = focusable(element, { group: element.dataset.group ?? 'main', id: element.id, ...options })
  undo.push(control.destroy)
  return control
}

/**
 * Sent from the focused element, so that the engine sees it as the target, and cancelable, or
 * `defaultPrevented` would stay false. The browser does nothing of its own for such an event: a
 * click after Enter comes from the engine.
 */
function press(key: string, init: KeyboardEventInit = {}) {
  const event = new KeyboardEvent('keydown', { key, bubbles: true, cancelable: true, ...init })
  document.activeElement?.dispatchEvent(event)
  return event
}

const active = () => document.activeElement?.id

describe('keys', () => {
  test('move the focus, press the control, and leave everything else to the browser', () => {
    draw('<button id="a">A</button> <button id="b">B</button>')
    const pressed = vi.fn()
    document.getElementById('b')?.addEventListener('click', pressed)
    focus.focusItem('a')
    expect(press('ArrowRight').defaultPrevented).toBe(true)
    expect(active()).toBe('b')
    press('Enter')
    expect(pressed).toHaveBeenCalledOnce()
    // Nothing lies to the right of `b`, so the key is left to the browser.
    expect(press('ArrowRight').defaultPrevented).toBe(false)
    expect(press('Tab').defaultPrevented).toBe(false)
    // With a modifier held the key belongs to the browser, so the focus stays although `a` lies to
    // the left.
    press('ArrowLeft', { altKey: true })
    expect(active()).toBe('b')
  })

  test('bring out what is held back, and leave it there when they go on', () => {
    const root = draw(`
      <button id="a">A</button><div class="coming"></div>
      <div><button id="b">B</button></div><div><button id="c">C</button></div>`)
    // Leaves out the empty first `div`, which merely stands before those that are held back.
    const shown = () => [...root.querySelectorAll('div')].slice(1).map((each) => getComputedStyle(each).opacity)
    focus.focusItem('a')
    expect(shown()).toEqual(['0', '0'])
    press('ArrowDown')
    expect(active()).toBe('b')
    // Just the ancestors of the newly focused control are brought out, so `c` stays hidden.
    expect(shown()).toEqual(['1', '0'])
    press('ArrowUp')
    // The animation was finished rather than paused, so `b` stays visible after the focus has left
    // it.
    expect(shown()).toEqual(['1', '0'])
  })

  test('press what has the focus, registered or not', () => {
    const root = draw('<button id="a">A</button><button>Stranger</button>')
    const pressed = vi.fn()
    document.getElementById('a')?.addEventListener('click', pressed)
    focus.focusItem('a')
    root.querySelector<HTMLElement>(':not([id])')?.focus()
    // The engine hears nothing of a focus on the stranger and still takes `a` for the current
    // control. Handling Enter would click `a`, so the key must stay with the browser.
    expect(press('Enter').defaultPrevented).toBe(false)
    expect(pressed).not.toHaveBeenCalled()
  })

  test('leave a text field only where it has no use for them', () => {
    draw(`
      <button id="left">L</button><input id="name" value="Nosferatu"><button id="right">R</button>
      <br><textarea id="note">Note</textarea>`)
    const name = document.getElementById('name') as HTMLInputElement
    // Focuses the field anew for every key, since the one before may have led away.
    const from = (key: string, caret: number, end = caret) => {
      focus.focusItem('name')
      name.setSelectionRange(caret, end)
      press(key)
      return active()
    }
    expect(from('ArrowLeft', 3)).toBe('name')
    // With something selected Left still has a use in the field, even though the selection begins
    // at 0.
    expect(from('ArrowLeft', 0, 4)).toBe('name')
    expect(from('ArrowLeft', 0)).toBe('left')
    expect(from('ArrowRight', 8)).toBe('name')
    // The name has nine letters: place 9 is its end, while 8 still leaves the caret one step to
    // go.
    expect(from('ArrowRight', 9)).toBe('right')
    expect(from('Enter', 0)).toBe('name')
    expect(from('ArrowDown', 3)).toBe('note')
  })

  // The line break of "one\ntwo" is at place 3. Before place 2 there is none, so Up leaves; before
  // place 6 there is one, so Up stays in the text. Down looks at what follows the caret in the
  // same way.
  test.each([
    ['ArrowUp', 2, 'above'],
    ['ArrowUp', 6, 'note'],
    ['ArrowDown', 2, 'note'],
    ['ArrowDown', 6, 'below'],
    ['Enter', 6, 'note'],
  ])('%s at place %i of a text of two lines leads to "%s"', (key, caret, to) => {
    draw('<button id="above">A</button><br><textarea id="note">one\ntwo</textarea><br><button id="below">B</button>')
    focus.focusItem('note')
    ;(document.activeElement as HTMLTextAreaElement).setSelectionRange(caret, caret)
    press(key)
    expect(active()).toBe(to)
  })

  test('bring a control into view of which only a part shows', () => {
    const row = draw(`
      <div style="display: flex; width: 300px; overflow: auto">
        <button id="first" style="flex: 0 0 200px">1</button><button id="second" style="flex: 0 0 200px">2</button>
      </div>`).firstElementChild
    focus.focusItem('first')
    press('ArrowRight')
    // The row shows 300 of 400 pixels, so half of the second button is cut off; scrolling by 100
    // shows it whole.
    expect([active(), row?.scrollLeft]).toEqual(['second', 100])
  })

  test('a field without a caret keeps Left and Right, a tick box none', () => {
    draw('<button id="left">L</button><input id="mail" type="email"><input id="tick" type="checkbox">')
    focus.focusItem('mail')
    press('ArrowLeft')
    // An email field reports null for its caret, which equals neither 0 nor the length of the
    // text, so the key is never given up.
    expect(active()).toBe('mail')
    focus.focusItem('tick')
    press('Enter')
    expect((document.getElementById('tick') as HTMLInputElement).checked).toBe(true)
    press('ArrowLeft')
    expect(active()).toBe('mail')
  })

  test('an arrow that leads nowhere chooses no other radio button', () => {
    draw('<input id="one" type="radio" name="n" checked><input id="two" type="radio" name="n">')
    focus.focusItem('one')
    // No control lies above or to the left, yet the arrows are prevented. Escape has no such
    // effect and stays with the browser.
    expect(['ArrowUp', 'ArrowLeft', 'Escape'].map((key) => press(key).defaultPrevented)).toEqual([true, true, false])
  })

  test('Left leads from the bell past the screen to the navigation', () => {
    draw(`
      <div style="display: flex; justify-content: space-between">
        <a id="nav:home" data-group="nav" href="/home">Home</a>
        <button id="card">Card</button>
        <button id="top:notifications">Bell</button>
        <button id="tv:back">Back to normal mode</button>
      </div>`)
    focus.focusItem('top:notifications')
    press('ArrowLeft')
    // The button lies to the right of the bell: this step follows the fixed chain of the top bar,
    // not the places on the page.
    expect(active()).toBe('tv:back')
    press('ArrowLeft')
    expect(active()).toBe('nav:home')
    focus.focusItem('top:notifications')
    // Taken off the page but still registered: without a width it is passed over, and the
    // navigation comes next.
    document.getElementById('tv:back')?.remove()
    press('ArrowLeft')
    expect(active()).toBe('nav:home')
  })

  test('Left leads to the navigation, not to what has left the screen', () => {
    draw(`
      <a id="nav:home" data-group="nav" href="/home" style="position: fixed">Home</a>
      <button id="top" style="margin: 0 0 3000px 100px">Top</button><br>
      <button id="low" style="margin-left: 300px">Low</button>`)
    // Scrolls down to `low`, which puts `top` out of sight, while the fixed link stays on the
    // screen.
    focus.focusItem('low')
    press('ArrowLeft')
    expect(active()).toBe('nav:home')
  })

  test('media keys reach a video that plays in the background', async () => {
    // No video is open yet, so the key is not the engine's.
    expect(press('MediaPause').defaultPrevented).toBe(false)
    openVideo.itemId = 'film'
    undo.push(() => {
      openVideo.itemId = undefined
    })
    expect(press('MediaPause').defaultPrevented).toBe(true)
    press('MediaStop')
    // The host is fetched asynchronously, so the call comes some time after the key was prevented.
    await vi.waitFor(() => expect(host.close).toHaveBeenCalledOnce())
    expect(host.controller.pause).toHaveBeenCalledOnce()

    router.go('/play/film')
    undo.push(() => router.go('/home'))
    expect(router.route.id).toBe('player')
    // On the player's own route the engine keeps out, even with the video still open.
    expect(press('MediaPause').defaultPrevented).toBe(false)
  })
})

describe('changing pages', () => {
  test('a control drawn anew under the same id has the focus again', async () => {
    const root = draw('<button id="a">A</button><button id="b">B</button>')
    focus.focusItem('b')
    keepFocus(() => {
      // Removing the focused button drops the focus to the body, which is what allows `keepFocus`
      // to give it back.
      root.remove()
      draw('<button id="a">A</button><button id="b">B2</button>')
    })
    // The focus returns after Svelte's next update, not within `keepFocus`.
    await tick()
    expect(document.activeElement?.textContent).toBe('B2')
  })

  test('focus that somebody took meanwhile is left there', async () => {
    const root = draw('<button id="a">A</button>')
    focus.focusItem('a')
    keepFocus(() => {
      root.remove()
      draw('<button id="a">A2</button><button id="other">Other</button>')
      document.getElementById('other')?.focus()
    })
    await tick()
    expect(active()).toBe('other')
  })

  test('a control that changes its id stays the current one', () => {
    const root = draw('<button>One</button><button id="two">Two</button>')
    const button = root.querySelector('button') as HTMLElement
    // The button had no id when drawn, so it is registered here by hand.
    const control = add(button, { id: 'old' })
    focus.focusItem('old')
    control.update({ group: 'main', id: 'new' })
    // The new id is registered while the button has the focus, which no new focus event would
    // announce.
    expect(focus.current?.id).toBe('new')
  })

  test('a scaled control keeps its place', () => {
    draw('<button id="a" style="width: 100px; height: 50px; scale: 2">A</button>')
    // On the screen the button measures 200 by 100; the engine has to go by its size before
    // scaling.
    const { width, height } = focus.itemsOf('main')[0]?.rect() ?? {}
    expect({ width, height }).toEqual({ width: 100, height: 50 })
  })
})

test('a group that is focused before it has anything takes the focus when its controls come', async () => {
  draw('<a id="nav:home" data-group="nav" href="/home">Home</a>')
  focus.focusItem('nav:home')
  // False, as the group is empty, but from now on it is awaited.
  expect(focus.focusGroup('main')).toBe(false)
  focus.remember('main', 'b')
  draw('<button id="a">A</button><button id="b">B</button>')
  // The awaited group is focused in a microtask, after all of the markup is registered. So the
  // remembered `b` is found, although `a` came first.
  await vi.waitFor(() => expect(active()).toBe('b'))

  focus.focusGroup('sheet')
  // Focusing something else ends the wait for `sheet`, so its late button must not pull the focus
  // away.
  focus.focusItem('a')
  draw('<button id="late" data-group="sheet">Late</button>')
  await tick()
  expect(active()).toBe('a')
})

describe('Back in the shell', () => {
  beforeEach(() => {
    // Runs after the outer `beforeEach`, which has just begun a new `undo` list.
    undo.push(mountShellFocus())
  })

  test('goes up, then to the navigation, then leaves the key alone', () => {
    draw('<a id="nav:home" data-group="nav" href="/home">Home</a><button id="card">Card</button>')
    router.go('/film/1')
    focus.focusItem('card')
    expect(press('Escape').defaultPrevented).toBe(true)
    // Held: the browser must not go back either.
    expect(press('Escape', { repeat: true }).defaultPrevented).toBe(true)
    // One step up for both presses: the repeated key was taken but led no further.
    expect(router.path).toBe('/library/films')
    router.go('/home')
    press('Escape')
    expect(active()).toBe('nav:home')
    // Already in the navigation and with no page above, Back has nothing left to do.
    expect(press('Escape').defaultPrevented).toBe(false)
  })

  test('returns to the tile that opened a title', () => {
    // Keeps the test from really going back in the browser's history; true stands for a step that
    // was made.
    const back = vi.spyOn(router, 'back').mockReturnValue(true)
    router.go('/film/1')
    markFromTile({})
    focus.handle('back')
    expect(back).toHaveBeenCalledOnce()
    // Going back has used up the flag, so a later Back from a title goes up instead.
    expect(takeTileFlag()).toBe(false)
    router.go('/home')
  })

  test('the navigation takes the first focus when nothing else has it', async () => {
    draw('<a id="nav:home" data-group="nav" href="/home">Home</a>')
    // The mount before each test has no promise and focuses nothing; this one does so once its
    // promise is settled, provided no control is current.
    undo.push(mountShellFocus(Promise.resolve()))
    await vi.waitFor(() => expect(active()).toBe('nav:home'))
  })
})
