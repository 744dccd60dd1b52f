/** Whether the page asks which device to send its playback to. */
class HandoffSheetState {
  open = $state(false)

  show = (): void => {
    this.open = true
  }

  hide = (): void => {
    this.open = false
  }
}

export const handoffSheet = new HandoffSheetState()
