import { tick } from 'svelte'
import type { Attachment } from 'svelte/attachments'
import { focusIsLost, focusNear, holdSpot, lastSpot, rest, spotOf } from './lost-focus.ts'

export { focusIsLost } from './lost-focus.ts'

/*
 * The focus never falls to the page's body, and never comes to rest on what acts without asking:
 *
 *   its control has gone, alone or with its row    nothing to call, `lost-focus.ts` watches the page
 *   its control is disabled while it works         `holdFocus`, which `Attempt` calls
 *   a question or a form has taken its place       `inPlace`, which `Confirm` brings along
 *   a question has opened in a sheet of its own    `Sheet`, which begins at `data-harmless`
 *   a form has opened elsewhere, and closes        `rememberFocus`
 *   one control has taken its place                `takeFocus`
 *   more rows came, and "Show more" went           `focusWhatCame`
 *   what it led to now stands elsewhere            `restFocusOn`
 */

/** The harmless answer to a question takes the focus, so that a second press of the same key does no damage. */
export function focusFirst(place: Element | null | undefined): void {
  const control =
    place?.querySelector<HTMLElement>('[data-harmless]') ??
    place?.querySelector<HTMLElement>(':is(a[href], button, input):not(:disabled, [hidden])')
  control?.focus()
}

/** Call before the change. The answer gives a lost focus back to its control, or to what is harmless beside it. */
export function rememberFocus(): () => void {
  const pressed = document.activeElement
  if (!(pressed instanceof HTMLElement) || pressed === document.body) return () => {}
  const spot = spotOf(pressed)
  return () => void tick().then(() => focusNear(spot))
}

/** Like `rememberFocus`, for an action that disables its control. The answer must be called however it ends. */
export function holdFocus(): () => void {
  const [giveBack, release] = [rememberFocus(), holdSpot()]
  return () => {
    void tick().then(release)
    giveBack()
  }
}

/** Where no control is left to take a lost focus, it rests on the place itself. */
export async function restFocusOn(place: HTMLElement | null | undefined): Promise<void> {
  await tick()
  if (place && focusIsLost()) rest(place)
}

/** For "Show more", whose button goes or moves to the far end: the focus goes on with the first control that came. */
export async function focusWhatCame(
  place: Element | null | undefined,
  load: () => Promise<unknown>,
  controls = 'li :is(a[href], button)',
): Promise<void> {
  const listed = (what: string) => [...(place?.querySelectorAll<HTMLElement>(what) ?? [])]
  const [pressed, before] = [document.activeElement, new Set(listed(`li, ${controls}`))]
  const firstNew = (what: string) => listed(what).find((each) => !before.has(each))
  await load()
  await tick()
  if (document.activeElement !== pressed && !focusIsLost()) return
  const [control, row] = [firstNew(controls), firstNew('li')]
  if (control) control.focus()
  else if (row) rest(row)
}

const nameOf = (control: HTMLElement) => control.ariaLabel ?? (control.textContent || control.title)

/** For what takes the place of the button that was pressed: the focus moves in, and back to that button afterwards. */
export const inPlace: Attachment = (element) => {
  const place = element.parentElement
  const opener = lastSpot()
  const name = opener && nameOf(opener.control)
  focusFirst(element)
  return () =>
    void tick().then(() => {
      if (!opener || !focusIsLost()) return
      // It may have been drawn anew.
      const buttons = [...(place?.querySelectorAll<HTMLElement>('button:enabled') ?? [])]
      const again = buttons.find((button) => nameOf(button) === name)
      if (again) again.focus()
      else focusFirst(place)
    })
}

/** For a single control that takes the place of the one that was pressed. */
export function takeFocus(element: HTMLElement): void {
  // By then the remote knows of it, too.
  void tick().then(() => element.focus())
}
