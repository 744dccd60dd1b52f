/*
 * Checks in a real browser which presses reach a control's listener and where the focus ends up
 * when a control goes, moves or is disabled. Each test writes its markup into the body, presses
 * with the browser's own input or with hand-made events that carry a chosen time, and then reads
 * the `pressed` mock or the active element. The mock and the body are shared, so both are emptied
 * around each test. Times in `press` and `pressKey` are milliseconds after `LATER`, and the waits
 * they probe are the constants in presses.ts.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { userEvent } from 'vitest/browser'

const pressed = vi.fn()

/** A list whose rows go when their button is pressed. */
function rows(names: string[], more = '') {
  document.body.innerHTML = `<main><section><h2>Rows</h2><ul>${names
    .map((name) => `<li><a href="#${name}">${name}</a><button>Remove ${name}</button></li>`)
    .join('')}</ul>${more}</section></main>`
  // The names go into the markup as they are, so they must be plain words. The listener notes the
  // name first and then takes out its own row, which moves the next row up to the same spot.
  for (const button of document.querySelectorAll('li button')) {
    button.addEventListener('click', () => {
      pressed(button.textContent)
      button.closest('li')?.remove()
    })
  }
}
/**
 * Looks the button up afresh by its whole text, so after the markup is replaced it finds the new
 * one, and undefined once it has gone.
 */
const button = (name: string) => [...document.querySelectorAll('button')].find((each) => each.textContent === name)
const focused = () => document.activeElement?.textContent

// Vitest calls a function that `beforeEach` returns as a cleanup, and `mockClear` returns the mock
// itself, which can be called. `void` keeps it from being called once more after the test.
beforeEach(() => void pressed.mockClear())
afterEach(() => document.body.replaceChildren())

test.for([
  '<p style="height: 9rem">Sure?</p>',
  '<textarea style="display: block; width: 100%; height: 9rem"></textarea>',
])('the second half of a double click leaves the focus to what the first has opened, over %s', async (under) => {
  // `main` can take the focus from a click on plain text in it, and a textarea takes it for
  // itself. Either would steal it from "No" if the second half were let through.
  document.body.innerHTML = '<main tabindex="-1"><button>Ask</button></main>'
  button('Ask')?.addEventListener('click', () => {
    // Put in at the top, the tall element pushes "Ask" down, so that the second half lands on it
    // and not on the button again.
    document.querySelector('main')?.insertAdjacentHTML('afterbegin', `${under}<button>No</button>`)
    button('No')?.focus()
  })
  await userEvent.dblClick(button('Ask') as Element)
  expect(focused()).toBe('No')
})

/** What a finger or a mouse hits there, later than all true presses. */
function press({ left, top }: DOMRect, ms: number, detail = 1, pointerType = 'touch') {
  // The point lies 2 px inside the corner of the rectangle. Callers measure that once and keep it,
  // so later presses hit the same spot whatever stands there by then.
  const place = { bubbles: true, cancelable: true, clientX: left + 2, clientY: top + 2 }
  for (const event of [
    new PointerEvent('pointerdown', { ...place, pointerType }),
    new MouseEvent('click', { ...place, detail }),
    ...(detail === 2 ? [new MouseEvent('dblclick', { ...place, detail })] : []),
  ]) {
    // Looked up for each event, since a listener of the one before may have changed what lies
    // there. The time has to be defined on the event itself, as `timeStamp` can't be assigned.
    const hit = document.elementFromPoint(place.clientX, place.clientY)
    // What is disabled hears no more of a press than its begin.
    if (event.type === 'pointerdown' || !hit?.matches(':disabled'))
      hit?.dispatchEvent(Object.defineProperty(event, 'timeStamp', { value: LATER + ms }))
  }
}
/**
 * Read only when a press is made, so it may stand below the function that uses it.
 */
const LATER = 1e6

test('the second half of a double press misses the row that moved up, also once the server has answered', async () => {
  rows(['a', 'b', 'c', 'd'])
  const place = (button('Remove a') as Element).getBoundingClientRect()
  // Row a goes at 0. The press at 400 is too soon for another control on the same spot, which
  // needs 500, and the one at 600 removes b.
  for (const ms of [0, 400, 600]) press(place, ms)
  expect(pressed.mock.calls.flat()).toEqual(['Remove a', 'Remove b'])
  // The clock says 1500 while the page notes that row b has gone. The press at 1700 is then only
  // 200 ms later and is ignored, for 300 are needed; at 1900 it is 400, and c goes. Restoring the
  // clock before the await would let the real time in.
  const clock = vi.spyOn(performance, 'now').mockReturnValue(LATER + 1500)
  // The page hears of what has gone at the end of a task.
  await Promise.resolve()
  clock.mockRestore()
  for (const ms of [1700, 1900]) press(place, ms)
  expect(pressed.mock.calls.flat()).toEqual(['Remove a', 'Remove b', 'Remove c'])
})

/** "OK" on whatever has the focus; a button then clicks. */
function pressKey(ms: number, repeat = false) {
  // A keydown made by script doesn't activate a button, so the click is made by hand, and only if
  // no listener has prevented the key: `dispatchEvent` returns false then.
  const target = document.activeElement as HTMLElement
  const event = new KeyboardEvent('keydown', { key: 'Enter', repeat, bubbles: true, cancelable: true })
  if (target.dispatchEvent(Object.defineProperty(event, 'timeStamp', { value: LATER + ms }))) target.click()
}

test.for(['mouse', 'key'])(
  'an impatient %s on a busy button does nothing to the film that takes its place',
  async (by) => {
    document.body.innerHTML = '<button>Confirm</button>'
    const confirm = button('Confirm') as HTMLButtonElement
    const place = confirm.getBoundingClientRect()
    const pressAt = (ms: number) => (by === 'key' ? pressKey(ms) : press(place, ms, 1, by))
    confirm.addEventListener('click', () => {
      // Disabled and without the focus, the button gets no click from the press at 800: the mouse
      // only begins one on it, and the key goes to the body.
      confirm.disabled = true
      confirm.blur()
    })
    confirm.focus()
    for (const ms of [0, 800]) pressAt(ms)
    // The film takes the place at 1150. At 1600 that is 450 ms ago, enough for a first press but
    // not for somebody who has already pressed in vain, who has to wait 500; at 1700 it is 550.
    const clock = vi.spyOn(performance, 'now').mockReturnValue(LATER + 1150)
    document.body.innerHTML = '<button>Film</button>'
    button('Film')?.addEventListener('click', pressed)
    button('Film')?.focus()
    await Promise.resolve()
    clock.mockRestore()
    pressAt(1600)
    expect(pressed).not.toHaveBeenCalled()
    pressAt(1700)
    expect(pressed).toHaveBeenCalledOnce()
  },
)

test('a hand that lets go late and trembles then does not answer the question', () => {
  document.body.innerHTML = '<p data-asks><button>Delete</button></p>'
  button('Delete')?.addEventListener('click', pressed)
  button('Delete')?.focus()
  // 750 ms after the first press would do for a question, which needs 700. It is only 150 ms after
  // the last repeat of the held key, though, and must not count.
  for (const [ms, isHeld] of [
    [0, false],
    [600, true],
    [750, false],
  ] as const)
    pressKey(ms, isHeld)
  expect(pressed).toHaveBeenCalledOnce()
})

test('voice control presses with a click alone, also after a press that was ignored', () => {
  document.body.innerHTML = '<button>Mute</button>'
  const mute = button('Mute') as Element
  // These two come before the listener, so that it hears the last click alone. That one has no
  // pointerdown, and the verdict on the ignored press at 100 must not fall on it.
  for (const ms of [0, 100]) press(mute.getBoundingClientRect(), ms)
  mute.addEventListener('click', pressed)
  mute.dispatchEvent(new MouseEvent('click', { bubbles: true, detail: 1 }))
  expect(pressed).toHaveBeenCalledOnce()
})

test('a slow double click of a mouse is one press, but a finger may put a switch back so soon', () => {
  document.body.innerHTML = '<button>Next episode</button>'
  const place = (button('Next episode') as Element).getBoundingClientRect()
  button('Next episode')?.addEventListener('click', pressed)
  // At 450 the 300 ms for the same control are over, so it is the click count of 2 that makes this
  // one press.
  for (const [ms, detail] of [
    [0, 1],
    [450, 2],
  ] as const)
    press(place, ms, detail, 'mouse')
  expect(pressed).toHaveBeenCalledTimes(1)
  // The same 450 ms and the same count from a finger are two presses, which makes three in all.
  for (const [ms, detail] of [
    [2000, 1],
    [2450, 2],
  ] as const)
    press(place, ms, detail)
  expect(pressed).toHaveBeenCalledTimes(3)
})

test('what lay under a control that has gone hears nothing of the second half, and takes a double click of its own', () => {
  // The box is taller than the button, so it still lies under the point once the button has gone.
  document.body.innerHTML = '<div style="height: 9rem"><button>Smaller picture</button></div>'
  const [picture] = document.body.children
  const control = button('Smaller picture') as Element
  const place = control.getBoundingClientRect()
  control.addEventListener('click', () => control.remove())
  press(place, 0, 1, 'mouse')
  // Added after the first press, whose events bubble through the box and would be noted as well.
  for (const type of ['pointerdown', 'click', 'dblclick']) picture?.addEventListener(type, () => pressed(type))
  press(place, 400, 2, 'mouse')
  expect(pressed).not.toHaveBeenCalled()
  // A new double click where there is no control: both halves arrive whole, with the dblclick at
  // the end.
  press(place, 1200, 1, 'mouse')
  press(place, 1400, 2, 'mouse')
  expect(pressed.mock.calls.flat()).toEqual(['pointerdown', 'click', 'pointerdown', 'click', 'dblclick'])
})

// Links and pictures can be dragged by default, and a drag that starts swallows the click. Here
// the mouse moves 8 px between down and up and must still click.
test('a picture in a link is pressed by a mouse that moves a little', async () => {
  document.body.innerHTML = `<a href="#film"><img alt="" src="data:image/svg+xml,%3Csvg xmlns='http://www.w3.org/2000/svg' width='90' height='90'/%3E"></a>`
  const link = document.querySelector('a') as HTMLElement
  // Until the picture has loaded it has no size, and the positions below would miss it.
  await vi.waitFor(() => expect(link.firstElementChild?.clientWidth).toBe(90))
  link.addEventListener('click', (event) => {
    event.preventDefault()
    pressed()
  })
  await userEvent.dragAndDrop(link, link, {
    sourcePosition: { x: 20, y: 5 },
    targetPosition: { x: 28, y: 5 },
    steps: 4,
  })
  expect(pressed).toHaveBeenCalledOnce()
})

test('words that are selected in a field can be dragged to another place in it', async () => {
  document.body.innerHTML = '<input value="Sunday rainy" style="width: 20rem">'
  const field = document.querySelector('input') as HTMLInputElement
  field.focus()
  // Selects "Sunday", the first six letters. The drag starts within them and ends far right of the
  // text, so the word is put at the end and the space before "rainy" comes first.
  field.setSelectionRange(0, 6)
  await userEvent.dragAndDrop(field, field, {
    sourcePosition: { x: 12, y: 10 },
    targetPosition: { x: 250, y: 10 },
    steps: 4,
  })
  expect(field.value).toBe(' rainySunday')
})

test('a held key presses once, but for controls that are meant to be held', async () => {
  document.body.innerHTML = '<button>Save</button><p data-fast><button>More</button></p>'
  for (const each of document.querySelectorAll('button'))
    each.addEventListener('click', () => pressed(each.textContent))
  for (const name of ['Save', 'More']) {
    button(name)?.focus()
    // `{Enter>4/}` sends four keydowns and one keyup. Shift comes first so that Enter on "More"
    // isn't taken for a hasty press after "Save".
    await userEvent.keyboard('{Shift}{Enter>4/}')
  }
  expect(pressed.mock.calls.flat()).toEqual(['Save', 'More', 'More', 'More', 'More'])
})

test('a key that follows at once sends no form that the first press has opened', async () => {
  document.body.innerHTML = '<main><button>Rename</button><form><input></form></main>'
  document.querySelector('form')?.addEventListener('submit', (event) => {
    event.preventDefault()
    pressed()
  })
  button('Rename')?.focus()
  button('Rename')?.addEventListener('click', () => document.querySelector('input')?.focus())
  // The first keydown opens the field, and the two repeats land in it, where Enter would send the
  // form.
  await userEvent.keyboard('{Enter>3/}')
  expect(document.activeElement?.tagName).toBe('INPUT')
  expect(pressed).not.toHaveBeenCalled()
  // Another key in between shows that the next Enter is meant, without any wait.
  await userEvent.keyboard('{Shift}{Enter}')
  expect(pressed).toHaveBeenCalledOnce()
  // The space bar has only written.
  await userEvent.keyboard('a {Enter}')
  expect(pressed).toHaveBeenCalledTimes(2)
})

test('a field in its label keeps the double click that picks a word, and the held key that repeats a letter', async () => {
  document.body.innerHTML = '<label>Name <input value="harbour"></label>'
  const field = document.querySelector('input') as HTMLInputElement
  await userEvent.dblClick(field)
  // The whole of "harbour", seven letters, is selected, so the "a" typed next replaces it and the
  // held space adds three.
  expect([field.selectionStart, field.selectionEnd]).toEqual([0, 7])
  await userEvent.keyboard('a{ >3/}')
  expect(field.value).toBe('a   ')
})

test('what goes with its focus hands it to the harmless neighbour, and the last one to the heading', async () => {
  rows(['a', 'b'])
  button('Remove a')?.focus()
  await userEvent.keyboard('{Enter}')
  // The link of the next row and not its "Remove", so that one more Enter removes nothing. The
  // focus may move after the event, hence the poll.
  await expect.poll(focused).toBe('b')
  button('Remove b')?.focus()
  await userEvent.keyboard('{Shift}{Enter}')
  await expect.poll(focused).toBe('Rows')
  expect(pressed).toHaveBeenCalledTimes(2)
})

test('a control that is disabled while it works has the focus again afterwards, unless somebody took it', async () => {
  rows(['a', 'b'])
  const [first, second] = [button('Remove a'), button('Remove b')]
  first?.focus()
  first?.toggleAttribute('disabled', true)
  await expect.poll(focused).toBe('a')
  first?.toggleAttribute('disabled', false)
  await expect.poll(() => document.activeElement).toBe(first)

  // Once more, but now the other button takes the focus before the first is enabled again.
  first?.toggleAttribute('disabled', true)
  await expect.poll(focused).toBe('a')
  second?.focus()
  first?.toggleAttribute('disabled', false)
  // That nothing happens can't be polled for, so a frame is given in which the focus could wrongly
  // go back.
  await new Promise(requestAnimationFrame)
  expect(document.activeElement).toBe(second)
})

test('a row that only moves keeps the focus; one without harmless controls takes it itself', async () => {
  rows(['a', 'b', 'c'])
  const first = button('Remove a')
  first?.focus()
  // Appending takes the row out and puts it in again, which costs it the focus in passing. The
  // order is now b, c, a, so c is the neighbour when b goes.
  document.querySelector('ul')?.append(first?.closest('li') as Element)
  await expect.poll(() => document.activeElement).toBe(first)
  for (const link of document.querySelectorAll('li a')) link.remove()
  button('Remove b')?.focus()
  await userEvent.keyboard('{Enter}')
  await expect.poll(() => document.activeElement).toBe(button('Remove c')?.closest('li'))
})

test('what goes with its screen leaves it to the next one where to start', async () => {
  rows(['a', 'b'])
  button('Remove a')?.focus()
  // The address changes before the list goes, as when a screen is left, so no neighbour or heading
  // may take the focus. The path is put back for the tests that share the page.
  const { pathname } = location
  history.replaceState(history.state, '', '/next')
  document.querySelector('ul')?.remove()
  await new Promise(requestAnimationFrame)
  expect(document.activeElement).toBe(document.body)
  history.replaceState(history.state, '', pathname)
})
