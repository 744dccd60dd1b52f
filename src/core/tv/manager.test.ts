/*
 * Drives the focus manager through small invented pages and checks where arrows, group starts, OK
 * and Back end up. Controls are plain objects with a rectangle and callbacks, so no DOM is needed;
 * focusing one writes its id into the shared state, and pressing it adds the id to a list. Arrows
 * go through `move`, and a press that leads nowhere shows as an unchanged id. The order of
 * registration stands for the reading order and also settles ties, so the order of the `add` calls
 * matters.
 */
import { describe, expect, test } from 'vitest'
import { type Direction, FocusManager, moveScore, type Rect } from './manager.ts'

const rect = (left: number, top: number, width = 100, height = 100): Rect => ({ left, top, width, height })

test('a score weighs the way ahead, and a step aside twice', () => {
  const from = rect(0, 0)
  expect(moveScore(from, rect(150, 0), 'right')).toBe(50)
  // The gap ahead is 20, the gap aside 30 counts twice, and the centres lie 130 apart across the
  // way: 20 + 60 + 1.3 = 81.3.
  expect(moveScore(from, rect(120, 130), 'right')).toBeCloseTo(81.3)
  // The centre has to move by more than half the smaller size. For two controls of 100 that is 50,
  // so 50 is not enough and 51 is, even though the two still overlap.
  expect(moveScore(from, rect(50, 0), 'right')).toBeUndefined()
  expect(moveScore(from, rect(51, 0), 'right')).toBe(0)
  expect(moveScore(from, rect(150, 0), 'left')).toBeUndefined()
  expect(moveScore(rect(0, 300), rect(0, 0), 'up')).toBe(200)
  expect(moveScore(from, rect(0, 300), 'down')).toBe(200)
})

/** A page whose controls are placed by the test; the focus is the id that was focused last. */
function page() {
  const manager = new FocusManager()
  const state = { focused: '', pressed: [] as string[] }
  const off = new Set<string>()
  const order: string[] = []
  const add = (id: string, place: Rect, { group = 'main', aside = false, hidden = false, fillsLine = false } = {}) => {
    order.push(id)
    return manager.register({
      id,
      group,
      aside,
      fillsLine,
      beside: group === 'nav',
      // Looks up the first occurrence of an id, so a control registered again under its old id
      // keeps its place in the reading order.
      isBefore: (other) => order.indexOf(id) < order.indexOf(other.id),
      // Hands out the same object each time, so a test can resize or hide a control later by
      // changing that object.
      rect: () => place,
      outOfSight: () => hidden,
      focus: () => {
        state.focused = id
      },
      activate: () => state.pressed.push(id),
      disabled: () => off.has(id),
    })
  }
  const go = (...directions: Direction[]) => {
    for (const direction of directions) manager.move(direction)
    return state.focused
  }
  return { manager, state, off, add, go }
}

/** Navigation at the left, two rows of cards at its right. */
function home() {
  const it = page()
  for (const [i, id] of ['nav:home', 'nav:films', 'nav:series'].entries()) {
    it.add(id, rect(0, i * 100), { group: 'nav' })
  }
  for (const row of ['a', 'b']) {
    for (let i = 0; i < 3; i++) it.add(`${row}${i}`, rect(200 + i * 120, row === 'a' ? 0 : 200), { group: row })
  }
  return it
}

describe('arrows', () => {
  test('stay in the group while it has something in that direction', () => {
    const { manager, go } = home()
    manager.focusItem('a0')
    expect(go('right', 'right')).toBe('a2')
    // Nothing in the row lies further right, and no other group does either, so the move reports
    // false and the focus stays on a2.
    expect(manager.move('right')).toBe(false)
    expect(go('down')).toBe('b2')
  })

  test.each([
    ['a field', true, 'save'],
    ['a slider', false, 'cancel'],
  ])('lead from %s to the button that it is followed by', (_, fillsLine, next) => {
    // Both buttons lie 50 below. Measured from the left edges, save scores 50 and cancel 51.7;
    // measured from the centres, save scores 52.25 and cancel 50.55.
    const { manager, go, add } = page()
    add('wide', rect(0, 0, 600, 50), { fillsLine })
    add('save', rect(0, 100, 150, 50))
    add('cancel', rect(170, 100, 150, 50))
    manager.focusItem('wide')
    expect(go('down')).toBe(next)
  })

  test('come back to where a group was left', () => {
    const { manager, go } = home()
    manager.focusItem('nav:series')
    manager.focusItem('a0')
    // The nearest control at the left is nav:home, on the same line. It only selects the group,
    // which then hands over the control it was left at.
    expect(go('left')).toBe('nav:series')
    manager.focusItem('a2')
    manager.focusItem('b0')
    expect(go('up')).toBe('a2')
  })

  test('never go back to a control that cannot take the focus', () => {
    const { manager, go, off } = home()
    manager.focusItem('nav:series')
    manager.focusItem('a0')
    off.add('nav:series')
    // The disabled control is no candidate, so the remembered id finds nothing and the nearest of
    // the group is taken: nav:home scores 100, nav:films 101.
    expect(go('left')).toBe('nav:home')
    expect(manager.current?.id).toBe('nav:home')
  })

  test('up lead to the row that has scrolled behind the top bar, and then to the bar', () => {
    const { manager, add, go } = page()
    add('top:send', rect(800, 0), { aside: true })
    add('above', rect(800, -200))
    add('here', rect(800, 200))
    manager.focusItem('here')
    // The bar is just 100 away and the row 300, yet the row wins because it is not `aside`.
    expect(go('up')).toBe('above')
    // Registering the id again replaces the bar's button, now above the row that has the focus.
    // With no row left above, the bar is next.
    add('top:send', rect(800, -400), { aside: true })
    expect(go('up')).toBe('top:send')
  })

  test('sideways go along the top bar, not to the card that has scrolled behind it', () => {
    const { manager, add, go } = page()
    add('top:notifications', rect(750, 0, 44, 44), { aside: true })
    add('top:send', rect(800, 0, 44, 44), { aside: true })
    add('behind', rect(620, -100, 200, 300))
    add('corner', rect(400, 0, 44, 44), { aside: true })
    manager.focusItem('top:send')
    // The card overlaps the button and scores 0.28, the next button 6. A gap of at most 16 px
    // marks a button of the same bar, and that goes first.
    expect(go('left')).toBe('top:notifications')
    // The corner button is 306 px away, too far to count as the same bar, so the card with its
    // lower score gets the focus.
    expect(go('left')).toBe('behind')
  })

  test('lead from the end of a row to the navigation, not to what lies above, below or out of sight', () => {
    const { manager, add, go } = page()
    add('nav:home', rect(0, 0), { group: 'nav' })
    add('scrolled', rect(-150, 100), { hidden: true })
    add('first', rect(250, 300))
    add('second', rect(370, 300), { hidden: true })
    add('below', rect(250, 450, 20, 20))
    add('top:send', rect(800, 0), { aside: true })
    manager.focusItem('first')
    // Within a group, being out of sight does not matter: the second control is hidden and still
    // reached. The next press finds only the bar's button, which is on another line, and stays.
    expect(go('right', 'right')).toBe('second')
    // Controls of the same group on other lines are ruled out, but another group may lie off the
    // line, so the navigation is reached from 200 px further down.
    expect(go('left', 'left')).toBe('nav:home')
    // The scrolled control does lie further left, but it is out of sight and in another group.
    expect(manager.move('left')).toBe(false)
  })

  test('sideways never lead up or down, also where nothing else is left', () => {
    const { manager, add, go } = page()
    add('more', rect(600, 0))
    add('season:1', rect(0, 300))
    add('season:2', rect(120, 300))
    manager.focusItem('season:1')
    expect(go('right', 'right')).toBe('season:2')
    manager.focusItem('more')
    expect(manager.move('left')).toBe(false)
  })

  test('up and down neither leave the navigation nor enter it', () => {
    const { manager, add, go } = home()
    add('footer', rect(200, 400))
    manager.focusItem('nav:series')
    expect(manager.move('down')).toBe(false)
    add('nav:settings', rect(0, 600), { group: 'nav' })
    manager.focusItem('footer')
    expect(manager.move('down')).toBe(false)
    // Left may enter the navigation, unlike Down just before, and it returns to where that was
    // left.
    expect(go('left')).toBe('nav:series')
  })

  test('down and up do not skip a short line at the left, but an extra at the right', () => {
    const { manager, add, go } = page()
    for (const [i, id] of ['red', 'green', 'blue'].entries()) add(id, rect(i * 120, 0))
    add('switch', rect(0, 200, 50, 50))
    add('name', rect(0, 300, 400, 50))
    add('see all', rect(800, 400, 50, 50))
    add('card', rect(0, 500))
    manager.focusItem('blue')
    // By score the name field would win with 200.9 against 482.65. The switch is taken because it
    // ends left of where blue begins, fits between the two in height and comes between them in
    // reading order.
    expect(go('down')).toBe('switch')
    expect(go('down')).toBe('name')
    // "See all" begins 400 px right of the field, so its score is above 850 while the card gets
    // 151.5.
    expect(go('down')).toBe('card')
  })

  test('down stays in its column, whatever the one at its left holds', () => {
    const { manager, add, go } = page()
    // Registered before the top control, so it does not come between top and bottom in reading
    // order. That alone keeps it from being taken for a skipped line, as its place would fit.
    add('left', rect(0, 150))
    add('top', rect(500, 0))
    add('bottom', rect(500, 300))
    manager.focusItem('top')
    expect(go('down')).toBe('bottom')
    expect(go('up')).toBe('top')
  })

  test('enter a screen at its own controls', () => {
    const { manager, add, go } = page()
    add('nav:home', rect(0, 0), { group: 'nav' })
    add('tv:back', rect(300, 0), { aside: true })
    add('action', rect(300, 500))
    manager.focusItem('nav:home')
    // The back button scores 200 and the action 1005. Being `aside`, the button is passed over
    // when a group is entered.
    expect(go('right')).toBe('action')
  })

  test('take the first registered of two that are equally near', () => {
    const { manager, add, go } = page()
    // The two candidates mirror each other: both score 50 plus 0.6 for centres 60 px apart.
    add('middle', rect(0, 100))
    add('below', rect(150, 160))
    add('above', rect(150, 40))
    manager.focusItem('middle')
    expect(go('right')).toBe('below')
  })
})

describe('when the focused control goes', () => {
  test('the next arrow finds its successor, then its group, then the page', () => {
    const { manager, add, go, state } = page()
    add('nav:home', rect(0, 0), { group: 'nav' })
    add('tv:back', rect(800, 0), { aside: true })
    const first = add('one', rect(200, 200))
    const second = add('two', rect(320, 200))

    manager.focusItem('two')
    second()
    expect(manager.current).toBeUndefined()
    const again = add('two', rect(320, 200))
    // With no current control the direction has no meaning; the arrow returns to the id last
    // remembered for the lost group, which is registered again.
    expect(go('up')).toBe('two')

    again()
    expect(go('up')).toBe('one')
    first()
    // The back button is still in the group, but a control that is not `aside` is preferred, even
    // from another group.
    expect(go('up')).toBe('nav:home')
    expect(state.focused).toBe('nav:home')
  })

  test('a control hidden in place counts as gone', () => {
    const { manager, add, go } = page()
    const place = rect(200, 200)
    add('left', rect(0, 200))
    add('hidden', place)
    manager.focusItem('hidden')
    // Changes the rectangle in place, leaving the control registered and current. With no size it
    // gives no starting point, so Right resumes in its group and lands on a control at the left.
    Object.assign(place, rect(0, 0, 0, 0))
    expect(go('right')).toBe('left')
  })

  test('a late removal leaves the control that took its place', () => {
    const { manager, add } = page()
    const old = add('card', rect(0, 0))
    manager.focusItem('card')
    add('card', rect(0, 0))
    // The id now belongs to the newer control. The removal compares the objects and does nothing
    // if they differ, or it would drop the focus of the successor.
    old()
    expect(manager.current?.id).toBe('card')
  })
})

describe('groups', () => {
  test('start with what is remembered, else with the first in reading order that is not aside', () => {
    const { manager, add, state, off } = page()
    add('tv:back', rect(900, 0), { aside: true })
    add('second', rect(200, 100))
    add('first', rect(0, 100))
    // An `aside` control is not remembered as the last of its group, so the group still has no
    // start of its own.
    manager.focusItem('tv:back')
    expect(manager.focusGroup('main')).toBe(true)
    expect(state.focused).toBe('first')

    manager.remember('main', 'second')
    manager.focusGroup('main')
    expect(state.focused).toBe('second')

    off.add('second')
    manager.focusGroup('main')
    expect(state.focused).toBe('first')
    expect(manager.focusGroup('elsewhere')).toBe(false)
  })

  test('what comes late and should have been the start takes the focus, unless an arrow was pressed meanwhile', () => {
    const { manager, add, go, state } = page()
    add('search', rect(0, 0))
    add('home', rect(0, 100))
    manager.focusGroup('main')
    add('requests', rect(0, 200))
    manager.remember('main', 'requests')
    // Search was a makeshift start, taken for want of a remembered control, so `remember` moves
    // the focus at once, without another `focusGroup`.
    expect(state.focused).toBe('requests')

    go('up')
    expect(go('up')).toBe('search')
    // Arriving by arrow ended the makeshift state, so this changes just where the group starts
    // next time.
    manager.remember('main', 'requests')
    expect(state.focused).toBe('search')
  })

  test('a remembered control that moved to another group is not followed', () => {
    const { manager, add } = page()
    add('only', rect(0, 0), { group: 'foot' })
    manager.remember('main', 'only')
    expect(manager.focusGroup('main')).toBe(false)
    expect(manager.current).toBeUndefined()
  })
})

test('whoever has gone on in a screen is left alone until the next screen, or until their control goes', () => {
  const { manager, add, go } = page()
  add('search', rect(0, 0))
  const remove = add('sort', rect(150, 0))
  manager.focusGroup('main')
  const seen = [manager.goneOn]
  const note = () => seen.push(manager.goneOn)
  // Nothing lies below, so the press moves nothing and does not count as going on.
  go('down')
  note()
  go('right')
  note()
  manager.startScreen()
  note()
  go('left', 'right')
  // The user had gone on again and stood on this control. Without a current control `goneOn` is
  // false, so the screen may place the focus anew.
  remove()
  note()
  expect(seen).toEqual([false, false, true, false, false])
})

test.each([
  ['down', false],
  ['left', true],
] as const)('%s pressed while a screen is still empty counts as going on: %s', (direction, counts) => {
  const { manager, add, go } = page()
  add('nav:home', rect(0, 0), { group: 'nav' })
  const remove = add('card', rect(200, 0))
  manager.focusItem('card')
  remove()
  manager.startScreen()
  // Finds nothing to focus and leaves the group awaited.
  manager.focusGroup('main')
  expect(go(direction)).toBe('nav:home')
  expect(manager.goneOn).toBe(counts)
  // The screen still takes the focus of whoever was only too quick, and from there they go on.
  expect(manager.awaited).toBe(counts ? undefined : 'main')
  if (counts) return
  add('play', rect(200, 0))
  add('more', rect(350, 0))
  // The awaited group now has controls, so it takes the focus and the earlier stray press is
  // forgotten. The next arrow can then count as going on.
  manager.focusGroup('main')
  go('right')
  expect([manager.current?.id, manager.goneOn]).toEqual(['more', true])
})

describe('an open sheet', () => {
  test('keeps the arrows, and OK does not reach behind it', () => {
    const { manager, add, go, state } = page()
    add('opener', rect(500, 100))
    manager.focusItem('opener')
    const release = manager.pushTrap('sheet')
    expect(manager.handle('select')).toBe(false)
    expect(manager.handle('down')).toBe(false)

    add('yes', rect(0, 100), { group: 'sheet' })
    add('no', rect(0, 250), { group: 'sheet' })
    // The opener is covered and gives no starting point, so the first arrow goes to the first
    // control of the sheet, whatever its direction.
    expect(go('right')).toBe('yes')
    expect(go('down', 'right', 'down')).toBe('no')
    expect(manager.handle('select')).toBe(true)
    expect(state.pressed).toEqual(['no'])

    release()
    // The sheet's controls are still registered here, so the arrow starts at "no", and the opener
    // lies to its right.
    expect(go('right')).toBe('opener')
  })

  test('hands Back to the handler pushed last, in whatever order the others leave', () => {
    const { manager } = page()
    const calls: string[] = []
    const handler = (name: string, handled: boolean) => () => {
      calls.push(name)
      return handled
    }
    manager.pushBack(handler('shell', true))
    const screen = manager.pushBack(handler('screen', false))
    const sheet = manager.pushBack(handler('sheet', true))
    expect(manager.handle('back')).toBe(true)
    screen()
    // A second call must do nothing. The entry is no longer in the list, and removing at index -1
    // would take out the last handler, that of the sheet.
    screen()
    manager.back()
    sheet()
    manager.back()
    expect(calls).toEqual(['sheet', 'sheet', 'shell'])
    expect(new FocusManager().back()).toBe(false)
  })
})
