/*
 * Holds the chosen language and looks texts up in it. A new choice is stored and resolved against
 * the browser's languages before the listeners hear of it, so `t` already answers in the new
 * language when they run.
 */
import {
  browserLanguages,
  type Preference,
  resolveLocale,
  storedPreference,
  storePreference,
} from '#core/i18n/locale.ts'
import { Listeners } from '#core/plain/listeners.ts'
import { lookUp } from './dictionary.ts'
import { type TextKey, texts } from './texts.ts'

export type Translate = (key: TextKey) => string

export class LiteI18n {
  preference = storedPreference()
  locale = resolveLocale(this.preference, browserLanguages())
  #listeners = new Listeners()

  t: Translate = (key) => lookUp(texts, this.locale, key)
  subscribe = this.#listeners.add

  /** Tells the subscribers even when the language stays: the choice itself is shown too. */
  setPreference(value: Preference): void {
    storePreference(value)
    this.preference = value
    this.locale = resolveLocale(value, browserLanguages())
    this.#listeners.call()
  }
}
