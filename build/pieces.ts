import type { PieceName } from '#core/shell/pieces.ts'

/** The pieces that the page names with their files, so that a broken copy can be fetched afresh. */
export const pieces: Record<PieceName | 'card-avatar' | 'tmdb-credit', string> = {
  AvatarButton: 'src/core/shell/AvatarButton.svelte',
  BottomNav: 'src/core/shell/BottomNav.svelte',
  DeviceCode: 'src/accounts/signin/DeviceCode.svelte',
  ItemMenu: 'src/library/menu/ItemMenu.svelte',
  SideRail: 'src/core/shell/SideRail.svelte',
  TvLayout: 'src/core/tv/TvLayout.svelte',
  'card-avatar': 'src/core/ui/Avatar.svelte',
  'tmdb-credit': 'src/core/ui/TmdbCredit.svelte',
}
