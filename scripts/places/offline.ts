/*
 * Lists the screens for taking titles along, from the sheets that set up a download to the shelf
 * that is seen without a network. `downloads` fills the server with jobs, and the places that need
 * them name it in `after`, so that `goTo` visits it first unless it has been there. Buttons and
 * headings are found by patterns that hold the English and the Russian text.
 */
import type { Page } from 'playwright-core'
import type { Place } from './place.ts'

const DANIEL = 'daniel@orvan.test'
const SERIES = '/series/atlas-of-the-deep'

const press = (page: Page, name: RegExp) => page.getByRole('button', { name }).first().click()

/** Opens a sheet, and waits for its choices. */
const sheet = (name: RegExp) => async (page: Page) => {
  await press(page, name)
  await page.getByRole('radio').first().waitFor()
}

async function asFile(page: Page) {
  // Opens the title's menu, whose entry the next line presses. The last step takes the second
  // choice of the sheet, as `nth` counts from zero.
  await press(page, /^(Actions for|Действия для) .*Last Man In/)
  await press(page, /^(Download as file|Скачать файлом)$/)
  await page.getByRole('radio').nth(1).click()
}

const scrollTo = (name: RegExp) => (page: Page) =>
  page.getByRole('heading', { name }).evaluate((heading) => heading.scrollIntoView())

/** Nobody can work the system's picker, so it answers a folder of the browser's private file system. */
const PICKER = `window.showDirectoryPicker = async () =>
  (await navigator.storage.getDirectory()).getDirectoryHandle('stick', { create: true })`

async function exported(page: Page) {
  // Has to run on the loaded page and before the button is pressed: a new document would bring the
  // browser's own picker back.
  await page.evaluate(PICKER)
  await press(page, /^(Export to folder|Экспорт в папку)$/)
  await page.getByText(/\d+ items exported|Экспортировано \d+/).waitFor()
}

/**
 * Stands apart from the list because later places refer to it in `after`.
 */
const downloads: Place = {
  name: 'downloads',
  lively: true,
  async at({ ask, house: { control } }) {
    control.setOffline({ prepare_ms: 0 })
    // These two are held before anything is asked for, and they are the two that `open` counts in
    // the end.
    control.holdJobs({ item_id: 'nosferatu', state: 'preparing' })
    control.holdJobs({ item_id: 'metropolis', state: 'failed' })
    const { rows } = await ask('/me/home')
    // The home rows must include one of new music with an item in it, or this throws.
    const album = rows.find(({ kind }: { kind: string }) => kind === 'new_music').items[0].item.id
    await ask('/offline/downloads', 'POST', { item_id: album, preset: 'audio_standard' })
    const rule = { keep: '1', preset: 'data_saver', wifi_only: false, delete_watched: true }
    await ask('/offline/rules/greyfriars-lane', 'PUT', rule)
    for (const item_id of ['a-cure-for-echoes', 'metropolis', 'nosferatu']) {
      await ask('/offline/downloads', 'POST', { item_id, preset: 'data_saver' })
    }
    return '/trip'
  },
  async open(page) {
    await page.getByRole('link', { name: /A Cure for Echoes/ }).waitFor()
    // Lasts until exactly two items are not ready, the one held at `preparing` and the one at
    // `failed`. While a third is still being prepared the count is 3 and the wait goes on. The
    // link awaited above shows that the list is there at all.
    await page.waitForFunction(() => document.querySelectorAll('li[data-state]:not([data-state=ready])').length === 2)
  },
}

/** The last ones take the network away, so nothing may follow them. */
export const offline: Place[] = [
  { name: 'empty', at: '/trip', as: 'marta@orvan.test' },
  { name: 'presets', at: SERIES, as: DANIEL, open: sheet(/^(Download|Скачать) .*Last Man In/) },
  { name: 'rule', at: SERIES, as: DANIEL, open: sheet(/^(Set up|Настроить) /) },
  { name: 'as-file', at: SERIES, as: DANIEL, open: asFile },
  { name: 'planner', at: '/trip', as: DANIEL, open: sheet(/^(Pack for a trip|Собрать в дорогу)$/) },
  {
    name: 'file',
    at: '/trip?file=01JB8ZK3M5N7P9Q2R4S6T8V0WX',
    // The file's state is a paragraph in a dialog that the address itself opens, so there is
    // nothing to press.
    open: (page) => page.locator('dialog p[role=status]').waitFor(),
  },
  { name: 'file-failed', at: '/trip', open: (page) => press(page, /^(Retry|Повторить) /) },
  { name: 'file-history', at: '/trip', as: DANIEL, open: scrollTo(/^(Files for download|Файлы для скачивания)$/) },
  {
    name: 'file-audit',
    at: '/sharing',
    open: (page) => press(page, /^(File downloads|Скачивание файлов)$/),
  },
  downloads,
  { name: 'exported', lively: true, at: '/trip', open: exported, after: [downloads] },
  {
    name: 'kept',
    lively: true,
    at: '/trip',
    open: scrollTo(/^(Kept for the road|Держим в дороге)$/),
    after: [downloads],
  },
  { name: 'shelf', at: '/home', open: toShelf, after: [downloads] },
  {
    name: 'shelf-album',
    at: '/home',
    async open(page) {
      // The card is pressed only once the network is gone, so the album has to open from what the
      // browser keeps.
      await toShelf(page)
      await page.getByTestId('offline-album-card').click()
    },
    after: [downloads],
  },
]

/**
 * Used in the list above, which works because a function declaration is hoisted; a `const` down
 * here would not be set yet.
 */
async function toShelf(page: Page) {
  // Resolves once a service worker is active. Without this the network could go before there is a
  // worker to answer in its place.
  await page.evaluate(() => navigator.serviceWorker.ready)
  // Holds for the whole browser context, so it also cuts off whatever this account visits later.
  await page.context().setOffline(true)
  await page.getByTestId('offline-album-card').waitFor()
}
