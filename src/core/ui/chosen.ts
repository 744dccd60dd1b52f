/** The state by which a control of that role says whether it is the chosen one. */
export function chosenState(chosen: boolean | undefined, role?: string | null, link = false) {
  if (chosen === undefined) return {}
  if (link) return { 'aria-current': chosen ? ('page' as const) : undefined }
  if (role === 'tab' || role === 'option') return { 'aria-selected': chosen }
  if (role) return { 'aria-checked': chosen }
  return { 'aria-pressed': chosen }
}
