/*
 * Plays FilmPlace through tables of events instead of real media. A row is a list of steps, which
 * `tell` turns into method calls on a place that is already playing at 100 s. The place and the
 * test share one `media` object, so a number step moves the position the place reads. Each row
 * then checks two things: the answer of the last step and `now`. The second table starts from a
 * fresh place and checks how the start is settled between the viewer and the server.
 */
import { expect, test } from 'vitest'
import { FilmPlace } from './film-place.ts'

type PlanHappening = 'planAsked' | 'planArrived' | 'oldGoesOn'
type MediaHappening = 'hold' | 'jumped' | 'mediaCame' | 'mediaRestarted' | 'mediaFound'
type Happening = 'sought' | 'skipped' | 'leftToServer' | PlanHappening | MediaHappening
/** A number is where the media has got to by itself. */
type Step = number | { [Name in Happening]: [Name, ...Parameters<FilmPlace[Name]>] }[Happening]

/**
 * `media` must be the object that `place` was built with, since the place reads its position from
 * there. Answers of earlier steps are dropped, so a row can check only its last one.
 */
function tell(place: FilmPlace, media: { position: number }, steps: Step[]) {
  let answer: unknown
  for (const step of steps) {
    if (typeof step === 'number') {
      media.position = step
      answer = place.mediaMoved()
    } else {
      const [name, ...values] = step
      // The cast is needed because TypeScript cannot tie `name` to the values that belong to it.
      // The call still goes through `place`, so the method reaches its private fields.
      answer = (place[name] as (...values: unknown[]) => unknown)(...values)
    }
  }
  return answer
}

// Each film has an hour and plays at 100 s; the answer is that of the last step.
test.each<[what: string, steps: Step[], answer: unknown, now: number]>([
  ['it plays', [101], true, 101],
  ['it hardly moves', [100.05], false, 100.05],
  ['the viewer seeks beyond the end', [['sought', 9999, 3600, false], 3599.5], true, 3599.5],
  ['the viewer seeks beyond an end that nobody knows', [['sought', 9999, 0, false], 9999], true, 9999],
  ['the media starts afresh', [['hold'], ['mediaRestarted'], 0], true, 100],
  ['it has found its place again', [['hold'], ['mediaRestarted'], 0, 100, ['mediaFound'], 101], true, 101],
  ['a plan is under way', [['planAsked'], 104], true, 100],
  ['the old media played on until the plan came', [['planAsked'], 104, ['planArrived', 100, 3600, false]], 104, 104],
  [
    'the new media stands at its start and does not play yet',
    [['planAsked'], ['planArrived', 130, 3600, true], ['mediaCame'], 130],
    false,
    130,
  ],
  ['another cut has the scene elsewhere', [['planAsked'], 104, ['planArrived', 130, 3600, true]], 130, 130],
  [
    'the viewer goes elsewhere before the other cut comes',
    [['planAsked'], ['sought', 50, 3600, true], ['planArrived', 130, 3600, true]],
    50,
    50,
  ],
  [
    'the old media plays on after a seek, and a second plan is asked for',
    [['planAsked'], ['sought', 50, 3600, true], ['planAsked'], 104, ['mediaFound'], ['planArrived', 50, 3600, false]],
    50,
    50,
  ],
  [
    'the viewer goes on while the new media loads',
    [['planAsked'], ['planArrived', 100, 3600, false], ['sought', 200, 3600, true], ['mediaCame']],
    200,
    200,
  ],
  ['no plan comes', [['planAsked'], 104, ['oldGoesOn', 3600, false]], undefined, 104],
  ['no plan comes after a seek', [['planAsked'], ['sought', 50, 3600, true], 104, ['oldGoesOn', 3600, false]], 50, 104],
  [
    'no plan comes while the media is still on its way to its place',
    [['hold'], ['mediaRestarted'], 0, ['planAsked'], ['oldGoesOn', 3600, false]],
    100,
    100,
  ],
  ['it jumps over a hole, and hardly moves there', [['jumped', 110], 110.05], false, 110.05],
  [
    'the server says where it stands now, from where a skip counts',
    [['leftToServer'], ['planAsked'], ['skipped', -10], ['planArrived', 3000, 3600, true]],
    2990,
    2990,
  ],
  [
    'nobody has watched on elsewhere, and a skip counts from where it has got to meanwhile',
    [['leftToServer'], ['planAsked'], 104, ['skipped', -10], ['oldGoesOn', 3600, true]],
    94,
    104,
  ],
  [
    'nobody has watched on elsewhere, and a skip counts though its media has not found its place again',
    [['leftToServer'], ['mediaRestarted'], 0, ['planAsked'], ['skipped', 10], ['oldGoesOn', 3600, true]],
    110,
    110,
  ],
  ['a seek first needs a new plan', [['sought', 50, 3600, true], ['planAsked'], 104], true, 50],
])('%s', (_what, steps, answer, now) => {
  const media = { position: 0 }
  const place = new FilmPlace(media)
  place.opened(100)
  // Afterwards the last position seen is 100 and the media tells the place. So 101 counts as
  // movement, while 100.05 stays within the 0.1 s that does not.
  tell(place, media, [['planAsked'], ['planArrived', 100, 3600, false], ['mediaCame'], 100, ['mediaFound']])
  // The steps run before `now` is read, as array entries are evaluated in order.
  expect([tell(place, media, steps), place.now]).toEqual([answer, now])
})

// A start of 0 is a known one, unlike `undefined`: the server's 2400 is then ignored.
test.each([
  ['starts where the server says', undefined, 0, 2400],
  ['counts what was skipped from there', undefined, -10, 2390],
  ['starts where it is told to', 0, 0, 0],
])('a film %s', (_what, startS, skip, start) => {
  const place = new FilmPlace({ position: 0 })
  place.opened(startS)
  place.planAsked()
  // Has to come before the plan arrives, which adds it to the server's start: 2400 - 10 = 2390.
  place.skipped(skip)
  // `startKnown` is read first, because `planArrived` settles the start in every row.
  expect([place.startKnown, place.planArrived(2400, 3600, startS === undefined)]).toEqual([startS !== undefined, start])
  expect(place.startKnown).toBe(true)
})
