import './lite.css'
import { bootInfo } from '#core/app/boot-info.ts'
import { FocusManager } from '#core/tv/manager.ts'
import { watchPresses } from '#core/ui/single-press.ts'
import { ensureAbort } from './abort.ts'
import { inAndroidApp } from './client.ts'
import { busyButton, fill, h, listen } from './dom.ts'
import { keyHandler } from './focus.ts'
import { LiteI18n } from './i18n.ts'
import { loadModule } from './modules.ts'
import { LitePlayer } from './player/player.ts'
import { LiteRouter } from './router.ts'
import { moduleOf } from './routes.ts'
import { startBanners } from './server/banners.ts'
import { startHub } from './server/hub.ts'
import type { LiteContext } from './shell/context.ts'
import { startLiteShell } from './shell/shell.ts'
import { signInGate } from './sign-in.ts'

/* Where the front end for TVs and old browsers starts. */

async function startLite(app: HTMLElement, context: LiteContext, root: string): Promise<void> {
  const { i18n, focus, router } = context
  const player = new LitePlayer(root, focus, i18n.t, router.cover)
  // Before the sign-in, so that the remote reaches a banner's button there too.
  watchPresses()
  listen(window, 'keydown', keyHandler(focus))
  startBanners(i18n, focus, root, () => player.busy())
  // The first screen loads while the server is asked who this is; the shell tells of a failure.
  const first = moduleOf(router.match.route)
  if (first) loadModule(first).catch(() => {})

  await signInGate(app, i18n, root)
  startLiteShell(app, {
    ...context,
    root,
    play: (item_id, position_s) => player.start({ item_id, position_s }),
    onStopped: player.onStopped,
  })
  startHub(root, player)
}

const app = document.getElementById('app')
if (!app) throw new Error('missing #app element')
ensureAbort()

const context = { i18n: new LiteI18n(), router: new LiteRouter(), focus: new FocusManager(), boot: bootInfo }
const page = document.documentElement
Object.assign(page.dataset, { device: 'tv', lite: '' })
page.lang = context.i18n.locale

async function start(app: HTMLElement): Promise<void> {
  let root = location.origin + context.router.href('')
  if (inAndroidApp) {
    try {
      root = await (await loadModule('Native')).start(app, page.lang)
    } catch {
      // The shell's key store may be locked still.
      const { t } = context.i18n
      const again = busyButton(t('screen.retry'), () => start(app))
      const said = h('p', { role: 'alert' }, t('screen.error'))
      fill(app, h('main', { class: 'screen content question' }, said, h('div', { class: 'choices' }, again)))
      return again.focus()
    }
  }
  return startLite(app, context, root)
}

void start(app)
