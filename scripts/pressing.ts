import { setTimeout as wait } from 'node:timers/promises'
import type { Browser, Page, Request } from 'playwright-core'
import { launchChromium } from './chromium.ts'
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

/** A button that is not there by then does not come any more. */
const PATIENCE_MS = 8000

/** Some settings are saved a moment after they were changed. */
const SAVE_MS = 500

/** By then also what a press leads to by itself has come: a track that plays prepares the next one. */
const FOLLOW_MS = 3000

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
      // The choices of a group are alike, and so are the rows of a list, whatever they are about.
      const chosen = button.ariaPressed ?? button.ariaChecked
      const group = chosen && button.closest('fieldset')?.querySelector('legend')?.textContent
      const subjects = [...(button.closest('li, tr')?.querySelectorAll(':not(button, :has(*))') ?? [])]
        .map(({ textContent }) => textContent.trim())
        .filter((text) => text.length > 2 && text !== name)
      const about = subjects.reduce((rest, text) => rest.replaceAll(text, '#'), name)
      const kind = (group ? `${group}: ${chosen}` : `${under}: ${about}`).replace(/“.*”|\d+/g, '#')
      return usable ? [{ at, name, kind, fast: !!button.closest('[data-fast]') }] : []
    })
  })

type Button = Awaited<ReturnType<typeof buttonsOf>>[number]

async function pressTwice(page: Page, target: string, device: PressOptions['device']): Promise<void> {
  const button = page.locator(target)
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
  let browser: Browser | undefined
  let house: House | undefined
  let way: ReturnType<typeof tour> | undefined

  async function goTo(place: Place) {
    if (!browser?.isConnected()) browser = await launchChromium()
    house ??= await openHouse({ dist }, browser)
    way ??= tour(house, { device })
    const arrived = await way.goTo(place)
    // On a busy machine a screen that has arrived may still have to run, and only then asks for what it shows.
    await arrived.page.evaluate(() => new Promise((done) => requestIdleCallback(done, { timeout: 2000 })))
    await atRest(arrived.page)
    return arrived
  }
  async function startAfresh() {
    await house?.close()
    house = way = undefined
  }

  /** What comes late moves the others from their places. */
  async function findButton(place: Place, { kind }: Button) {
    const { page } = await goTo(place)
    for (const latest = Date.now() + PATIENCE_MS; Date.now() < latest; await wait(100)) {
      const found = (await buttonsOf(page)).find((each) => each.kind === kind)
      if (found) return { page, target: `[data-at="${found.at}"]` }
    }
    throw new Error('it is not there again')
  }

  /** Some places and buttons are there only once on a server. */
  const goToButton = (place: Place, button: Button) =>
    findButton(place, button).catch(async () => {
      await startAfresh()
      return findButton(place, button)
    })

  /** Answers what the press has changed. */
  async function press(place: Place, button: Button, twice: boolean, pause: number): Promise<Set<string>> {
    const { page, target } = await goToButton(place, button)
    const changes = new Set<string>()
    const note = (request: Request) => {
      const { pathname } = new URL(request.url())
      // Every start tells the server what the device can play.
      if (!['GET', 'HEAD'].includes(request.method()) && !pathname.endsWith('/capabilities'))
        changes.add(`${request.method()} ${pathname}`)
    }
    const complain = (error: Error) => report(place.name, button.name, `throws: ${error.message}`)
    let isElsewhere = false
    const leave = () => {
      isElsewhere = true
    }
    page.on('request', note).on('pageerror', complain).on('domcontentloaded', leave)
    if (twice) await pressTwice(page, target, device)
    else {
      await page.locator(target).focus()
      await page.keyboard.press('Enter')
    }
    await wait(pause)
    await atRest(page)
    // A control that still works has it back afterwards, and a page of its own begins anew.
    const hasFallen = (selector: string) =>
      document.activeElement === document.body && !document.querySelector(selector)?.matches(':disabled')
    let isLost = !twice
    for (let tries = 0; isLost && tries < 10; tries++) {
      await wait(tries && 200)
      isLost = !isElsewhere && (await page.evaluate(hasFallen, target).catch(() => false))
    }
    if (isLost) report(place.name, button.name, 'leaves the focus on the page')
    page.off('request', note).off('pageerror', complain).off('domcontentloaded', leave)
    if (changes.size > 0) await startAfresh()
    return changes
  }

  /** Answers what only the second press has changed, and should not have. */
  async function compare(place: Place, button: Button, pause = SAVE_MS): Promise<Set<string> | undefined> {
    const once = await press(place, button, false, pause)
    // Two presses are two steps.
    if (button.fast) return
    const twice = await press(place, button, true, pause)
    // Ids differ from server to server, so the changes are counted.
    return twice.size > once.size ? twice : undefined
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
        const more = (await compare(here, button)) && (await compare(here, button, FOLLOW_MS))
        if (more) report(here.name, button.name, `pressed twice, does ${[...more].join(', ')}`)
      })
    }
    walked(here.name)
  }
  await house?.close()
  await browser?.close()
}
