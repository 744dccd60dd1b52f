/*
 * These tests pin the pure rules behind cleanup views, saved rules, title selection and the
 * history chart. Views and rules share one set of parameters, of which a request may carry just
 * its own. The selection tests feed the map returned by one step into the next, as the functions
 * do not change the map they are given.
 */
import { describe, expect, test } from 'vitest'
import { chartBars } from './panels/chart.ts'
import { clampGraceDays, ruleFromView, ruleUpdateBody } from './panels/rule-bodies.ts'
import { pruneSelection, selectionItems, selectionSummary, toggleSeasonPick, toggleTitle } from './selection.ts'
import { candidate } from './testing.ts'
import { clampDays, clampViewParam, viewQuery } from './views.ts'

/**
 * All three parameters are filled in, so one that does not belong to the tested view would show up
 * in the result.
 */
const params = { months: 24, days: 30, rating: 6.5 }

test('a view and its rule send only their own parameter', () => {
  expect(viewQuery('watched_by_all', params, 'title', false)).toEqual({ sort: 'title' })
  expect(viewQuery('low_rating', params, 'size', true)).toEqual({ sort: 'size', rating: 6.5, include_protected: true })
  const body = ruleFromView(' Old ', 'not_watched', params, 'daily', 14)
  expect(body).toEqual({
    name: 'Old',
    view: 'not_watched',
    months: 24,
    schedule: 'daily',
    grace_days: 14,
    enabled: true,
  })
  // The strict comparison also fails on keys that are present but undefined, so `days` and
  // `rating` must be absent, as must `id` and `last_run_at`.
  expect(ruleUpdateBody({ ...body, id: 'r', last_run_at: 'then' }, { enabled: false })).toStrictEqual({
    ...body,
    enabled: false,
  })
})

test('typed numbers become valid ones', () => {
  // Ratings land on half steps from 0 to 10: 7.25 lies midway and goes up to 7.5, while NaN falls
  // back to 5.
  expect([7.3, 7.2, 7.25, 11, -1, Number.NaN].map((n) => clampViewParam('rating', n))).toEqual([7.5, 7, 7.5, 10, 0, 5])
  expect([0, 2.5, 400, Number.NaN].map(clampDays)).toEqual([1, 3, 365, 7])
  // 0 and NaN are falsy and take the default of 14, but -3 is truthy, reaches the day clamp and
  // ends at 1.
  expect([0, -3, 500, Number.NaN].map(clampGraceDays)).toEqual([14, 1, 365, 14])
})

describe('the selection', () => {
  const series = candidate('s', { kind: 'series', finished_seasons: [3, 0] })
  const [film, guarded] = [candidate('f'), candidate('g', { protected: true, bytes: 20 })]

  test('a series is picked by season only in that view, and goes with its last season', () => {
    expect(toggleTitle(new Map(), 'low_rating', series, false).get('s')).toBeNull()
    let selection = toggleTitle(new Map(), 'seasons_finished', series, false)
    expect(selection.get('s')).toEqual([3, 0])
    selection = toggleSeasonPick(selection, series, 3, false)
    expect(selectionItems([series], selection)).toEqual([{ item_id: 's', seasons: [0] }])
    expect(toggleSeasonPick(selection, series, 0, false).size).toBe(0)
  })

  test('a protected title needs the override, to get in and to stay', () => {
    expect(toggleTitle(new Map(), 'low_rating', guarded, false).size).toBe(0)
    const guardedSeries = { ...series, protected: true }
    expect([false, true].map((on) => toggleSeasonPick(new Map(), guardedSeries, 3, on).size)).toEqual([0, 1])
    const selection = toggleTitle(new Map([['f', null]]), 'low_rating', guarded, true)
    // The items follow the order of the list, not the order in which the titles were picked.
    expect(selectionItems([guarded, film], selection)).toEqual([{ item_id: 'g' }, { item_id: 'f' }])
    expect([...pruneSelection(selection, [film, guarded], false).keys()]).toEqual(['f'])
  })

  test('seasons that the list no longer offers go, and the title never becomes whole', () => {
    const prune = (seasons: number[]) => [...pruneSelection(new Map([['s', seasons]]), [series], false)]
    expect(prune([0, 2])).toEqual([['s', [0]]])
    expect(prune([2])).toEqual([])
  })

  test('the summary adds only whole titles of the list', () => {
    const selection = new Map(Object.entries({ s: [3], f: null, g: null, gone: null }))
    // The season pick of `s` counts as partial without adding bytes, and `gone` is ignored because
    // the list lacks it.
    expect(selectionSummary([series, film, guarded], selection)).toEqual({
      count: 3,
      bytes: 30,
      partial: 1,
      protectedCount: 1,
    })
  })
})

test('the chart orders its days and keeps the smallest one in sight', () => {
  const days = Object.entries({ c: 0, a: 2 ** 30, b: 1 }).map(([day, freed_bytes]) => ({ day, freed_bytes }))
  // Three days share 360 units, so each slot is 120 wide with a gap of 2. One byte beside 2 ** 30
  // would round to nothing and is raised to a height of 1.
  expect(chartBars(days, 360, 72).map(({ day, x, y, width, height }) => [day, x, y, width, height])).toEqual([
    ['a', 1, 0, 118, 72],
    ['b', 121, 71, 118, 1],
    ['c', 241, 72, 118, 0],
  ])
})
