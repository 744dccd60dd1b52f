import { tick } from 'svelte'

/** The refused field may be several screens above the button that was pressed. */
export async function focusRefused(form: HTMLElement | undefined): Promise<void> {
  await tick()
  form?.querySelector<HTMLElement>('[aria-invalid]')?.focus()
}
