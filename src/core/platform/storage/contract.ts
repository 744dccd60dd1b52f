import type { Bytes } from './bytes.ts'
import type { Backend, DownloadRecord, OutboxOp } from './records.ts'

/** A place where downloads are kept. */
export interface StorageLocation {
  id: string
  kind: string
  label: string
  removable: boolean
  mounted?: boolean
  free(): Promise<{ free: number; total: number }>
}

/** One part on its way into a store; it is there only once it has ended. */
export interface PartWriter {
  /** The caller may fill the chunk's memory anew once this has settled. */
  add(chunk: Bytes): Promise<void>
  end(): Promise<void>
  /** Never fails. */
  abort(): Promise<void>
}

/** Keeps a file as numbered parts. */
export interface PartStore {
  name: Backend
  write(file: string, index: number, bytes: Blob): Promise<void>
  /** Where a part can be written as it arrives. */
  open?(file: string, index: number): Promise<PartWriter>
  /** Nothing only when there is no such part: a part that cannot be read now is a failure. */
  read(file: string, index: number): Promise<Blob | undefined>
  /** Takes away what a crash has left of a part that was being written. Never fails. */
  tidy?(file: string): Promise<void>
  /** Whether a part of a former file of that name is still open, so that no new one can be written in its place. */
  isHeld?(file: string): Promise<boolean>
  /** Every part of the file; none is no error. */
  remove(file: string): Promise<void>
}

/** Every call is a transaction of its own. */
export interface Table<T> {
  get(key: string): Promise<T | undefined>
  put(record: T): Promise<void>
  delete(key: string): Promise<void>
  all(): Promise<T[]>
  /**
   * Reads and writes in one transaction, so that no other writer comes between. `change` answers what to store (under
   * a new key, the old one goes), or nothing to leave all as it is. Answers what is stored afterwards.
   */
  update(key: string, change: (stored: T | undefined) => T | undefined): Promise<T | undefined>
}

export interface Tables {
  downloads: Table<DownloadRecord>
  outbox: Table<OutboxOp>
}

export interface StorageQuota {
  estimate(): Promise<{ usage: number; quota: number }>
  /** Whether what is stored is now safe from eviction. */
  persist(): Promise<boolean>
}

export interface FolderEntry {
  name: string
  kind: 'file' | 'directory'
}

/** A folder that the user picked. Paths are relative to it and separated by "/"; `list('.')` lists the folder itself. */
export interface PickedFolder {
  name: string
  maxFileSize?: number
  /** The Android shell's handle of the folder. */
  id?: string
  /** The macOS shell's handle of the folder. */
  token?: string
  /** The browser's handle of the folder, through which a worker reaches it too. */
  handle?: FileSystemDirectoryHandle
  stat(path: string): Promise<{ size: number } | undefined>
  list(path: string): Promise<FolderEntry[]>
  /** A shell may give fewer bytes than asked for: `readRange` reads on. */
  read(path: string, offset?: number, length?: number): Promise<Blob | undefined>
  /** Creates missing directories. */
  write(path: string, bytes: Blob): Promise<void>
  rename?(from: string, to: string): Promise<void>
  /** An absent file is no error. */
  remove(path: string): Promise<void>
  free?(): Promise<number | undefined>
}

export interface FolderPicker {
  /** Nothing when the user cancels. */
  pick(mode: 'read' | 'readwrite'): Promise<PickedFolder | undefined>
}

export interface AdoptSource {
  files: PickedFolder
  path: string
}

export type OnCopy = (progress: { bytes: number; size: number }) => void

/** Everything that the offline store needs of one location. */
export interface StorageAdapter {
  location: StorageLocation
  backend: Backend
  partSize: number
  parts: PartStore
  /** The part store that was chosen on an earlier day: an update of the browser may bring a better one. */
  partsOf?(backend: Backend): Promise<PartStore | undefined>
  tables: Tables
  quota: StorageQuota
  files?: FolderPicker
  /** Copies a file of a picked folder into `parts`; fails with `AdoptError` unless it has that digest. */
  adopt?(file: string, source: AdoptSource, sha256: string, onProgress?: OnCopy): Promise<void>
  move?(key: string, target: StorageAdapter, onProgress?: OnCopy): Promise<DownloadRecord>
  /** An address that a media element plays without the bytes passing through the page. */
  url?(file: string): Promise<string | undefined>
}

export interface DownloadJob {
  /** Of the record to fill. */
  key: string
  url: string
  /** The order of the queue. */
  requestedAt: number
  wifiOnly: boolean
  sha256?: string
}

export interface DownloadProgress {
  /** Received, whether stored yet or not. */
  bytes: number
  stored: number
  /** 0 while nobody knows it. */
  size: number
}

export interface Downloader {
  /** Answers the record as it ended; throws `UrlGoneError` when the address is good no more. */
  run(job: DownloadJob, signal: AbortSignal, onProgress: (progress: DownloadProgress) => void): Promise<DownloadRecord>
  /** What a shell still transfers for an earlier page. */
  resume?(): Promise<DownloadJob[]>
}
