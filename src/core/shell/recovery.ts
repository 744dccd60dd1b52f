import { cacheBust } from '../app/server.ts'

/** The sheet's link is replaced in place, so that the order of the rules stays. */
function freshStyle(address: string, attempt: number): Promise<void> {
  const links = [...document.querySelectorAll<HTMLLinkElement>('link[rel="stylesheet"]')]
  if (links.some((link) => link.dataset.retryFor === address && link.sheet)) return Promise.resolve()
  const old = links.find((link) => link.href === address)
  const link = document.createElement('link')
  link.rel = 'stylesheet'
  link.crossOrigin = 'anonymous'
  link.href = cacheBust(address, attempt)
  link.dataset.retryFor = address
  return new Promise((resolve, reject) => {
    link.onload = () => {
      old?.remove()
      resolve()
    }
    link.onerror = () => {
      link.remove()
      reject(new Error(address))
    }
    if (old) old.after(link)
    else document.head.append(link)
  })
}

/** Loads a piece of the shell afresh, past whatever broken copy the browser or a cache holds. */
export async function recoverNavigation(hint: HTMLLinkElement, attempt: number): Promise<unknown> {
  const styles = (hint.dataset.css ?? '').split(' ').filter(Boolean)
  await Promise.all(styles.map((address) => freshStyle(new URL(address, document.baseURI).href, attempt)))
  const module = await import(/* @vite-ignore */ cacheBust(hint.href, attempt))
  return hint.dataset.export ? { default: module[hint.dataset.export] } : module
}
