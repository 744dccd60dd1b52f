/*
 * Runs both key lookups over pairs of key name and key code. A name found in the table decides;
 * with an unknown name such as 'Unidentified' or 'Pause' the code does, and otherwise the result
 * is undefined.
 */
import { expect, test } from 'vitest'
import { mediaKeyAction, tvKeyAction } from './keys.ts'

test.each([
  ['ArrowLeft', 0, 'left'],
  ['Unidentified', 38, 'up'],
  ['XF86Back', 10009, 'back'],
  ['Unidentified', 461, 'back'],
  ['GoBack', 0, 'back'],
  ['Enter', 13, 'select'],
  ['a', 65, undefined],
])('remote key %s (%i) means %s', (key, keyCode, action) => {
  expect(tvKeyAction({ key, keyCode })).toBe(action)
})

test.each([
  ['MediaPlayPause', 0, 'toggle'],
  ['Unidentified', 10252, 'toggle'],
  ['Unidentified', 415, 'play'],
  ['Pause', 19, 'pause'],
  ['MediaStop', 0, 'stop'],
  ['Enter', 13, undefined],
])('media key %s (%i) means %s', (key, keyCode, action) => {
  expect(mediaKeyAction({ key, keyCode })).toBe(action)
})
