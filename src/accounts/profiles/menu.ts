import { mount, unmount } from 'svelte'
import { viewer } from '#core/app/viewer.svelte.ts'
import ProfileMenu from './ProfileMenu.svelte'

let open: object | undefined

/** Opens the profile menu over the page; one at a time. */
export function openMenu(): void {
  if (open) return
  const onclose = () => {
    // A sign-out may end after its menu was closed and another one opened.
    if (open !== menu) return
    open = undefined
    forget()
    void unmount(menu)
  }
  const forget = viewer.onChange(() => onclose())
  const menu = mount(ProfileMenu, { target: document.body, props: { onclose } })
  open = menu
}
