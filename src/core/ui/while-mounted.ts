import { onDestroy } from 'svelte'

/** For what follows an answer: once the component is gone, it would close or leave something else. */
export function whileMounted(action: () => void): () => void {
  let mounted = true
  onDestroy(() => (mounted = false))
  return () => {
    if (mounted) action()
  }
}
