import './module.css'
import type { ScreenHost } from '../host.ts'
import { addModuleStyles } from '../module-styles.ts'
import { createScope } from '../scope.ts'
import type { Shelf } from './downloads/folders.ts'
import { openDownloads } from './downloads/open.ts'
import { downloadsScreen } from './downloads/screen.ts'
import { nativePlatform } from './platform.ts'
import { isLeaving, nativeSettings } from './settings.ts'
import type { Bearer } from './start/bearer.ts'
import { start } from './start/start.ts'
import { nativeText } from './texts.ts'

const styled = addModuleStyles()

let signed: Bearer | undefined
let shelf: Promise<Shelf> | undefined

/** Opened at the first showing and kept for the page; a failure is not kept. */
function shelfFor(host: ScreenHost): Promise<Shelf> {
  if (!shelf) {
    shelf = openDownloads(nativePlatform(), host)
    shelf.catch(() => {
      shelf = undefined
    })
  }
  return shelf
}

window.OrvanNative = {
  isLeaving,
  imageGrant: () => signed?.imageGrant(),
  freshen: async () => signed?.freshen(),
  async start(app, locale) {
    await styled
    const { root, bearer } = await start(app, nativeText(locale))
    signed = bearer
    return root
  },
  render(main, routeId, _params, host) {
    const { own, live, end } = createScope()
    const ctx = { main, host, text: nativeText(document.documentElement.lang), own, live }
    if (routeId === 'settings') nativeSettings(ctx, nativePlatform())
    else void downloadsScreen(ctx, shelfFor(host))
    return end
  },
}
