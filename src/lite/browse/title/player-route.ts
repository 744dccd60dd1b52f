import type { BrowseContext } from '../context.ts'
import { loadScreen } from '../screen.ts'
import { getItem, playEarly, redirect } from './playable.ts'

/** Plays an item over its own screen, which is where Back then leads. */
export function playerRoute(ctx: BrowseContext): void {
  loadScreen(ctx, {
    load: () => getItem(ctx.host, ctx.id),
    draw(view, item) {
      if (redirect(view, item)) playEarly(view, item)
    },
  })
}
