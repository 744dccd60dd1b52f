import { afterEach, beforeAll, beforeEach, describe, expect, test, vi } from 'vitest'
import { userEvent } from 'vitest/browser'

const pressed = vi.fn()

/** A list whose rows go when their button is pressed. */
function rows(names: string[], more = '') {
  document.body.innerHTML = `<main><section><h2>Rows</h2><ul>${names
    .map((name) => `<li><a href="#${name}">${name}</a><button>Remove ${name}</button></li>`)
    .join('')}</ul>${more}</section></main>`
  for (const button of document.querySelectorAll('li button')) {
    button.addEventListener('click', () => {
      pressed(button.textContent)
      button.closest('li')?.remove()
    })
  }
}
const button = (name: string) => [...document.querySelectorAll('button')].find((each) => each.textContent === name)
const focused = () => document.activeElement?.textContent

beforeEach(() => void pressed.mockClear())
afterEach(() => document.body.replaceChildren())

test('the second half of a double click misses the row that moved up, and a later click counts again', async () => {
  rows(['a', 'b', 'c'])
  const { x, y } = button('Remove a')?.getBoundingClientRect() ?? { x: 0, y: 0 }
  const clickThere = (detail: number) =>
    document.elementFromPoint(x + 2, y + 2)?.dispatchEvent(new MouseEvent('click', { bubbles: true, detail }))
  for (const detail of [1, 2, 3]) clickThere(detail)
  expect(pressed.mock.calls).toEqual([['Remove a']])
  clickThere(1)
  expect(pressed.mock.calls).toEqual([['Remove a'], ['Remove b']])
})

test.for([
  '<p style="height: 9rem">Sure?</p>',
  '<textarea style="display: block; width: 100%; height: 9rem"></textarea>',
])('the second half of a double click leaves the focus to what the first has opened, over %s', async (under) => {
  document.body.innerHTML = '<main tabindex="-1"><button>Ask</button></main>'
  button('Ask')?.addEventListener('click', () => {
    document.querySelector('main')?.insertAdjacentHTML('afterbegin', `${under}<button>No</button>`)
    button('No')?.focus()
  })
  await userEvent.dblClick(button('Ask') as Element)
  expect(focused()).toBe('No')
})

// Their clock runs ahead, so no true click may follow.
describe('of taps', () => {
  let start = 0
  // After every true click of the tests above.
  beforeAll(() => {
    start = performance.now() + 1000
  })
  /** What a finger or a mouse hits there at that moment. */
  function tapAt({ left, top }: DOMRect, ms: number, detail = 1, pointerType = 'touch') {
    const place = { bubbles: true, clientX: left + 2, clientY: top + 2 }
    for (const event of [
      new PointerEvent('pointerdown', { ...place, pointerType }),
      new MouseEvent('click', { ...place, detail }),
      ...(detail === 2 ? [new MouseEvent('dblclick', { ...place, detail })] : []),
    ])
      document
        .elementFromPoint(place.clientX, place.clientY)
        ?.dispatchEvent(Object.defineProperty(event, 'timeStamp', { value: start + ms }))
  }

  test('the second one misses the row that moved up, though the phone calls it a first one', () => {
    rows(['a', 'b', 'c'])
    const place = (button('Remove a') as Element).getBoundingClientRect()
    for (const ms of [0, 500]) tapAt(place, ms)
    expect(pressed.mock.calls).toEqual([['Remove a']])
    tapAt(place, 1200)
    expect(pressed.mock.calls).toEqual([['Remove a'], ['Remove b']])
    // A mouse counts its clicks itself.
    tapAt(place, 1300, 1, 'mouse')
    expect(pressed).toHaveBeenCalledTimes(3)
  })

  test.for([
    { pointerType: 'touch', from: 20_000 },
    { pointerType: 'mouse', from: 30_000 },
  ])('pressing on and on with a $pointerType goes on removing rows', ({ pointerType, from }) => {
    rows(['a', 'b', 'c', 'd'])
    const place = (button('Remove a') as Element).getBoundingClientRect()
    for (const n of [0, 1, 2, 3, 4]) tapAt(place, from + 400 * n, pointerType === 'mouse' ? n + 1 : 1, pointerType)
    expect(pressed.mock.calls.flat()).toEqual(['Remove a', 'Remove b', 'Remove c'])
  })

  test('two on one switch are one, but it can soon be tapped off again, though the phone calls that a second one', () => {
    document.body.innerHTML = '<button>Next episode</button>'
    const place = (button('Next episode') as Element).getBoundingClientRect()
    button('Next episode')?.addEventListener('click', pressed)
    for (const [ms, detail, count] of [
      [3000, 1, 1],
      [3200, 2, 1],
      [3550, 2, 2],
    ] as const) {
      tapAt(place, ms, detail)
      expect(pressed).toHaveBeenCalledTimes(count)
    }
  })

  test.for(['touch', 'mouse'])(
    'the second one of a %s misses what lay under a control that has gone',
    (pointerType) => {
      document.body.innerHTML = '<div style="height: 9rem"><button>Smaller picture</button></div>'
      const [picture] = document.body.children
      const control = button('Smaller picture') as Element
      const place = control.getBoundingClientRect()
      control.addEventListener('click', () => control.remove())
      const from = pointerType === 'touch' ? 5000 : 7000
      tapAt(place, from, 1, pointerType)
      for (const type of ['pointerdown', 'click', 'dblclick']) picture?.addEventListener(type, () => pressed(type))
      tapAt(place, from + 400, 2, pointerType)
      expect(pressed).not.toHaveBeenCalled()
      tapAt(place, from + 1200, 1, pointerType)
      expect(pressed.mock.calls).toEqual([['pointerdown'], ['click']])
      // On the picture itself both count.
      tapAt(place, from + 1400, 2, pointerType)
      expect(pressed).toHaveBeenCalledTimes(5)
    },
  )

  test('a button that asks before it acts waits as long as another one would', () => {
    document.body.innerHTML = '<p><button>Delete</button></p>'
    const control = button('Delete') as Element
    control.addEventListener('click', () => {
      pressed()
      control.parentElement?.toggleAttribute('data-asks', true)
    })
    for (const ms of [40_000, 40_500]) tapAt(control.getBoundingClientRect(), ms)
    expect(pressed).toHaveBeenCalledOnce()
    tapAt(control.getBoundingClientRect(), 40_700)
    expect(pressed).toHaveBeenCalledTimes(2)
  })

  test.for([
    { pointerType: 'touch', from: 50_000 },
    { pointerType: 'mouse', from: 60_000 },
  ])(
    'the second one of a $pointerType misses the row that moved up only when the server had answered',
    async ({ pointerType, from }) => {
      document.body.innerHTML = '<ul><li><button>Approve a</button></li><li><button>Approve b</button></li></ul>'
      const place = (button('Approve a') as Element).getBoundingClientRect()
      for (const each of document.querySelectorAll('button'))
        each.addEventListener('click', () => pressed(each.textContent))
      tapAt(place, from, 1, pointerType)
      const clock = vi.spyOn(performance, 'now').mockReturnValue(start + from + 1000)
      document.querySelector('li')?.remove()
      await Promise.resolve()
      clock.mockRestore()
      tapAt(place, from + 1200, 1, pointerType)
      expect(pressed.mock.calls.flat()).toEqual(['Approve a'])
      tapAt(place, from + 1700, 1, pointerType)
      expect(pressed.mock.calls.flat()).toEqual(['Approve a', 'Approve b'])
    },
  )
})

test('a held key presses once, but for controls that are meant to be held', async () => {
  document.body.innerHTML = '<button>Save</button><p data-fast><button>More</button></p>'
  for (const each of document.querySelectorAll('button'))
    each.addEventListener('click', () => pressed(each.textContent))
  for (const name of ['Save', 'More']) {
    button(name)?.focus()
    await userEvent.keyboard('{Shift}{Enter>4/}')
  }
  expect(pressed.mock.calls.flat()).toEqual(['Save', 'More', 'More', 'More', 'More'])
})

test('two impatient presses of a key are one, also where the first has moved the focus', () => {
  document.body.innerHTML =
    '<button>Watched</button><button data-fast>Next</button><button>Play</button><input><button data-fast>Back</button>'
  const [watched, next, play, field, back] = document.body.children
  const counts = (control: Element | undefined, timeStamp: number, key = 'Enter') => {
    const event = new KeyboardEvent('keydown', { key, bubbles: true, cancelable: true })
    return control?.dispatchEvent(Object.defineProperty(event, 'timeStamp', { value: timeStamp }))
  }
  expect([1000, 1180, 1300].map((at) => counts(watched, at))).toEqual([true, false, true])
  expect([2000, 2180].map((at) => counts(next, at))).toEqual([true, true])
  expect([counts(watched, 3000), counts(play, 3180), counts(play, 3600)]).toEqual([true, false, true])
  // There it would send a form that has just opened.
  expect([counts(watched, 4000), counts(field, 4180), counts(field, 4600)]).toEqual([true, false, true])
  // A row at the end of its way would go back.
  expect([counts(next, 5000), counts(back, 5180), counts(back, 5600)]).toEqual([true, false, true])
  // Another key in between tells that it was meant.
  expect(['Enter', 'ArrowLeft', 'Enter'].map((key, i) => counts(watched, 6000 + i, key))).toEqual([true, true, true])
  // A page may be as young as that itself.
  expect(['ArrowLeft', 'Enter'].map((key, i) => counts(watched, 100 + i, key))).toEqual([true, true])
})

test('an impatient press of a key misses the next row also when the server took its time to remove the first', async () => {
  rows(['a', 'b'])
  const [remove, next] = [button('Remove a') as Element, document.querySelectorAll('a')[1] as Element]
  const counts = (control: Element, timeStamp: number, key = 'Enter') => {
    const event = new KeyboardEvent('keydown', { key, bubbles: true, cancelable: true })
    return control.dispatchEvent(Object.defineProperty(event, 'timeStamp', { value: timeStamp }))
  }
  async function removeFirst(at: number) {
    expect(counts(remove, at)).toBe(true)
    const clock = vi.spyOn(performance, 'now').mockReturnValue(at + 1000)
    remove.closest('li')?.remove()
    await Promise.resolve()
    clock.mockRestore()
  }
  const list = document.querySelector('ul')
  const row = remove.closest('li') as Element
  await removeFirst(10_000)
  expect([11_100, 11_500, 11_700].map((at) => counts(next, at))).toEqual([false, false, true])
  list?.prepend(row)
  await removeFirst(20_000)
  expect([counts(next, 21_100, 'ArrowLeft'), counts(next, 21_200)]).toEqual([true, true])
})

test('a field in its label keeps the double click that picks a word, and the held key that repeats a letter', async () => {
  document.body.innerHTML = '<label>Name <input value="harbour"></label>'
  const field = document.querySelector('input') as HTMLInputElement
  await userEvent.dblClick(field)
  expect([field.selectionStart, field.selectionEnd]).toEqual([0, 7])
  await userEvent.keyboard('a{ >3/}')
  expect(field.value).toBe('a   ')
})

test('what goes with its focus hands it to the harmless neighbour, and the last one to the heading', async () => {
  rows(['a', 'b'])
  button('Remove a')?.focus()
  await userEvent.keyboard('{Enter}')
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

  first?.toggleAttribute('disabled', true)
  await expect.poll(focused).toBe('a')
  second?.focus()
  first?.toggleAttribute('disabled', false)
  await new Promise(requestAnimationFrame)
  expect(document.activeElement).toBe(second)
})

test('a row that only moves keeps the focus; one without harmless controls takes it itself', async () => {
  rows(['a', 'b', 'c'])
  const first = button('Remove a')
  first?.focus()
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
  const { pathname } = location
  history.replaceState(history.state, '', '/next')
  document.querySelector('ul')?.remove()
  await new Promise(requestAnimationFrame)
  expect(document.activeElement).toBe(document.body)
  history.replaceState(history.state, '', pathname)
})
