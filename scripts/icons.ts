import { readFileSync, writeFileSync } from 'node:fs'
import { markPath } from '#core/ui/mark.ts'
import { launchChromium } from './chromium.ts'

/** Draws the icons of public/icons/ from the product's mark; run it again when the mark changes. */

const FOLDER = new URL('../public/icons/', import.meta.url)
const tokens = readFileSync(new URL('../src/core/ui/tokens.css', import.meta.url), 'utf8')
const colour = (name: string) => new RegExp(`--${name}: (#[0-9a-f]+)`).exec(tokens)?.[1] ?? ''

/** `share` is the mark's part of the width, `radius` that of the tile's corners. */
const svg = (share: number, radius: number, colours = { ground: colour('ground'), mark: colour('acc') }) => {
  const scale = (512 * share) / 24
  const inset = (512 - 512 * share) / 2
  const tile = colours.ground && `<rect width="512" height="512" rx="${512 * radius}" fill="${colours.ground}"/>`
  return `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 512 512">${tile}<path transform="translate(${inset} ${inset}) scale(${scale})" fill="${colours.mark}" fill-rule="evenodd" d="${markPath}"/></svg>`
}

const tile = svg(0.62, 0.22)
// Launchers cut these to a shape of their own: the mark stays within the inner circle.
const maskable = svg(0.5, 0)
const monochrome = svg(0.62, 0, { ground: '', mark: '#fff' })

writeFileSync(new URL('orvan.svg', FOLDER), `${tile}\n`)

const browser = await launchChromium()
const page = await browser.newPage()
for (const [name, drawing, size] of [
  ['orvan-192', tile, 192],
  ['orvan-512', tile, 512],
  ['maskable-192', maskable, 192],
  ['maskable-512', maskable, 512],
  ['monochrome-512', monochrome, 512],
] as const) {
  await page.setViewportSize({ width: size, height: size })
  await page.setContent(`<style>body{margin:0}svg{display:block;width:100vw}</style>${drawing}`)
  await page.screenshot({ path: new URL(`${name}.png`, FOLDER).pathname, omitBackground: true })
}
await browser.close()
