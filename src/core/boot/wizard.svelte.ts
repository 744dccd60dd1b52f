/*
 * Loads the wizard's screen together with its texts under one deadline, and keeps either the
 * component or the error for display.
 */
import type { Component } from 'svelte'
import { connectivity } from '../app/connectivity.svelte.ts'
import { i18n } from '../i18n/i18n.svelte.ts'
import { withDeadline } from '../plain/deadline.ts'

/** The first-run wizard, loaded once it is needed. */
export class Wizard {
  screen = $state.raw<Component>()
  error = $state.raw<unknown>()
  #loading = false
  #loader: () => Promise<{ default: Component }>

  constructor(loader: () => Promise<{ default: Component }>) {
    this.#loader = loader
  }

  async load(): Promise<void> {
    // Repeated calls do nothing while loading or after success; after a failure `screen` is still
    // empty, so another call tries again.
    if (this.#loading || this.screen) return
    this.#loading = true
    this.error = undefined
    try {
      const [module] = await withDeadline(() => Promise.all([this.#loader(), i18n.ensure('setup', 'server')]))
      this.screen = module.default
    } catch (error) {
      connectivity.reportTimeout(error)
      this.error = error
    } finally {
      this.#loading = false
    }
  }
}
