/** A newer build that a native shell can install. */
export interface UpdateCandidate {
  version: string
  url: string
  /** False when the app cannot install it itself and `url` is a download for the user. */
  inPlace?: boolean
  size?: number
}

/** The self-update of a native shell. */
export interface Updater {
  check(): Promise<UpdateCandidate | undefined>
  apply(url: string): Promise<unknown>
  info?(): Promise<{ version: string; selfUpdate: boolean }>
  /** Passes on the shell's own record of a running update; answers the end of the calls. */
  onProgress?(callback: (progress: unknown) => void): () => void
  /** Tells when an installed update did not start and was taken back; answers the end of the calls. */
  onUndone?(callback: (update: { version: string }) => void): () => void
}
