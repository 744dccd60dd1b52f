/*
 * Draws a film with a button that plays it from the saved position and, if there is one, a second
 * that starts over. Both buttons keep the position known at the time of drawing, so they depend on
 * `loadPlayable` to draw them again after playback.
 */
import type { LibraryItemDetail } from '#library/records.ts'
import { button, h } from '../../dom.ts'
import type { BrowseContext } from '../context.ts'
import { initialFocus, reach } from '../controls.ts'
import { positionText, resumePosition } from '../items.ts'
import { titleHeader } from './header.ts'
import { getItem, loadPlayable, redirect, type Starter } from './playable.ts'

function drawFilm(ctx: BrowseContext, film: LibraryItemDetail, { notice, playFrom }: Starter): void {
  if (film.kind !== 'film') return void redirect(ctx, film)
  const { text } = ctx.host
  const position = resumePosition(film)
  const label =
    position > 0 ? text('litebrowse.play.resume', { time: positionText(position) }) : text('litebrowse.play')
  const play = button(label, () => playFrom(film, position), { class: 'choice primary' })
  // Without a saved position this is `false`, which is neither registered for focus nor drawn, and
  // the main button already starts at 0.
  const restart = position > 0 && button(text('litebrowse.play.restart'), () => playFrom(film, 0))
  const buttons = [reach(ctx, play, 'main:play'), restart && reach(ctx, restart, 'main:restart')]
  titleHeader(ctx, film, h('div', { class: 'choices' }, ...buttons), notice)
  initialFocus(ctx, 'main:play')
}

export const filmScreen = (ctx: BrowseContext): void => loadPlayable(ctx, () => getItem(ctx.host, ctx.id), drawFilm)
