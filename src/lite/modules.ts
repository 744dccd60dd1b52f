/*
 * Loads separately built scripts on demand and hands out the global that each one sets. Their
 * address is derived from that of `lite.css`, and callers that ask for a module while it loads
 * share one script tag.
 */
import { h } from './dom.ts'
import { alerts } from './server/alerts.ts'

type Name = 'Browse' | 'Native' | 'Qr'
type Module<N extends Name> = NonNullable<Window[`Orvan${N}`]>

const LIMIT_MS = 5000

const loading = new Map<Name, Promise<void>>()

function addScript(name: Name): Promise<void> {
  const beside = document.querySelector<HTMLLinkElement>('link[href$="/lite.css"]')?.href ?? ''
  const script = h('script', { src: beside.replace(/lite\.css$/, `lite-${name.toLowerCase()}.js`) })
  return new Promise((resolve) => {
    const timer = setTimeout(() => alerts.confirmLoss().then(end), LIMIT_MS)
    function end() {
      clearTimeout(timer)
      script.remove()
      resolve()
    }
    script.onload = end
    script.onerror = end
    document.head.append(script)
  })
}

/** Never answers at once, even for a module that is there: the shell finishes its own drawing first. */
export async function loadModule<N extends Name>(name: N): Promise<Module<N>> {
  const global = `Orvan${name}` as const
  if (!window[global]) {
    const script = loading.get(name) ?? addScript(name)
    loading.set(name, script)
    await script
    loading.delete(name)
  }
  // `addScript` resolves after an error or a timeout too, so only the missing global tells that
  // loading failed; the next call then adds a new tag.
  const module = window[global]
  if (!module) throw new Error(`${global} could not be loaded`)
  return module
}
