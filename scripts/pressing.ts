import { setTimeout as wait } from 'node:timers/promises'
import type { Page, Request } from 'playwright-core'
import { atRest, type Place, tour } from './places/place.ts'
import { type House, openHouse, type Visitor } from './visit.ts'

export interface PressOptions {
  dist: string
  device: NonNullable<Visitor['device']>
  /** How many places are walked at once. */
  workers: number
  /** Told of everything that a press must not do. */
  report: (place: string, button: string, what: string) => void
  /** Told of each place that is through. */
  walked: (place: string) => void
}

/** What is not there by then cannot be pressed; with the usual time-out a few such buttons take longer than all others. */
const PATIENCE_MS = 8000

/** Between the two halves of a double click, or two impatient presses of OK. */
const PAUSE_MS = 180

/** What can be pressed in the uppermost dialog, else on the screen. Each is marked with its place. */
const buttonsOf = (page: Page) =>
  page.evaluate(() => {
    const scope =
      [...document.querySelectorAll('dialog[open]')].at(-1) ?? document.querySelector('main') ?? document.body
    return [...scope.querySelectorAll<HTMLButtonElement>('button, [role="button"]')].flatMap((button, at) => {
      button.dataset.at = `${at}`
      const name = (button.ariaLabel || button.innerText).trim().replace(/\s+/g, ' ').slice(0, 60)
      const usable = !button.disabled && button.ariaDisabled !== 'true' && button.checkVisibility()
      const under = button.closest('dialog, section, form')?.querySelector('h1, h2, h3, legend')?.textContent ?? ''
      // The choices of a group are alike, and so are the rows of a list.
      const chosen = button.ariaPressed ?? button.ariaChecked
      const group = chosen && button.closest('fieldset')?.querySelector('legend')?.textContent
      const kind = (group ? `${group}: ${chosen}` : `${under}: ${name}`).replace(/“.*”|\d+/g, '#')
      return usable ? [{ at, name, kind }] : []
    })
  })

type Button = Awaited<ReturnType<typeof buttonsOf>>[number]

async function pressTwice(page: Page, at: number, device: PressOptions['device']): Promise<void> {
  const button = page.locator(`[data-at="${at}"]`)
  if (device === 'tv') {
    await button.focus()
    // Whoever waits for a busy page presses so late that it is meant.
    const press = () => [page.keyboard.down('Enter'), page.keyboard.up('Enter')]
    const first = press()
    await wait(PAUSE_MS)
    await Promise.all([...first, ...press()])
    return
  }
  await button.scrollIntoViewIfNeeded()
  const box = await button.boundingBox()
  if (!box) return
  const [x, y] = [box.x + box.width / 2, box.y + box.height / 2]
  if (device === 'phone') {
    await page.touchscreen.tap(x, y)
    await page.waitForTimeout(PAUSE_MS)
    return page.touchscreen.tap(x, y)
  }
  await page.mouse.click(x, y)
  await page.waitForTimeout(PAUSE_MS)
  await page.mouse.down({ clickCount: 2 })
  await page.mouse.up({ clickCount: 2 })
}

/**
 * Presses every button of the places once by key and twice in a row, each time on a server that knows of no other
 * press, and reports an error of the page, a focus on its body, and a change that only the second press made.
 */
export async function pressEverything(places: Place[], { workers, ...options }: PressOptions): Promise<void> {
  const left = [...places]
  const pressed = new Set<string>()
  await Promise.all(Array.from({ length: workers }, () => walk(left, pressed, options)))
}

/** Takes place after place from those that are left, and leaves out what another walk has pressed. */
async function walk(
  left: Place[],
  pressed: Set<string>,
  { dist, device, report, walked }: Omit<PressOptions, 'workers'>,
): Promise<void> {
  let house: House | undefined
  let way: ReturnType<typeof tour> | undefined

  async function goTo(place: Place) {
    house ??= await openHouse({ dist })
    way ??= tour(house, { device })
    const arrived = await way.goTo(place)
    arrived.page.setDefaultTimeout(PATIENCE_MS)
    // On a busy machine a screen that has arrived may still have to run, and only then asks for what it shows.
    await arrived.page.evaluate(() => new Promise((done) => requestIdleCallback(done)))
    await atRest(arrived.page)
    return arrived
  }
  async function startAfresh() {
    await house?.close()
    house = way = undefined
  }

  /** Answers what the press has changed. */
  async function press(place: Place, wanted: Button, twice: boolean, isLast = false): Promise<Set<string>> {
    const { page } = await goTo(place)
    const changes = new Set<string>()
    const { name, kind } = wanted
    // What comes late, or is offered only once, moves the others from their places.
    const find = async () => (await buttonsOf(page)).find((each) => each.kind === kind)
    let button = await find()
    for (const start = Date.now(); !button; button = await find()) {
      if (Date.now() - start > PATIENCE_MS) {
        if (isLast) throw new Error('it is not there again')
        await startAfresh()
        return press(place, wanted, twice, true)
      }
      await wait(100)
    }
    const { at } = button
    const note = (request: Request) => {
      const { pathname } = new URL(request.url())
      // Every start tells the server what the device can play.
      if (!['GET', 'HEAD'].includes(request.method()) && !pathname.endsWith('/capabilities'))
        changes.add(`${request.method()} ${pathname}`)
    }
    const complain = (error: Error) => report(place.name, name, `throws: ${error.message}`)
    page.on('request', note).on('pageerror', complain)
    if (twice) await pressTwice(page, at, device)
    else {
      await page.locator(`[data-at="${at}"]`).focus()
      await page.keyboard.press('Enter')
    }
    await atRest(page)
    // A control that still works has it back afterwards.
    const isLost = (pressed: string) =>
      document.activeElement === document.body && !document.querySelector(pressed)?.matches(':disabled')
    if (!twice && (await page.evaluate(isLost, `[data-at="${at}"]`)))
      report(place.name, name, 'leaves the focus on the page')
    page.off('request', note).off('pageerror', complain)
    if (changes.size > 0) await startAfresh()
    return changes
  }

  /** The server may have had enough of the same visitor, and then another gets a second try. */
  const insist = <Answer>({ name }: Place, button: string, task: () => Promise<Answer>) =>
    task()
      .catch(() => startAfresh().then(task))
      .catch((error) => {
        report(name, button, `could not be tried: ${`${error}`.split('\n')[0]}`)
        return startAfresh()
      })

  for (let place = left.shift(); place; place = left.shift()) {
    const here = place
    const buttons = await insist(here, '', async () => buttonsOf((await goTo(here)).page))
    for (const button of buttons ?? []) {
      // What stands around the places of a feature is the same at each.
      if (pressed.has(button.kind)) continue
      pressed.add(button.kind)
      await insist(here, button.name, async () => {
        const once = await press(here, button, false)
        const twice = await press(here, button, true)
        // Ids differ from server to server, so the changes are counted.
        if (twice.size > once.size) report(here.name, button.name, `pressed twice, does ${[...twice].join(', ')}`)
      })
    }
    walked(here.name)
  }
  await house?.close()
}
