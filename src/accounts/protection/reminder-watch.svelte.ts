import { mount, unmount } from 'svelte'
import { profileState } from '#core/app/profiles.svelte.ts'
import { router } from '#core/app/router.svelte.ts'
import { session } from '#core/app/session.svelte.ts'
import { device } from '#core/tv/device.ts'
import { reminderDue } from './reminder.ts'

/** Screens that keep their scroll position or have a frame of their own, and the account screen itself, go without a banner. */
const withoutBanner = ['account', 'libraryFilms', 'librarySeries', 'libraryMusic', 'collections']

/** Shows the banner at the top of suitable screens while it is due; answers the stop. */
export function mountProtectionReminder(): () => void {
  if (device.tv) return () => {}
  return $effect.root(() => {
    const eligible = $derived(
      profileState.administers && !router.route.chrome && !withoutBanner.includes(router.route.id),
    )
    $effect(() => {
      const { account } = session
      if (!eligible || !account || !reminderDue(account.id)) return
      let remove: (() => void) | undefined = () => {}
      import('./ProtectionReminder.svelte').then(
        ({ default: ProtectionReminder }) => {
          const main = document.getElementById('main')
          if (!remove || !main) return
          const anchor = document.createComment('')
          main.prepend(anchor)
          const banner = mount(ProtectionReminder, { target: main, anchor })
          remove = () => {
            void unmount(banner)
            anchor.remove()
          }
        },
        () => {},
      )
      return () => {
        remove?.()
        remove = undefined
      }
    })
  })
}
