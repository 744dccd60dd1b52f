/** Whether this page can keep downloads at all. */
export const offlineSupported = (): boolean =>
  typeof window !== 'undefined' &&
  window.isSecureContext &&
  typeof indexedDB !== 'undefined' &&
  typeof navigator.storage?.estimate === 'function'
