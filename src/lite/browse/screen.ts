import { button, dim, h } from '../dom.ts'
import { inTurns } from '../scope.ts'
import { type BrowseContext, Refusal } from './context.ts'
import { entering, reach } from './controls.ts'
import type { BrowseKey } from './texts.ts'

/** Takes away all that this module has drawn; it follows the shell's chip. */
function clearScreen({ main }: BrowseContext): void {
  const chip = main.querySelector('.chip')
  while (chip?.nextSibling) chip.nextSibling.remove()
}

export function setTitle({ main, host }: BrowseContext, name: string): void {
  const heading = main.querySelector('h1')
  if (heading) heading.textContent = name
  document.title = `${name} — ${host.t('app.name')}`
}

/** Stays for as long as the context lives. */
export function showNotice(ctx: BrowseContext, key: BrowseKey, retry?: () => void): void {
  const { main, host } = ctx
  const again = retry && reach(ctx, button(host.text('litebrowse.retry'), retry), 'main:retry')
  const notice = main.appendChild(h('div', { class: 'notice', role: 'status' }, h('p', {}, host.text(key)), again))
  ctx.own(() => notice.remove())
  if (again) host.focus.focusItem('main:retry')
}

function showLoadError(ctx: BrowseContext, failure: unknown, retry: () => void): void {
  const status = failure instanceof Refusal && failure.status
  if (status === 409) showNotice(ctx, 'litebrowse.profile')
  else if (status === 404) showNotice(ctx, 'litebrowse.gone')
  else showNotice(ctx, 'litebrowse.error', retry)
}

export interface Loader {
  /** Clears the screen and loads it again; `enter` makes it take the focus. */
  restart(enter?: boolean): Promise<void>
  /** Loads again behind what is shown, and keeps the focus where it is. */
  refresh(): Promise<void>
}

interface Plan<T> {
  load(): Promise<T>
  /** Gets a cleared screen, and a context that lives until the next drawing. */
  draw(view: BrowseContext, data: T): void
  /** A failed refresh leaves what is shown, instead of its error. */
  keepsShown?: boolean
}

/** Loads a screen and draws it, or its failure with a way to try again. Only the latest answer counts. */
export function loadScreen<T>(ctx: BrowseContext, { load, draw, keepsShown }: Plan<T>): Loader {
  const { focus } = ctx.host
  const nextRequest = inTurns(ctx)
  const nextView = inTurns(ctx)
  let isShown = false

  function clearedView(enter: boolean): BrowseContext {
    const view = nextView()
    clearScreen(view)
    return enter ? entering(view) : view
  }

  function show(enter: boolean, drawInto: (view: BrowseContext) => void): void {
    drawInto(clearedView(enter))
    // What had the focus has gone. Where nothing can take it, now or once more has loaded, it goes to the rail.
    if (!focus.current && focus.itemsOf('main').length === 0) focus.focusGroup('nav')
  }

  async function run(enter: boolean): Promise<void> {
    const request = nextRequest()
    let data: T
    try {
      data = await load()
    } catch (failure) {
      if (!request.live() || (isShown && keepsShown)) return
      return show(enter, (view) => showLoadError(view, failure, () => restart(true)))
    }
    if (!request.live()) return
    const kept = isShown ? focus.current : undefined
    isShown = true
    show(enter, (view) => draw(view, data))
    if (kept && !focus.focusItem(kept.id)) focus.focusGroup(kept.group)
  }

  function restart(enter = false): Promise<void> {
    isShown = false
    clearedView(enter)
    ctx.main.append(dim(ctx.host.text('litebrowse.loading'), 'status'))
    return run(enter)
  }

  void restart()
  return { restart, refresh: () => run(false) }
}
