/*
 * Maps each console tab to a component that is imported only when the tab is loaded, and to a
 * function that picks its properties from what the console holds. The console can treat every
 * entry alike: call `load`, then pass the result of `props` to the component.
 */
import type { Component } from 'svelte'
import type { AdminStore } from '../store.svelte.ts'
import type { AdminTab } from './tabs.ts'

/** What the console has to hand out. `id` names the integration of the address. */
export interface Given {
  store: AdminStore
  id: string
}

/**
 * The property types are erased here, so `load` and `props` must come from the same entry.
 */
export interface TabView {
  load(): Promise<{ default: Component<object> }>
  props(given: Given): object
}

/**
 * `NoInfer` lets the component alone determine `Props`, so properties that do not fit it are an
 * error at the entry. The cast then drops that type, because the table holds components with
 * different properties.
 */
const view = <Props extends object>(
  load: () => Promise<{ default: Component<Props> }>,
  props: (given: Given) => NoInfer<Props>,
) => ({ load, props }) as unknown as TabView

/**
 * Passes on the store alone, so a component does not receive an `id` it has no use for.
 */
const withStore = ({ store }: Given) => ({ store })

/** What each tab shows, loaded on demand, and its properties. `integration` is the editor of one integration. */
export const tabViews: Record<AdminTab | 'integration', TabView> = {
  resources: view(() => import('../resources/Resources.svelte'), withStore),
  people: view(
    () => import('#social/Sharing.svelte'),
    () => ({ embedded: true }),
  ),
  storage: view(() => import('../storage/StorageSettings.svelte'), withStore),
  jobs: view(() => import('../jobs/Jobs.svelte'), withStore),
  alerts: view(() => import('../alerts/Alerts.svelte'), withStore),
  libraries: view(
    () => import('../libraries/Libraries.svelte'),
    () => ({}),
  ),
  cleanup: view(() => import('../cleanup/Cleanup.svelte'), withStore),
  integrations: view(() => import('../integrations/Integrations.svelte'), withStore),
  integration: view(
    () => import('../integrations/IntegrationEdit.svelte'),
    ({ store, id }) => ({ store, id }),
  ),
  limits: view(() => import('../limits/LimitsTab.svelte'), withStore),
  guest: view(
    () => import('../guest/Guest.svelte'),
    () => ({}),
  ),
  updates: view(() => import('../updates/Updates.svelte'), withStore),
  security: view(
    () => import('../security/GeoIP.svelte'),
    () => ({}),
  ),
  signin: view(() => import('../providers/SignInProvidersTab.svelte'), withStore),
  backups: view(() => import('../backups/BackupsTab.svelte'), withStore),
}
