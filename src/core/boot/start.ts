import { mount } from 'svelte'
import { bootInfo } from '../app/boot-info.ts'
import { router } from '../app/router.svelte.ts'
import { seedProbes } from '../app/server.ts'
import { i18n } from '../i18n/i18n.svelte.ts'
import { shellKind } from '../platform/native-shell.ts'
import { features } from '../shell/features.ts'
import { screenLoader } from '../shell/screens.ts'
import { focusReady } from '../tv/ready.ts'
import { watchFocus } from '../ui/lost-focus.ts'
import { watchPresses } from '../ui/single-press.ts'
import { watchFiles } from '../updates/missed-files.ts'
import AppRoot from './AppRoot.svelte'
import { bootStep, showBootFailure } from './boot-failure.ts'

const probes = bootInfo?.probes
/** An app has to find its server first, also for such a page. */
const isPublic = router.route.id === 'public' && !shellKind

if (!isPublic && !shellKind) {
  seedProbes(['/setup', '/me', '/profiles'], probes)
  if (bootInfo) delete bootInfo.probes
}

/** A visitor of a public link gets that page alone: no gate, no session, no shell. */
async function startGuest(target: HTMLElement): Promise<void> {
  const { namespace = '', alsoNamespaces = [] } = router.route
  const entry = await bootStep(async () => {
    const [entry] = await Promise.all([features.guestEntry(), i18n.ensure(namespace, ...alsoNamespaces), focusReady])
    return entry
  })
  if (!entry) return showBootFailure(target, () => location.reload())
  target.replaceChildren()
  mount(entry.default, { target })
}

/** Starts the application on the page's mount point. */
export async function start(): Promise<void> {
  const target = document.getElementById('app')
  if (!target) throw new Error('missing #app element')
  watchPresses()
  watchFocus()
  watchFiles()
  if (isPublic) return startGuest(target)
  // A signed-in start most likely opens the home screen; what fails here is asked for again when it is needed.
  if (probes) {
    void Promise.allSettled([screenLoader('home')(), import('./profile-gate.svelte.ts'), i18n.ensure('home', 'browse')])
  }
  const ready = await bootStep(async () => {
    // Without its focus engine nothing on a TV can be reached.
    const [texts] = await Promise.all([i18n.ready(), focusReady])
    return texts
  })
  if (!ready) return showBootFailure(target, () => location.reload())
  target.replaceChildren()
  mount(AppRoot, { target })
}
