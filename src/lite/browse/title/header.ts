/*
 * Builds the upper part that title screens share: cover, line of facts, the caller's controls,
 * then the description and people. Values that are missing become `false` or `undefined` on the
 * way, and the DOM helpers leave those out, so no caller has to check for gaps.
 */
import { factsLine } from '#core/plain/facts-line.ts'
import { ageRating, yearSpan } from '#core/ui/text.ts'
import type { LibraryItemDetail } from '#library/records.ts'
import { type Child, dim, h } from '../../dom.ts'
import type { BrowseContext } from '../context.ts'
import { loadImage, posterUrl } from '../images.ts'
import { durationText, type Words } from '../items.ts'
import { setTitle } from '../screen.ts'

export function titleFacts(words: Words, title: LibraryItemDetail): string {
  const { runtime_s, season_count, age_rating, genres, score } = title
  // A series is measured in seasons, anything else in running time. The `!!` turns a 0 into
  // `false`, so that an unknown length is not handed on as a number.
  const length =
    title.kind === 'series'
      ? !!season_count && words.text('litebrowse.seasons', { n: season_count })
      : !!runtime_s && durationText(words, runtime_s)
  return factsLine(
    yearSpan(title),
    length,
    typeof age_rating === 'number' ? ageRating(age_rating) : age_rating,
    genres?.slice(0, 3).join(', '),
    !!score && `★\u00a0${score.toFixed(1).replace('.', words.locale === 'ru' ? ',' : '.')}`,
  )
}

function titlePeople({ text }: Words, { overview, directors, cast }: LibraryItemDetail): Child[] {
  // Keeps the first `most` names, so a cast of nine shows six. An empty or absent list gives no
  // line at all, not a label without names.
  const line = (key: 'litebrowse.directors' | 'litebrowse.cast', most: number, people: { name: string }[] = []) => {
    const names = people.slice(0, most).map(({ name }) => name)
    return names.length > 0 && dim(text(key, { names: names.join(', ') }))
  }
  return [
    overview && h('p', { class: 'overview' }, overview),
    line('litebrowse.directors', 3, directors),
    line('litebrowse.cast', 6, cast),
  ]
}

/**
 * Names the screen and draws cover, facts and people, with the screen's own controls between the last two.
 * Answers the part beside the cover.
 */
export function titleHeader(ctx: BrowseContext, title: LibraryItemDetail, ...controls: Child[]): HTMLElement {
  const { main, host } = ctx
  setTitle(ctx, title.name)
  const address = posterUrl(host, title, 320)
  const cover = address && loadImage(ctx, address, { width: 240, height: 360 })
  if (cover) cover.className = 'cover'
  const info = h(
    'div',
    { class: 'info' },
    dim(titleFacts(host, title)),
    title.tagline && h('p', { class: 'tag' }, title.tagline),
    ...controls,
    ...titlePeople(host, title),
  )
  // Without a poster address `cover` is empty and the text stands alone.
  main.append(h('div', { class: 'title' }, cover, info))
  return info
}
