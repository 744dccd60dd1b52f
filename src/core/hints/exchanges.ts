/** Which hints the selected profile has put away, and whether it wants any. */
export interface HintSettings {
  enabled: boolean
  dismissed: string[]
}

export interface HintExchanges {
  '/me/hints': {
    get: { answer: HintSettings }
    put: { body: { enabled: boolean }; answer: HintSettings }
    /** Forgets what was put away. */
    delete: { answer: HintSettings }
  }
  '/me/hints/{hint_id}': { put: { path: { hint_id: string }; answer: undefined } }
}
