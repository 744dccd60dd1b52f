import { mount } from 'svelte'
import { i18n } from '../i18n/i18n.svelte.ts'
import { shellKind } from '../platform/native-shell.ts'
import { screenLoader } from '../shell/screens.ts'
import { focusReady } from '../tv/ready.ts'
import '../ui/base.css'
import { bootInfo } from '../app/boot-info.ts'
import { router } from '../app/router.svelte.ts'
import { seedProbes } from '../app/server.ts'
import AppRoot from './AppRoot.svelte'
import { bootStep, showBootFailure } from './boot-failure.ts'

const probes = bootInfo?.probes
const isPublic = router.route.id === 'public'

if (!isPublic && !shellKind) {
  seedProbes(['/setup', '/me', '/profiles'], probes)
  if (bootInfo) delete bootInfo.probes
}

/** Starts the application on the page's mount point. */
export async function start(): Promise<void> {
  const target = document.getElementById('app')
  if (!target) throw new Error('missing #app element')
  if (probes) {
    // A signed-in start most likely opens the home screen.
    screenLoader('home')().catch(() => {})
    i18n.ensure('home').catch(() => {})
  }
  const ready = await bootStep(async () => {
    // Without its focus engine nothing on a TV can be reached.
    const [texts] = await Promise.all([i18n.ready(), focusReady])
    return texts
  })
  if (!ready) return showBootFailure(target, () => location.reload())
  target.replaceChildren()
  mount(AppRoot, { target, props: { early: probes !== undefined } })
}
