/*
 * Runs `recoverNavigation` against data addresses and one dead address, and checks both the module
 * it answers and the style links it leaves in the head. Those links carry `data-retry-for`, by
 * which `recovered` finds them.
 */
import { afterEach, expect, it } from 'vitest'
import { recoverNavigation } from './recovery.ts'

const GOOD = 'data:text/css,.piece{}'
const BROKEN = 'http://localhost:1/piece.css'

/** Ends in a comment, which swallows the marker of the attempt. */
const MODULE = 'data:text/javascript,export%20default%20"whole";export%20const%20t="part"//'

function hint(data: Record<string, string>): HTMLLinkElement {
  const link = document.createElement('link')
  link.rel = 'orvan-nav'
  link.href = MODULE
  Object.assign(link.dataset, data)
  return link
}

const recovered = () => [...document.querySelectorAll<HTMLLinkElement>('link[data-retry-for]')]

// Sheets left in the head would be taken for already recovered ones by the next test.
afterEach(() => {
  for (const link of document.querySelectorAll('link[rel="stylesheet"]')) link.remove()
})

it('answers the module, or the export that stands for the piece', async () => {
  expect(await recoverNavigation(hint({}), 1)).toMatchObject({ default: 'whole' })
  expect(await recoverNavigation(hint({ export: 't' }), 1)).toEqual({ default: 'part' })
  expect(recovered()).toEqual([])
})

it('puts a fresh style sheet in the place of the old one', async () => {
  const old = document.createElement('link')
  old.rel = 'stylesheet'
  old.href = GOOD
  const later = document.createElement('link')
  later.rel = 'stylesheet'
  document.head.append(old, later)

  await recoverNavigation(hint({ css: GOOD }), 3)
  // The new link goes in right after the old one, which leaves once the new one has loaded; so it
  // ends up directly before `later`.
  expect(recovered()).toEqual([later.previousElementSibling])
  expect(old.isConnected).toBe(false)
})

it('fails with the address of a sheet that stays broken and keeps the others for the next attempt', async () => {
  await expect(recoverNavigation(hint({ css: `${GOOD} ${BROKEN}` }), 1)).rejects.toThrow(BROKEN)
  // The rejection comes with the first failure, when the good sheet may still be on its way, hence
  // the poll.
  await expect.poll(() => recovered().map((link) => link.dataset.retryFor)).toEqual([GOOD])
  const [kept] = recovered()
  await recoverNavigation(hint({ css: GOOD }), 2)
  expect(recovered()).toEqual([kept])
})
