import { activeProfile } from '../app/profiles.svelte.ts'
import { router } from '../app/router.svelte.ts'
import { session } from '../app/session.svelte.ts'
import { viewer } from '../app/viewer.svelte.ts'
import { startWithAsyncStop } from '../plain/start-with-async-stop.ts'

/** Keeps the offer of a new passkey on the page while a grown-up could take it; answers the end of it. */
export function watchMovedPasskeys(): () => void {
  const { account } = session
  if (!account?.passkeys_stale) return () => {}
  return $effect.root(() => {
    const open = $derived(
      viewer.signIn === account.session_id &&
        activeProfile.status === 'ready' &&
        viewer.known === 'profile' &&
        viewer.isGrownUp &&
        router.route.id !== 'who',
    )
    $effect(() => {
      if (!open) return
      return startWithAsyncStop(async () => (await import('./passkey-offer.ts')).offerNewPasskey(account))
    })
  })
}
