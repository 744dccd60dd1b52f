import { MediaQuery } from 'svelte/reactivity'

/** A page laid out for a wide window was zoomed since: beside anything else a screen would get less room than on a phone. */
export const narrow = new MediaQuery('max-width: 40rem')
