import { tick } from 'svelte'
import { router } from '#core/app/router.svelte.ts'
import { nameScreen } from '#core/app/title.svelte.ts'
import { translate } from '#core/i18n/i18n.svelte.ts'
import { device } from '#core/tv/device.ts'
import { focus } from '#core/tv/focus.ts'

/** Keeps the document named after what the screen shows, or after its route while that is not known. */
export function nameDocument(name: () => string | undefined = () => undefined): void {
  $effect(() => {
    // The shell names every new address, also one whose screen keeps its name.
    void router.path
    nameScreen(name() || translate(router.route.titleKey))
  })
}

/** Puts the remote on a card once it is drawn. */
export async function focusCard(where: string | undefined, ref: string | undefined): Promise<void> {
  if (!device.tv) return
  await tick()
  await new Promise(requestAnimationFrame)
  if (focus.goneOn) return
  if (!focus.focusItem(`discover:${where}:${ref}`)) focus.focusGroup('main')
}
