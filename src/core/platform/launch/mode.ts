import { local } from '../../plain/storage.ts'

export const MODE_KEY = 'orvan.shell.mode'

/** Without one the shell asks for a server. A change takes effect with the next load of the page. */
export type ShellMode = 'connected' | 'standalone'

export type KeptTexts = typeof local

export const storedMode = (storage = local): string | null => storage.get(MODE_KEY)
export const chooseMode = (mode: ShellMode, storage = local): void => storage.set(MODE_KEY, mode)
export const forgetMode = (storage = local): void => storage.set(MODE_KEY, null)

export const restartPage = (): void => location.reload()

/** Starts again at the question for a server; the saved ones stay. */
export function changeServer(restart = restartPage): void {
  forgetMode()
  restart()
}
