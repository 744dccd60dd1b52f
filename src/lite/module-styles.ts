import { h } from './dom.ts'

const LIMIT_MS = 5000

/** Adds the style sheet beside the running script, so a module calls it at its top. Settles whatever becomes of it. */
export function addModuleStyles(): Promise<unknown> {
  const { src } = document.currentScript as HTMLScriptElement
  const link = document.head.appendChild(h('link', { rel: 'stylesheet', href: src.replace(/\.js$/, '.css') }))
  return new Promise((resolve) => {
    link.onload = resolve
    link.onerror = resolve
    setTimeout(resolve, LIMIT_MS)
  })
}
