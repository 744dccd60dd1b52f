import { readdirSync, readFileSync } from 'node:fs'
import axe from 'axe-core'
import type { Page } from 'playwright-core'

const WCAG = ['wcag2a', 'wcag2aa', 'wcag21a', 'wcag21aa', 'wcag22aa']

const beginning = (key: string) => key.slice(0, key.indexOf('.'))
const beginnings = new Set(
  readdirSync('src/catalogues').flatMap((name) =>
    Object.keys(JSON.parse(readFileSync(`src/catalogues/${name}/en.json`, 'utf8'))).map(beginning),
  ),
)

/** The keys that a text shows in place of words. One that was forgotten is in no catalogue, but begins like others. */
export const rawKeys = (text: string): string[] =>
  (text.match(/\w+(\.\w+)+/g) ?? []).filter((word) => beginnings.has(beginning(word)))

/** What is wrong with a page, as far as a machine can tell. */
export async function faultsOf(page: Page): Promise<string[]> {
  const { text, excess } = await page.evaluate(() => ({
    text: [document.title, document.body.innerText]
      .concat([...document.querySelectorAll('[aria-label]')].map((each) => each.ariaLabel ?? ''))
      .join(' '),
    excess: document.documentElement.scrollWidth - document.documentElement.clientWidth,
  }))
  await page.evaluate(axe.source)
  const { violations } = await page.evaluate<axe.AxeResults>(
    `axe.run(${JSON.stringify({ runOnly: WCAG, resultTypes: ['violations'], iframes: false })})`,
  )
  return [
    ...rawKeys(text).map((key) => `raw key ${key}`),
    ...(excess > 0 ? [`${excess} px wider than the screen`] : []),
    ...violations.map(
      ({ id, nodes }) =>
        `${id}: ${nodes
          .slice(0, 3)
          .map(({ html }) => html.slice(0, 160))
          .join(' ')}`,
    ),
  ]
}
