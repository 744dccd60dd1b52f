/*
 * Decides what a page shows when it starts, going by the answer of `startShell`. A first start
 * ends at the screen that asks for a server, and `check` is not called; the other starts reach
 * `check`, also in a browser, where `startShell` answers nothing. Watching for updates and the
 * offer of a new address run beside it and are not awaited, so a failure there is logged and does
 * not hold up the start.
 */
import { mount } from 'svelte'
import { i18n } from '../../i18n/i18n.svelte.ts'
import { lazyImport } from '../../shell/loading.svelte.ts'
import { mountBar } from '../../updates/bars.ts'
import type { Updater } from '../updater.ts'
import { addressOffer } from './address-offer.ts'
import { type ConnectedStart, type NativeStart, startShell } from './start-native.ts'

const logAs = (label: string) => (error: unknown) => console.error(label, error)

async function watchUpdates(updater: Updater): Promise<void> {
  const { nativeUpdate } = await import('../../updates/native-updates.svelte.ts')
  nativeUpdate.start(updater, (install) => {
    import('../../updates/prompt.ts').then(({ nativeAvailable }) => nativeAvailable(install), logAs('update prompt'))
  })
}

async function offerAddress({ servers, server, session }: ConnectedStart): Promise<void> {
  // Asked once here and then handed to the bar, which can repeat the question.
  const look = () => addressOffer(server, session.plainFetch)
  const offer = await look()
  if (!offer) return
  // Awaits both, so that the bar is not mounted before its texts are loaded.
  const [{ default: Address }] = await Promise.all([import('./Address.svelte'), i18n.ensure('account')])
  mountBar(Address, { offer, servers, server, look })
}

async function showConnect({ servers, platform }: NativeStart): Promise<void> {
  const [{ default: Connect }] = await Promise.all([
    lazyImport(() => import('./Connect.svelte')),
    i18n.ensure('account'),
  ])
  // Beside the application's root, which shows nothing yet and already hears the remote's keys.
  mount(Connect, { target: document.getElementById('app') ?? document.body, props: { servers, platform } })
}

/** The start of the application inside a shell; `check` is how it starts everywhere else. */
export async function launch(check: () => Promise<void>): Promise<void> {
  // Has to end before `check` asks a server: it sets the root and installs the session that
  // requests depend on.
  const start = await startShell()
  if (start?.mode === 'first') return showConnect(start)
  if (start?.platform.updater) watchUpdates(start.platform.updater).catch(logAs('native updates'))
  if (start?.mode === 'connected') offerAddress(start).catch(logAs('address check'))
  await check()
}
