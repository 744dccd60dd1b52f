import { accessSync, constants } from 'node:fs'
import { delimiter, join } from 'node:path'
import { type Browser, type BrowserContext, type BrowserContextOptions, chromium } from 'playwright-core'

const NAMES = ['chromium', 'chromium-browser', 'google-chrome-stable', 'google-chrome']

/** The browser for tests and pictures: the one named by CHROMIUM, else the first on PATH. */
export function findChromium(): string | undefined {
  if (process.env.CHROMIUM) return process.env.CHROMIUM
  for (const folder of (process.env.PATH ?? '').split(delimiter)) {
    for (const name of NAMES) {
      const file = join(folder, name)
      try {
        accessSync(file, constants.X_OK)
        return file
      } catch {
        // not here
      }
    }
  }
  return
}

export const NO_CHROMIUM = 'No Chromium found: install it, or name one in the variable CHROMIUM.'

function launchOptions() {
  const executablePath = findChromium()
  if (!executablePath) throw new Error(NO_CHROMIUM)
  // Every script of the driver counts as a gesture: without this, a video starts only if one happens to come first.
  const args = ['--autoplay-policy=no-user-gesture-required']
  // Scroll bars take room, and hidden ones hide what that breaks.
  return { executablePath, args, ignoreDefaultArgs: ['--hide-scrollbars'] }
}

export const launchChromium = (): Promise<Browser> => chromium.launch(launchOptions())

/** A browser whose profile lies in a folder, and outlives it. */
export const launchProfile = (folder: string, options: BrowserContextOptions): Promise<BrowserContext> =>
  chromium.launchPersistentContext(folder, { ...launchOptions(), ...options })
