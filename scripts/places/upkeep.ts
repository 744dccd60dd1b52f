/*
 * Brings the clean-up screen of the console into its various states, and adds a few places of the
 * libraries tab. The helpers build on each other: `openSheet` ticks titles through `pickTitles`
 * before it presses a button of the selection's bar, and `schedule` and the dry run continue in
 * the dialog that this opens. Buttons are found by position, counted from zero, so a new button in
 * a bar or fieldset shifts the numbers used in the table.
 */
import type { Page } from 'playwright-core'
import type { Place } from './place.ts'

const at = '/admin/cleanup'

const chooseView = (page: Page, place: number) =>
  page.locator('[data-tab] section fieldset').first().getByRole('button').nth(place).click()

async function pickTitles(page: Page): Promise<void> {
  // Ticking waits until a part of the page says that it is no longer busy, so that the boxes
  // belong to the loaded list.
  await page.locator('[aria-busy="false"]').waitFor()
  for (const place of [0, 1]) await page.getByRole('checkbox').nth(place).check()
  // A tab that is half behind the bar at the top counts as too small.
  await page.evaluate(() => scrollTo(0, 0))
}

/** By its place in the selection's bar. */
async function openSheet(page: Page, place: number): Promise<void> {
  await pickTitles(page)
  await page.locator('section section[aria-label]').getByRole('button').nth(place).click()
  await page.locator('dialog ul').first().waitFor()
}

async function dryRun(page: Page): Promise<void> {
  await page.getByRole('dialog').getByRole('checkbox').check()
  await page.locator('dialog .actions').last().getByRole('button').first().click()
}

async function saveRule(page: Page): Promise<void> {
  // The length limit singles out the name field in any language. Filling it also focuses it, which
  // is why Enter then reaches the form.
  await page.locator('form input[maxlength="80"]').fill('Seen by all')
  await page.keyboard.press('Enter')
  await page.locator('button.danger').last().scrollIntoViewIfNeeded()
}

async function schedule(page: Page): Promise<void> {
  await openSheet(page, 1)
  await page.locator('dialog .actions').last().getByRole('button').first().click()
  // The place is the screen after the dialog, so it waits until that is gone from the document.
  await page.locator('dialog').waitFor({ state: 'detached' })
}

export const upkeep: Place[] = [
  { name: 'cleanup', at },
  { name: 'cleanup-months', at, open: (page) => chooseView(page, 1) },
  { name: 'cleanup-seasons', at, open: (page) => chooseView(page, 5).then(() => pickTitles(page)) },
  { name: 'cleanup-schedule', at, open: (page) => openSheet(page, 1) },
  { name: 'cleanup-replace', at, open: (page) => openSheet(page, 2).then(() => dryRun(page)) },
  { name: 'cleanup-delete', at, open: (page) => openSheet(page, 4) },
  { name: 'cleanup-scheduled', at, open: schedule },
  { name: 'cleanup-rule', at, open: saveRule },
  { name: 'cleanup-steps', at, open: (page) => page.locator('[data-tab] [aria-expanded]').nth(1).click() },
  { name: 'folders', at: '/admin?tab=libraries' },
  { name: 'versions', at: '/admin?tab=libraries&view=versions' },
  {
    name: 'versions-saved',
    at: '/admin?tab=libraries&view=versions',
    open: (page) => page.locator('main [type=submit]').last().click(),
  },
]
