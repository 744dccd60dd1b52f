import { createRequire } from 'node:module'
import type { CompatData, Identifier, SimpleSupportStatement } from '@mdn/browser-compat-data'
import { OLDEST } from '../build/lite.ts'

export const OLD_AGENT = `Mozilla/5.0 (X11; Linux x86_64) AppleWebKit/537.36 (KHTML, like Gecko) Chrome/${OLDEST.chrome}.0.3163.100 Safari/537.36`

/** The tests' own way into the page needs them. */
const KEPT = ['globalThis', 'BigInt64Array', 'BigUint64Array']

const versionOf = (text: string | boolean | undefined) =>
  typeof text === 'string' ? (text.startsWith('≤') ? 0 : Number.parseFloat(text)) : Number.NaN

const holds = (support: SimpleSupportStatement, version: number) =>
  !(support.prefix || support.alternative_name || support.flags) &&
  versionOf(support.version_added) <= version &&
  !(versionOf(support.version_removed) <= version)

const isMissing = ({ __compat }: Identifier) =>
  __compat !== undefined &&
  Object.entries(OLDEST).some(
    ([engine, version]) =>
      ![__compat.support[engine as keyof typeof OLDEST] ?? []].flat().some((support) => holds(support, version)),
  )

/** The globals and their members, as `Array.prototype.at`, that one of the oldest engines lacks. */
function missingNames(): string[] {
  const { api, javascript }: CompatData = createRequire(import.meta.url)('@mdn/browser-compat-data')
  return [api, javascript.builtins ?? {}]
    .flatMap((group) => Object.entries(group as Record<string, Identifier>))
    .flatMap(([owner, feature]) => {
      if (isMissing(feature)) return [owner]
      return Object.entries(feature as Record<string, Identifier>)
        .filter(([member, each]) => member !== '__compat' && member !== owner && isMissing(each))
        .flatMap(([member]) => {
          const name = member.replace(/_static$/, '')
          // Only the entries of the page's interfaces tell what is static; `Response` has a `json` of both kinds.
          const holders = name !== member ? [owner] : [`${owner}.prototype`, ...(owner in api ? [] : [owner])]
          return holders.map((holder) => `${holder}.${name}`)
        })
    })
    .map((name) => name.replace(/^Window\.prototype\./, ''))
    .filter((name) => !KEPT.includes(name))
}

/** A script that takes from a page what an old engine would not have. Layout, options and speed stay those of today. */
export const ageing = (): string => `
  for (const name of ${JSON.stringify(missingNames())}) {
    const path = name.split('.')
    const member = path.pop()
    const holder = path.reduce((object, key) => object?.[key], window)
    if (holder) Reflect.deleteProperty(holder, member)
  }`
