import { cacheBust } from '../app/server.ts'
import { untilLoaded } from '../shell/loading.svelte.ts'
import type { CoreCatalogue, MessageCatalogue } from './catalogue.ts'
import { formatMessage, type Locale, type Params, serverText } from './format.ts'
import { browserLanguages, type Preference, resolveLocale, storedPreference, storePreference } from './locale.ts'

export type { Locale, Params } from './format.ts'
export type { Preference } from './locale.ts'

const builtIn: Record<Locale, () => Promise<CoreCatalogue>> = {
  en: () => import('./core.en.ts'),
  ru: () => import('./core.ru.ts'),
}

class I18n {
  preference = $state<Preference>('system')
  locale = $state<Locale>('ru')
  #messages = $state.raw<MessageCatalogue>({})
  #ready = $state.raw<ReadonlySet<string>>(new Set())

  #cores = new Map<Locale, Promise<CoreCatalogue>>()
  #pieces = new Map<string, Promise<MessageCatalogue>>()
  #wanted = new Set<string>()
  /** Asked for until they arrive. */
  #pending = new Set<string>()
  #attempt = 0
  #choice = 0
  /** The preference that the texts on the page follow. */
  #inForce: Preference
  #start: Promise<boolean> | undefined

  constructor() {
    this.preference = storedPreference()
    this.#inForce = this.preference
    this.locale = resolveLocale(this.preference, browserLanguages())
  }

  /** True once the core texts are in place, false when they could not be loaded. */
  ready(): Promise<boolean> {
    this.#start ??= this.#core(this.locale).then(
      () => true,
      (error) => {
        console.error('core catalogue', error)
        this.#start = undefined
        return false
      },
    )
    return this.#start
  }

  #core(locale: Locale): Promise<CoreCatalogue> {
    let core = this.#cores.get(locale)
    if (!core) {
      core = this.#loadCore(locale)
      this.#cores.set(locale, core)
      core.then(
        (module) => {
          if (locale === this.locale) this.#messages = { ...this.#messages, ...module.default }
        },
        () => this.#cores.delete(locale),
      )
    }
    return core
  }

  async #loadCore(locale: Locale): Promise<CoreCatalogue> {
    try {
      return await builtIn[locale]()
    } catch (error) {
      // A browser remembers a failed import; the page's own link lets a fresh address pass that memory.
      const link = document.querySelector<HTMLLinkElement>(`link[rel="orvan-catalogue"][data-locale="${locale}"]`)
      if (!link) throw error
      return import(/* @vite-ignore */ cacheBust(link.href, ++this.#attempt))
    }
  }

  /** The texts of a namespace in any language, without putting them to use. */
  async catalogue(locale: Locale, namespace: string): Promise<MessageCatalogue> {
    const key = `${locale}/${namespace}`
    let piece = this.#pieces.get(key)
    if (!piece) {
      piece = this.#core(locale).then((core) => {
        const load = core.loadNamespace(namespace)
        if (!load) throw new Error(`no catalogue "${namespace}"`)
        return load
      })
      this.#pieces.set(key, piece)
      piece.catch(() => this.#pieces.delete(key))
    }
    return piece
  }

  /** Resolves when every namespace is loaded for the current locale. */
  async ensure(...namespaces: string[]): Promise<void> {
    for (const namespace of namespaces) this.#wanted.add(namespace)
    const locale = this.locale
    const missing = namespaces.filter((namespace) => !this.#ready.has(namespace))
    if (missing.length === 0) return
    const pieces = await Promise.all(missing.map((namespace) => this.catalogue(locale, namespace)))
    if (locale !== this.locale) return this.ensure(...namespaces)
    this.#messages = Object.assign({}, this.#messages, ...pieces)
    this.#ready = new Set([...this.#ready, ...missing])
  }

  /** For views that show nothing, or less, until their texts are there: a failed load is repeated until it succeeds. */
  want(...namespaces: string[]): void {
    for (const namespace of namespaces) {
      if (this.#ready.has(namespace) || this.#pending.has(namespace)) continue
      this.#pending.add(namespace)
      void untilLoaded(() => this.ensure(namespace)).then(() => this.#pending.delete(namespace))
    }
  }

  isReady(...namespaces: string[]): boolean {
    return namespaces.every((namespace) => this.#ready.has(namespace))
  }

  #prefer(value: Preference): void {
    storePreference(value)
    this.preference = value
  }

  /** Switches the language in one step once all texts in use have arrived, else not at all; the latest choice wins. */
  async setPreference(value: Preference): Promise<void> {
    this.#prefer(value)
    const choice = ++this.#choice
    const locale = resolveLocale(value, browserLanguages())
    if (locale === this.locale) {
      this.#inForce = value
      return
    }
    try {
      const core = await this.#core(locale)
      const pieces = new Map<string, MessageCatalogue>()
      const tried = new Set<string>()
      // Screens may ask for more while these load; a piece that nobody has yet is asked for again by its screen.
      for (let next = [...this.#wanted]; next.length > 0; next = [...this.#wanted].filter((name) => !tried.has(name))) {
        await Promise.allSettled(
          next.map(async (name) => {
            tried.add(name)
            pieces.set(name, await this.catalogue(locale, name))
          }),
        )
      }
      if (choice !== this.#choice) return
      const missing = [...this.#ready].find((name) => !pieces.has(name))
      if (missing) throw new Error(`the catalogue "${missing}" did not arrive`)
      this.#messages = Object.assign({}, core.default, ...pieces.values())
      this.#ready = new Set(pieces.keys())
      this.locale = locale
      this.#inForce = value
    } catch (error) {
      console.error('language', error)
      if (choice === this.#choice) this.#prefer(this.#inForce)
    }
  }

  has(key: string | undefined): boolean {
    return !!key && Object.hasOwn(this.#messages, key)
  }

  /** The text of a key; a key that no loaded catalogue holds stands for itself. */
  t = (key: string, params?: Params): string => {
    const text = Object.hasOwn(this.#messages, key) ? (this.#messages[key] as string) : key
    return params ? formatMessage(text, this.locale, params) : text
  }
}

export const i18n = new I18n()
export const translate = i18n.t
export const hasMessage = (key: string | undefined): boolean => i18n.has(key)

/** The server's own text for the current language, when it sent one, else the catalogue's. */
export const translateServer = (key: string, params?: Params): string =>
  serverText(i18n.locale, params) ?? translate(key, params)

/** A message in words. */
export const say = ({ key, params }: { key: string; params?: Params | undefined }): string =>
  translateServer(key, params)
