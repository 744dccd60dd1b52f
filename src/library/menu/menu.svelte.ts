/*
 * Decides which entries the menu of one title offers and carries out the one that is pressed.
 * `actions` is derived from the subject and from shared state about the viewer, the server and the
 * connection, so an open menu follows changes there. Each press goes through one `Attempt`:
 * `#step` closes the menu after success, `#try` leaves it open, and `#show` puts a sheet in its
 * place. Work may outlast the menu, so `#closed` is checked before navigating or calling `onclose`
 * at the end of a step.
 */
import { type Component, tick } from 'svelte'
import { versionsApi } from '#admin/versions/api.ts'
import { connectivity } from '#core/app/connectivity.svelte.ts'
import { fetchMeta, serverMeta } from '#core/app/meta.svelte.ts'
import { profileState } from '#core/app/profiles.svelte.ts'
import { router } from '#core/app/router.svelte.ts'
import { session } from '#core/app/session.svelte.ts'
import { viewer } from '#core/app/viewer.svelte.ts'
import { features } from '#core/shell/features.ts'
import type { ItemMenuRequest, MenuSubject } from '#core/shell/menu-subject.ts'
import { Attempt } from '#core/ui/attempt.svelte.ts'
import { itemPath, playPath } from '#core/ui/text.ts'
import { discoverTitleHref } from '#discover/links.ts'
import type { RequestKind } from '#discover/records.ts'
import { requestAccess } from '#discover/request-access.svelte.ts'
import { canRequest } from '#discover/request-rules.ts'
import { offline } from '#offline/offline.svelte.ts'
import { downloadLabel } from '#offline/stage.ts'
import { music, warmMusic } from '#playback/music.ts'
import type { HandoffChoice } from '#playback/records.ts'
import { socialApi } from '#social/api.ts'
import { type ItemAction, type ItemMenuContext, isResumable, itemActions } from '../actions/actions.ts'
import { applyWatchedOverride, markWatched } from '../actions/overrides.svelte.ts'
import { toMenuSubject } from '../actions/subject.ts'
import { isWatched } from '../actions/watched.ts'
import { homeApi } from '../api/home.ts'
import { createLibraryApi } from '../api/library.ts'

/**
 * Requests know no episodes or tracks; whatever is neither an album nor a series is asked for as a
 * film.
 */
const requestKind = ({ kind }: MenuSubject): RequestKind => (kind === 'album' || kind === 'series' ? kind : 'film')

interface Closing {
  onclose: () => void
}

/**
 * Sheets are loaded when needed. Each must take `onclose` beside its own props; `#open` leaves
 * that one out, so whoever draws the sheet has to add it.
 */
type Load<Props> = () => Promise<{ default: Component<Props & Closing> }>

/** The menu of one item: what can be done with it, and the doing. */
export class Menu {
  /**
   * Runs on first read, when the constructor has already set `request`. It lays marks made since
   * over the opener's title, so 'watched' turns around from the latest state.
   */
  readonly subject = $derived.by(() => applyWatchedOverride(this.request.subject))
  /** Marks of the profile on the title; unknown until the server has answered. */
  later = $state<boolean>()
  favourite = $state<boolean>()
  private = $state<boolean>()
  /** Lighter versions are being made. */
  optimizing = $state(false)
  /** What was pressed last. A failure shows in the menu, which stays open. */
  readonly attempt = new Attempt()
  /** Stands in the menu's place; closing it closes the menu. */
  sheet = $state.raw<{ View: Component<Closing>; props: object }>()

  /** How its download on this device is doing. */
  readonly downloaded = $derived.by(() => {
    // Stays undefined without offline support or without a record, and 'download' then opens a
    // sheet instead of the downloads page.
    const record = offline.supported ? offline.find(this.subject.id) : undefined
    return record && downloadLabel(record, offline.live[record.key]?.bytes)
  })

  /**
   * A file download needs the server's feature, the account's permission and a connection.
   * Comparing with `true` makes a meta or account that is not loaded yet count as no.
   */
  readonly #context = $derived.by(
    (): ItemMenuContext => ({
      admin: profileState.administers,
      kids: !viewer.isGrownUp,
      offline: offline.supported && connectivity.online,
      fileDownload:
        serverMeta.meta?.features.includes('download_file') === true &&
        session.account?.may_download_file === true &&
        connectivity.online,
      request: canRequest(requestAccess.value, requestKind(this.subject)),
    }),
  )
  readonly actions = $derived.by((): ItemAction[] => {
    const { requestMissing, continuing } = this.request
    const own = itemActions(this.subject, this.#context, { continuing })
    // The opener's way to ask for missing seasons comes first, but only for a viewer who may
    // request this kind.
    return requestMissing && this.#context.request ? ['request', ...own] : own
  })

  /** Only seasons can be asked for. */
  get partly(): boolean {
    return this.request.requestMissing !== undefined
  }

  /**
   * Not reactive, as nothing is drawn from it; it is read after an await.
   */
  #closed = false

  /**
   * Must run while a component is being set up, because `$effect` is only allowed there.
   */
  constructor(
    readonly request: ItemMenuRequest,
    readonly onclose: () => void,
  ) {
    if (!serverMeta.meta) void fetchMeta()
    if (request.subject.kind === 'album' || request.subject.kind === 'track') warmMusic()
    // A catalogue title gets no lookup of marks, so `later`, `favourite` and `private` stay
    // undefined for it.
    if (request.subject.catalogue) void requestAccess.load()
    else this.#lookUp(request.subject.id)
    // The effect reads no state and so never runs again; its cleanup fires once, when the
    // component is destroyed.
    $effect(() => () => {
      this.#closed = true
    })
  }

  /**
   * Three separate requests, so a slow or failed one does not hold up the others. A failure
   * becomes false, which frees the entry, where undefined would leave it waiting.
   */
  #lookUp(id: string): void {
    const social = socialApi()
    const no = () => false
    void social
      .watched(id)
      .catch(no)
      .then((on) => (this.later = on))
    void social
      .favourite(id)
      .catch(no)
      .then((on) => (this.favourite = on))
    // The server gives the whole list of private titles, so the id is looked for here.
    void social
      .privateTitles()
      .then(({ item_ids }) => item_ids.includes(id), no)
      .then((on) => (this.private = on))
  }

  /** Its entry does nothing more, but keeps the focus: it is the one that tells what happened. */
  isDone(action: ItemAction): boolean {
    return action === 'optimize' && this.optimizing
  }

  press(action: ItemAction): void {
    // A press during other work is dropped, not queued. Without this a double click would send the
    // same request twice.
    if (!this.attempt.busy && !this.isDone(action)) void this.#do(action)
  }

  #do(action: ItemAction): Promise<unknown> {
    // Read once, so the whole action works on the title as it was pressed, even if a mark changes
    // `this.subject` meanwhile.
    const { subject, request } = this
    const { id, kind, name } = subject
    const social = socialApi()
    switch (action) {
      case 'play':
        return this.#step(() => this.#play(subject))
      case 'shuffle':
        return this.#step(() => music.play({ type: 'album', id }, { shuffle: true }))
      case 'fromStart':
        return this.#step(() => this.#go(`${playPath(id)}?t=0`))
      case 'watched':
        return this.#step(async () => {
          // The opener is told only after the server has agreed; a failure throws past `onchange`.
          await markWatched(id, !isWatched(subject), [subject.parentId, subject.seasonId])
          request.onchange?.()
        })
      case 'later':
        return this.#step(async () => {
          // Fixed before the await, so `onlater` reports the very value that was sent.
          const on = !this.later
          await (on ? social.addToWatchlist(id) : social.removeFromWatchlist(id))
          request.onlater?.(on)
        })
      case 'favourite':
        // The mark itself is not turned here: success closes the menu, and the next one asks the
        // server again.
        return this.#step(() => (this.favourite ? social.removeFavourite(id) : social.addFavourite(id)))
      case 'private':
        return this.#step(() => (this.private ? social.stopWatchingPrivately(id) : social.watchPrivately(id)))
      case 'removeContinue':
        return this.#step(async () => {
          await homeApi().removeContinue(id)
          request.onchange?.()
        })
      case 'optimize':
        // `#try` keeps the menu open, since the entry itself tells that the work is queued.
        // `optimizing` is set after the answer, so a refused request can be pressed again.
        return this.#try(async () => {
          await versionsApi().prepare(id)
          this.optimizing = true
        })
      case 'open':
        return this.#step(() => this.#go(discoverTitleHref(subject.catalogue?.ref ?? '')))

      case 'request':
        if (request.requestMissing) {
          // Closing first and waiting for `tick` lets Svelte take the menu away before the opener
          // shows something of its own.
          this.onclose()
          return tick().then(request.requestMissing)
        }
        return this.#show(() => import('./RequestSheet.svelte'), {
          title: { ref: subject.catalogue?.ref ?? '', name, kind: requestKind(subject) },
        })
      case 'list':
        return this.#show(features.menuSheets.list, { id, name })
      case 'recommend':
        return this.#show(features.menuSheets.recommend, { id, name })
      case 'share':
        return this.#show(features.menuSheets.share, {
          id,
          name,
          scope: request.scope ?? [],
          watchable: kind === 'film' || kind === 'episode' || kind === 'series',
        })
      case 'delete':
        return this.#show(features.menuSheets.delete, {
          subject,
          onchange: request.onchange,
        })
      case 'download': {
        // Comes before the question of kind: whatever has a record here leads to its downloads, a
        // series included.
        if (this.downloaded) return this.#step(() => this.#go('/trip'))
        if (kind === 'series') return this.#show(() => import('#offline/RuleSheet.svelte'), { seriesId: id, name })
        const { imageRef, runtimeS } = subject
        const card = { id, name, kind, imageRef, runtimeS }
        return this.#show(() => import('#offline/DownloadButton.svelte'), { card, bare: true })
      }
      case 'downloadFile':
        return this.#show(
          () => import('#offline/FileDownloadSheet.svelte'),
          { id, name, season: subject.seasonId },
          'fileDownloads.failed',
        )
      case 'device':
        // The lookup is part of the attempt, so a title that cannot be fetched shows as a failure
        // in the menu and no sheet opens.
        return this.#try(async () => {
          const chosen = await handoffChoice(subject)
          await this.#open(() => import('#playback/HandoffSheet.svelte'), { chosen })
        })
    }
  }

  /**
   * For a series the next episode is fetched: an answer of 'e' plays 'e', and none opens the
   * series page. A track starts its album at itself, with its own id standing in when no parent is
   * given.
   */
  async #play({ id, kind, parentId = id }: MenuSubject): Promise<void> {
    if (kind === 'album') return music.play({ type: 'album', id }, { shuffle: false })
    if (kind === 'track') return music.play({ type: 'album', id: parentId }, { shuffle: false, startItemId: id })
    const next = kind === 'series' ? (await createLibraryApi().item(id)).next_episode_id : id
    this.#go(next ? playPath(next) : (itemPath({ kind, id }) ?? ''))
  }

  /** Where the user has gone meanwhile counts more. */
  #go(path: string): void {
    // Leaving the menu does not cancel its work, so a late answer must not pull the user off
    // another page.
    if (!this.#closed) router.go(path)
  }

  #show<Props extends object>(load: Load<Props>, props: Props, failure?: string): Promise<boolean> {
    return this.#try(() => this.#open(load, props), failure)
  }

  async #open<Props extends object>(load: Load<Props>, props: Props): Promise<void> {
    // Assigned after the module has arrived, so the menu stays in view while it loads, and a
    // failed load leaves no half-open sheet.
    this.sheet = { View: (await load()).default as Component<Closing>, props }
  }

  /** Closes the menu when the work is done; by then it may be another one that is open. */
  async #step(work: () => unknown): Promise<void> {
    // `#closed` has to be read after the await, because the menu can go away while the work runs.
    if ((await this.#try(work)) && !this.#closed) this.onclose()
  }

  /**
   * The async wrapper turns a plain throw in `work` into a rejection, so both kinds of failure end
   * in the handler below.
   */
  #try(work: () => unknown, failure = 'browse.menu.error'): Promise<boolean> {
    return this.attempt.run(
      async () => work(),
      (error) => {
        console.error('item menu', error)
        return { key: failure }
      },
    )
  }
}

/** What another device is to go on with. The page may have stood open since somebody has watched on. */
async function handoffChoice({ id, name: title }: MenuSubject): Promise<HandoffChoice> {
  const library = createLibraryApi()
  const item = await library.item(id)
  // For a series this is a second request, since the position belongs to the episode; a film is
  // its own next item.
  const next = item.next_episode_id ? await library.item(item.next_episode_id) : item
  // The position counts only while the item can be resumed: a film at 60 seconds but marked
  // watched is handed over at 0. The title remains the one the menu was opened for.
  return { id: next.id, title, position: isResumable(toMenuSubject(next)) ? (next.watch?.position_s ?? 0) : 0 }
}
