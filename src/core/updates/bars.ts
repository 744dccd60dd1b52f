import { type Component, mount, unmount } from 'svelte'

let stack: HTMLElement | undefined

/** Puts a notice over every screen, outside of whatever the page shows; answers its removal. */
export function mountBar<Props extends Record<string, unknown>>(bar: Component<Props>, props: Props): () => void {
  if (!stack) {
    stack = document.createElement('div')
    stack.className = 'floating-bars'
    document.body.append(stack)
  }
  const mounted = mount(bar, { target: stack, props })
  return () => void unmount(mounted)
}
