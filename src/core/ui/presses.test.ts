/*
 * Plays short stories of presses against the rules of `Presses`, without a page or a clock. The
 * helpers build the steps, with times in milliseconds from the start of a story, and each row of
 * the table names the times that should count. The runner gives each story a `Presses` of its own,
 * asks `counts` first and calls `add` only after a yes, which is the order that the class relies
 * on. Controls are plain strings, as they are only compared for identity.
 */
import { expect, test } from 'vitest'
import { type Press, Presses } from './presses.ts'

type More = Partial<Press<string>>
/**
 * A press, the moment when what was pressed last has gone, or some other key that makes the class
 * forget.
 */
type Step = Press<string> | { goneAt: number } | 'another key'

/**
 * All taps share one point unless `more` says otherwise.
 */
const tap = (at: number, on?: string, more?: More): Step => ({ at, on, place: { x: 100, y: 100 }, ...more })
/** Of a hand that does not keep still. */
const again = (at: number, on?: string, more?: More) => tap(at, on, { place: { x: 105, y: 97 }, ...more })
/**
 * 60 px below the others and so beyond `NEAR_PX`, which is 24; `again` is not quite 6 px away and
 * still the same place.
 */
const elsewhere = (at: number, on?: string, more?: More) => tap(at, on, { place: { x: 100, y: 160 }, ...more })
/**
 * Without a place, two keys are near each other and a key is never near a tap.
 */
const key = (at: number, on?: string, more?: More): Step => ({ at, on, ...more })
const gone = (goneAt: number): Step => ({ goneAt })

/**
 * Raises the wait to 700 ms, but only in the same place: "no" beside the question counts at 400.
 */
const asks = { asks: true }
/**
 * A finger may go from one fast control to another at once. A key may only repeat the same one, so
 * "down" 300 ms after "up" falls under the usual 500 for another control.
 */
const fast = { isFast: true }
/**
 * Refused however late it comes, unless the control is fast or there is no control at all: "save"
 * held until 540 counts once, "+10" counts again at 120.
 */
const second = { isSecond: true }
/**
 * A key on a new screen waits 250 ms instead of 500, but also 300 from when the old control went.
 * With that gone at 20, "play" counts at 330, 310 ms later; where it came up at 20 as well, 300 is
 * too soon.
 */
const next = { screen: 'next' }

/** What people do, and the times of the presses that they expect to count. */
const rows: [what: string, steps: Step[], counting: number[]][] = [
  ['a trembling hand presses a switch once', [tap(0, 'switch'), again(200, 'switch')], [0]],
  ['a slow double tap is one press', [tap(0, 'switch'), tap(285, 'switch')], [0]],
  ['a slow double click is one press', [tap(0, 'switch'), tap(450, 'switch', second)], [0]],
  ['a switch is soon put back', [tap(0, 'switch'), tap(300, 'switch')], [0, 300]],
  ['three switches, one after another', [tap(0, 'a'), elsewhere(150, 'b'), tap(300, 'c')], [0, 150, 300]],
  ['who was not heard need not wait again', [tap(0, 'a'), tap(200, 'a'), tap(300, 'a')], [0, 300]],
  ['OK every 300 ms', [key(0, 'next'), key(290, 'next'), key(590, 'next')], [0, 290, 590]],
  ['two impatient OKs', [key(0, 'next'), key(180, 'next')], [0]],
  ['an arrow, and OK at once', [key(0, 'a'), 'another key', key(90, 'b')], [0, 90]],
  ['a held key', [key(0, 'save'), key(500, 'save', second), key(540, 'save', second)], [0]],
  ['a key that was held as the page came', [key(0, 'save', second)], []],

  ['a question under the finger', [tap(0, 'delete'), again(250, 'delete', asks), tap(600, 'delete', asks)], [0]],
  ['a question that has the focus', [key(0, 'delete'), key(300, 'delete', asks), key(450, 'delete', asks)], [0]],
  ['a question that was read', [tap(0, 'delete'), tap(800, 'delete', asks)], [0, 800]],
  ['an answer beside the question', [tap(0, 'delete'), elsewhere(400, 'no', asks)], [0, 400]],

  ['a list is cleared on one spot', [tap(0, 'a'), gone(9), tap(570, 'b'), gone(580), tap(1140, 'c')], [0, 570, 1140]],
  ['a list is cleared on a lively page', [tap(0, 'a'), gone(9), gone(550), tap(570, 'b')], [0, 570]],
  ['the row that moves up', [tap(0, 'a'), gone(9), again(400, 'b')], [0]],
  ['the row that moves up late', [tap(0, 'a'), gone(900), tap(1100, 'b'), tap(1250, 'b')], [0, 1250]],
  ['the film that comes up instead of a face', [key(0, 'face'), gone(750), key(800, 'film', next)], [0]],
  ['a film, and "Play" once it can be seen', [key(0, 'film'), gone(300), key(650, 'play', next)], [0, 650]],
  ['the film that comes up late', [key(0, 'face'), gone(750), key(1100, 'film', { cameAt: 950, ...next })], [0]],
  ['a face pressed in vain', [key(0, 'face'), key(800, 'face'), gone(1150), key(1600, 'film', next)], [0, 800]],
  ['the first entry of a menu', [key(0, 'more'), key(340, 'play', { cameAt: 60 })], [0, 340]],
  ['the entry of a menu that comes up under the finger', [tap(0, 'more'), tap(340, 'play', { cameAt: 60 })], [0]],
  ['a film that is only to be opened', [key(0, 'film'), gone(20), key(300, 'play', { cameAt: 20, ...next })], [0]],
  ['a film, and "Play" as soon as that is seen', [key(0, 'film'), gone(20), key(330, 'play', next)], [0, 330]],
  ['the title that has the focus after a row has gone', [key(0, 'a'), gone(20), key(450, 'b')], [0]],
  ['a menu under two impatient OKs', [key(0, 'more'), key(290, 'play', { cameAt: 60 })], [0]],
  ['another button of the screen that has come', [tap(0, 'film'), gone(100), elsewhere(200, 'back')], [0, 200]],

  ['a PIN', [tap(0, '2', fast), elsewhere(200, '4', fast), elsewhere(400, '4', fast)], [0, 200, 400]],
  ['two digits at the edge between them', [tap(0, '2', fast), again(150, '3', fast)], [0, 150]],
  ['ten seconds on, again and again', [tap(0, '+10', fast), tap(120, '+10', { ...fast, ...second })], [0, 120]],
  [
    'a stepper is held, beyond its end',
    [key(0, '+', fast), key(40, '+', { ...fast, ...second }), key(80, '-', { ...fast, ...second })],
    [0, 40],
  ],
  ['the arrow that has the focus at the end of a way', [key(0, 'up', fast), key(300, 'down', fast)], [0]],
  ['what is pressed fast, but has only just come up', [tap(0, 'play'), gone(100), again(200, '+10', fast)], [0]],

  ['a double click on a picture', [tap(0), tap(150, undefined, second)], [0, 150]],
  ['the picture under a button that has gone', [tap(0, 'smaller'), gone(9), tap(200)], [0]],
  ['the button that a tap on the picture shows', [tap(0), tap(200, 'pause'), tap(300, 'pause')], [0, 300]],
]

test.for(rows)('%s', ([, steps, counting]) => {
  const presses = new Presses<string>()
  const counted: number[] = []
  for (const step of steps) {
    if (step === 'another key') presses.forget()
    else if ('goneAt' in step) presses.leave(step.goneAt)
    else if (presses.counts(step)) {
      // A refused press leaves no trace. After 0 and a refused 200, the tap at 300 is measured
      // from 0 and counts.
      presses.add(step)
      counted.push(step.at)
    }
  }
  expect(counted).toEqual(counting)
})

// `counts` reads `before` to tell who has pressed the same control twice in vain. `add` keeps it
// only for a near press: b lies about 6 px from a, so a is kept, while c is some 63 px from b and
// clears it.
test('the press before is remembered where it was in the same place', () => {
  const presses = new Presses<string>()
  for (const step of [tap(0, 'a'), again(400, 'b')]) presses.add(step as Press<string>)
  expect(presses.before?.on).toBe('a')
  presses.add(elsewhere(600, 'c') as Press<string>)
  expect(presses.before).toBeUndefined()
})
