/*
 * Draws a series with a main button for the episode to go on with, a choice of seasons and the
 * episodes of the chosen one. The series and all its episodes are loaded first, so changing the
 * season needs no request. `loadPlayable` loads and draws again after playback, and a `Memory`
 * that outlives the drawings keeps the chosen season and whether the screen has been drawn before.
 */
import { factsLine } from '#core/plain/facts-line.ts'
import type { LibraryItem, LibraryItemDetail } from '#library/records.ts'
import { append, button, dim, fill, h } from '../../dom.ts'
import { inTurns } from '../../scope.ts'
import { progressBar } from '../card.ts'
import { type BrowseContext, getJson } from '../context.ts'
import { initialFocus, optionButtons, reach } from '../controls.ts'
import { imageUrl, loadImage } from '../images.ts'
import { durationText, liteEpisodeCode, positionText, resumePosition, timeLeftText } from '../items.ts'
import { titleHeader } from './header.ts'
import { getItem, loadPlayable, redirect, type Starter } from './playable.ts'

const STILL = { width: 160, height: 90 }

type Season = LibraryItem & { episodes: LibraryItem[] }

interface Series {
  series: LibraryItemDetail
  seasons: Season[]
}

/** What the screen keeps from one drawing to the next. */
interface Memory {
  /**
   * An id and not the season itself, because every load brings new objects.
   */
  seasonId?: string | undefined
  isDrawn?: boolean
}

async function loadSeries({ host, id }: BrowseContext): Promise<Series> {
  const childrenOf = async (item_id: string) =>
    (await getJson(host, 'GET /items/{item_id}/children', { path: { item_id } })).items
  // The series and its children are asked for together, then the episodes of all seasons at once.
  // If one of these requests fails, the whole load fails.
  const [series, children] = await Promise.all([getItem(host, id), childrenOf(id)])
  const seasons = children
    .filter(({ kind }) => kind === 'season')
    .map(async (season) => ({ ...season, episodes: await childrenOf(season.id) }))
  return { series, seasons: await Promise.all(seasons) }
}

/** What the main button plays: the episode of the address, else the next one, else the first from its start. */
function targetOf({ series, seasons }: Series, { isDrawn }: Memory) {
  const all = ([] as LibraryItem[]).concat(...seasons.map(({ episodes }) => episodes))
  // Without `episode` in the address this looks for `null`, which matches no id.
  const named = all.find(({ id }) => id === new URLSearchParams(location.search).get('episode'))
  // Once it has been watched from here, the address has had its say.
  const isDone = isDrawn && named?.watch?.watched
  // Say the address names episode 4. Once that is watched and the screen drawn again,
  // `next_episode_id` decides, for example episode 5.
  const wanted = (isDone ? undefined : named) ?? all.find(({ id }) => id === series.next_episode_id)
  const episode = wanted ?? all[0]
  // The position comes from `wanted` alone, so the fallback to the first episode starts at 0 even
  // if that one has a saved place. A series without episodes gives `undefined`.
  return episode && { episode, position: wanted?.watch?.position_s ?? 0 }
}

function episodeRow(ctx: BrowseContext, episode: LibraryItem, n: number, { playFrom }: Starter): HTMLElement {
  const { host } = ctx
  const address = imageUrl(host, episode.image, STILL.width)
  const watched = episode.watch?.watched
  const facts = factsLine(
    !!episode.runtime_s && durationText(host, episode.runtime_s),
    watched ? host.text('litebrowse.episode.watched') : timeLeftText(host, episode),
  )
  const check = watched && h('span', { class: 'check', 'aria-hidden': true }, '✓')
  // An episode without a number is counted by its place in the list: the third row, with `n` at 2,
  // shows "3.".
  const name = h('span', { class: 'name' }, `${episode.episode_number ?? n + 1}. ${episode.name}`, check)
  const row = button('', () => playFrom(episode, resumePosition(episode)), { class: 'ep' })
  append(
    row,
    address && h('span', { class: 'ep-still' }, loadImage(ctx, address, STILL), progressBar(episode)),
    h('span', { class: 'ep-text' }, name, h('span', { class: 'sub' }, facts)),
  )
  return h('li', {}, reach(ctx, row, `main:e${n}`))
}

function playButton(ctx: BrowseContext, episode: LibraryItem, position: number, { playFrom }: Starter): HTMLElement {
  const key = position > 0 ? 'litebrowse.play.episode.resume' : 'litebrowse.play.episode'
  // The time is passed in both cases; `lookUp` ignores a parameter that its text does not mention.
  const label = ctx.host.text(key, { code: liteEpisodeCode(episode), time: positionText(position) })
  const play = button(label, () => playFrom(episode, position), { class: 'choice primary' })
  return h('div', { class: 'choices' }, reach(ctx, play, 'main:play'))
}

function drawSeries(ctx: BrowseContext, data: Series, starter: Starter, memory: Memory): void {
  const { series, seasons } = data
  if (series.kind !== 'series') return void redirect(ctx, series)
  const { text } = ctx.host
  const target = targetOf(data, memory)
  const list = h('ul', { class: 'episodes', 'aria-label': text('litebrowse.episodes.label') })
  const nextList = inTurns(ctx)

  function select(season: Season | undefined): void {
    // Ends the turn of the season shown before, so that its rows leave the focus manager before
    // new ones take the same `main:e…` ids.
    const turn = nextList()
    memory.seasonId = season?.id
    fill(list, ...(season?.episodes ?? []).map((episode, n) => episodeRow(turn, episode, n, starter)))
  }

  // The season chosen earlier comes first, then the one that holds the main button's episode, then
  // the first. This runs before the season buttons are made, whose `isOn` reads the id it stores.
  select(
    seasons.find(({ id }) => id === memory.seasonId) ??
      seasons.find(({ episodes }) => target && episodes.includes(target.episode)) ??
      seasons[0],
  )
  // A season numbered 0, or without a number, is labelled as specials.
  const options = seasons.map((season, n) => ({
    id: `main:s${n}`,
    label: season.season_number
      ? text('litebrowse.season', { n: season.season_number })
      : text('litebrowse.season.specials'),
    isOn: () => season.id === memory.seasonId,
    onPress: () => select(season),
  }))
  const group = { class: 'choices', role: 'group', 'aria-label': text('litebrowse.seasons.label') }
  titleHeader(
    ctx,
    series,
    target ? playButton(ctx, target.episode, target.position, starter) : dim(text('litebrowse.episode.none')),
    starter.notice,
    seasons.length > 0 && h('div', group, ...optionButtons(ctx, options)),
  )
  ctx.main.append(list)
  // Set only after `targetOf` has read it, so the first drawing follows the address even when its
  // episode was watched long ago.
  memory.isDrawn = true
  // Without an episode there is no play button to focus, so the first season's button is named
  // instead.
  initialFocus(ctx, target ? 'main:play' : 'main:s0')
}

export function seriesScreen(ctx: BrowseContext): void {
  // Made once per screen, outside the drawing function, or each redraw would forget the chosen
  // season.
  const memory: Memory = {}
  loadPlayable(
    ctx,
    () => loadSeries(ctx),
    (view, data, starter) => drawSeries(view, data, starter, memory),
  )
}
