/** How requests, the player and the hub reach the banners, which fill this in when they start. */
export const alerts = {
  /** The server has refused this build. */
  outdated: false,
  confirmLoss: (): Promise<boolean> => Promise.resolve(false),
  showUpdateToast() {},
  showServerUpdating() {},
}
