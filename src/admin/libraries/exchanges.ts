/** The folders that the server leaves out of every library. It judges the syntax of the entries itself. */
export interface LibraryExclusions {
  /** Folder names, globs or absolute paths. */
  patterns: string[]
  /** A path as a download service sees it, `=`, and the same path as the server sees it. */
  mount_mappings: string[]
}

export interface ExclusionsExchanges {
  '/admin/library-exclusions': {
    get: { answer: LibraryExclusions & { download_folders?: string[] } }
    put: { body: LibraryExclusions; answer: undefined }
  }
}
