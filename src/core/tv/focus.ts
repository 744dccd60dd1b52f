import type { Action } from 'svelte/action'
import type { FocusAction } from './keys.ts'
import type { FocusItem } from './manager.ts'

export type { FocusAction, FocusItem }

export interface FocusOptions {
  group: string
  id?: string
  /** Never the first pick of its group. */
  aside?: boolean
  /** Counts by its left edge alone. From the middle of a wide stop the remote would pass by the buttons below it. */
  byEdge?: boolean
  /** Counts by its upper left corner alone, so that the remote goes on with the first control in it. */
  byCorner?: boolean
}

/** What screens use of the TV focus engine. */
export interface FocusFacade {
  remember(group: string, id: string): void
  lastIn(group: string): string | undefined
  focusItem(id: string): boolean
  focusGroup(group: string): boolean
  pushTrap(group: string): () => void
  pushBack(handler: () => boolean): () => void
  handle(action: FocusAction): boolean
  startScreen(): void
  readonly goneOn: boolean
  readonly current: FocusItem | undefined
}

export interface FocusEngine {
  focus: FocusFacade
  focusable: (element: HTMLElement, options: FocusOptions) => { update(options: FocusOptions): void; destroy(): void }
  keepFocus(change: () => void): void
  onKeydown(event: KeyboardEvent): void
  mountShellFocus(navigationReady?: Promise<unknown>): () => void
}

let engine: FocusEngine | undefined

/** Given once on a TV, before anything is mounted. */
export const useEngine = (loaded: FocusEngine): void => {
  engine = loaded
}

/** Whether a remote moves the focus. */
export const hasRemote = (): boolean => engine !== undefined

const nothing = () => {}

/** Works before and without the engine, so that screens need not ask what they run on. */
export const focus: FocusFacade = {
  remember: (group, id) => engine?.focus.remember(group, id),
  lastIn: (group) => engine?.focus.lastIn(group),
  focusItem: (id) => engine?.focus.focusItem(id) ?? false,
  focusGroup: (group) => engine?.focus.focusGroup(group) ?? false,
  pushTrap: (group) => engine?.focus.pushTrap(group) ?? nothing,
  pushBack: (handler) => engine?.focus.pushBack(handler) ?? nothing,
  handle: (action) => engine?.focus.handle(action) ?? false,
  startScreen: () => engine?.focus.startScreen(),
  get goneOn() {
    return engine?.focus.goneOn ?? false
  },
  get current() {
    return engine?.focus.current
  },
}

/** Registers a control with the engine; every screen marks its controls with it. */
export const focusable: Action<HTMLElement, FocusOptions> = (element, options) => engine?.focusable(element, options)

/** Runs a change that may re-create the focused control and puts the focus back on it. */
export function keepFocus(change: () => void): void {
  if (engine) engine.keepFocus(change)
  else change()
}

export const onKeydown = (event: KeyboardEvent): void => engine?.onKeydown(event)

export const mountShellFocus = (navigationReady?: Promise<unknown>): (() => void) =>
  engine?.mountShellFocus(navigationReady) ?? nothing
