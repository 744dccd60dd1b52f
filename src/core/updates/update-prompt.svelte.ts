/**
 * `ready`: a new web build; `native`: a new version of the native app; `outdated`: the server
 * refuses this build; `schema`: a newer build has written the data on this device.
 */
export type UpdateKind = 'ready' | 'native' | 'outdated' | 'schema'

class UpdatePrompt {
  kind = $state<UpdateKind>()
  shown = $state(false)

  /** Nothing works before the page was reloaded. */
  get blocking(): boolean {
    return this.kind === 'outdated' || this.kind === 'schema'
  }
}

export const updatePrompt = new UpdatePrompt()
