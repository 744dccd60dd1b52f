import { mkdirSync } from 'node:fs'
import { parseArgs } from 'node:util'
import type { APIRequestContext, Page } from 'playwright-core'
import { type Route, routes } from '../src/core/app/routes.ts'
import { buildApart, DEVICES, LOCALES, openHouse, type Visitor } from './visit.ts'

const { values } = parseArgs({
  options: {
    /** Ids of the route table, such as `home`; all when absent. */
    route: { type: 'string', multiple: true },
    device: { type: 'string', multiple: true },
    locale: { type: 'string', multiple: true },
    /** Who is signed in. */
    as: { type: 'string', default: 'anna@orvan.test' },
    /** The whole page, not only what fits the screen. */
    full: { type: 'boolean', default: false },
    out: { type: 'string', default: 'shots' },
  },
})

const chosen = <Key extends string>(all: Key[], wanted: string[] | undefined, what: string): Key[] => {
  for (const name of wanted ?? []) if (!all.includes(name as Key)) throw new Error(`There is no ${what} "${name}".`)
  return wanted ? all.filter((name) => wanted.includes(name)) : all
}

const devices = chosen(Object.keys(DEVICES) as (keyof typeof DEVICES)[], values.device, 'device')
const locales = chosen(Object.keys(LOCALES) as (keyof typeof LOCALES)[], values.locale, 'locale')
const wanted = chosen(
  routes.map((route) => route.id),
  values.route,
  'route',
)

/** Something real to show on the screens of one title, list or person. */
async function findSamples(request: APIRequestContext): Promise<Record<string, string | undefined>> {
  type Sample = { id?: string; catalog_ref?: string }
  const all = async (path: string): Promise<Sample[]> => {
    const answer = await request.get(`api/v1/${path}`)
    return answer.ok() ? ((await answer.json()).items ?? []) : []
  }
  const first = async (path: string) => (await all(path))[0]
  const libraries = await request.get('api/v1/libraries')
  const { items } = libraries.ok() ? await libraries.json() : { items: [] }
  const inLibrary = async (kind: string, view = 'titles') => {
    const library = items.find((each: { kind: string }) => each.kind === kind)
    return library ? all(`libraries/${library.id}/items?limit=60&view=${view}`) : []
  }
  // Requested titles stand in the listing too, but only the catalogue has a page for them.
  const idIn = async (kind: string, view?: string) =>
    (await inLibrary(kind, view)).find(({ catalog_ref }) => !catalog_ref)?.id
  const film = await idIn('movies')
  return {
    film,
    player: film,
    series: await idIn('series'),
    discoveryTitle: (await inLibrary('series')).find((each) => each.catalog_ref)?.catalog_ref,
    album: await idIn('music', 'albums'),
    artist: await idIn('music', 'artists'),
    collection: (await first('collections?limit=1'))?.id,
    list: (await first('me/lists'))?.id,
  }
}

const LITERAL: Record<string, string> = { action: 'confirm', step: 'account', token: 'sample' }

const pathOf = (route: Route, samples: Record<string, string | undefined>): string =>
  route.path.replace(/:(\w+)/g, (_, name) => samples[route.id] ?? LITERAL[name] ?? 'sample').slice(1)

async function shoot(page: Page, path: string, file: string): Promise<void> {
  await page.goto(path)
  // What goes on loading for longer shows as it is.
  await page.waitForLoadState('networkidle', { timeout: 8000 }).catch(() => {})
  await page.evaluate(() => document.fonts.ready)
  await page.waitForTimeout(300)
  await page.screenshot({ path: file, fullPage: values.full, timeout: 60_000 })
}

const { dist, remove } = await buildApart()
mkdirSync(values.out, { recursive: true })
const house = await openHouse({ dist })
try {
  const visitors: Visitor[] = devices.flatMap((device) => locales.map((locale) => ({ device, locale })))
  let samples: Record<string, string | undefined> | undefined
  const open = async (visitor: Visitor) => ({
    ...visitor,
    member: await house.visit({ ...visitor, as: values.as }),
    guest: await house.visit(visitor),
  })
  const pages = await Promise.all(visitors.map(open))
  for (const route of routes.filter(({ id }) => wanted.includes(id))) {
    house.control.set({ setup_completed: !route.id.startsWith('setup') })
    await Promise.all(
      pages.map(async ({ member, guest, device, locale }) => {
        samples ??= await findSamples(member.context().request)
        const page = route.access ? guest : member
        await shoot(page, pathOf(route, samples), `${values.out}/${route.id}-${device}-${locale}.png`)
      }),
    )
    console.log(route.id)
  }
} finally {
  await house.close()
  await remove()
}
