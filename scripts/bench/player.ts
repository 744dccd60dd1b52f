import { copyFile, writeFile } from 'node:fs/promises'
import type { Page } from 'playwright-core'
import { type Bench, median, printMemory, printTime, repeat, type Shown, shownAt, weigh, withPage } from './bench.ts'

const FILM = 'a-coat-for-every-weather'
const EPISODE = 'atlas-of-the-deep-s1e01'
/** A minute of each makes an hour. */
const EPISODES = 60

/** Notes in the page how long after the next press the first picture stands. */
const watchPicture = () => {
  addEventListener(
    'click',
    ({ timeStamp }) => {
      const observer = new MutationObserver(() => {
        const video = document.querySelector('video')
        if (!video) return
        observer.disconnect()
        video.requestVideoFrameCallback(() => {
          ;(globalThis as Shown).shownAt = performance.now() - timeStamp
        })
      })
      observer.observe(document, { childList: true, subtree: true })
    },
    { capture: true, once: true },
  )
}

/** From the press on Play until the first picture. */
async function timePicture(page: Page, address: string, play: string): Promise<number> {
  const start = async () => {
    await page.goto(address)
    await page.waitForLoadState('networkidle')
    await page.evaluate(watchPicture)
    const button = page.locator(play).first()
    // As quick as a hand that knows where it goes.
    await button.hover()
    await page.waitForTimeout(150)
    await button.click()
    return shownAt(page)
  }
  await start()
  return median(await repeat(start))
}

/** A page that only asks for the same plan as the application did, and plays it with the same library. */
async function barePlayer({ house, dist }: Bench): Promise<string> {
  const { body } = house.control.playbackLog().findLast(({ kind }) => kind === 'start') ?? {}
  const request = {
    method: 'POST',
    headers: { 'Content-Type': 'application/json', 'X-Orvan-Client': 'web/bare' },
    body: JSON.stringify(body),
  }
  await copyFile('node_modules/hls.js/dist/hls.min.js', `${dist}/hls.min.js`)
  await writeFile(
    `${dist}/bare.html`,
    `<!doctype html><script src="hls.min.js"></script><button>Play</button><script type="module">
      document.querySelector('button').onclick = async () => {
        const answer = await fetch('api/v1/playback/${FILM}/start', ${JSON.stringify(request)})
        const { url, start_s } = await answer.json()
        const video = document.body.appendChild(document.createElement('video'))
        video.style.cssText = 'position: fixed; inset: 0; width: 100%; height: 100%'
        const stream = new Hls({ startPosition: start_s })
        stream.loadSource(url)
        stream.attachMedia(video)
        video.play()
      }
    </script>`,
  )
  return 'bare.html'
}

/** The memory in use after the first episodes, and after an hour of them. */
async function weighEvening(page: Page): Promise<[before: number, after: number]> {
  const plays = () =>
    page.waitForFunction(() => {
      const video = document.querySelector('video')
      return video && !video.paused && video.currentTime > 0.5 && video.currentTime < 60
    })
  const watch = async (episodes: number) => {
    for (let i = 0; i < episodes; i++) {
      const old = page.url()
      await page.keyboard.press(i % 2 ? 'Shift+P' : 'Shift+N')
      await page.waitForURL((url) => url.href !== old)
      await plays()
    }
    return weigh(page)
  }
  await page.goto(`play/${EPISODE}?t=0`)
  await plays()
  // The first round makes the browser compile what runs often, and that stays.
  return [await watch(EPISODES / 2), await watch(EPISODES)]
}

export async function benchPlayer(bench: Bench): Promise<void> {
  const own = await withPage(bench, (page) => timePicture(page, `film/${FILM}`, 'main a[href*="/play/"]'))
  const bare = await barePlayer(bench)
  const plain = await withPage(bench, (page) => timePicture(page, bare, 'button'))
  printTime('Play until the first picture', own, plain)
  printMemory(`an hour of ${EPISODES} short episodes`, ...(await withPage(bench, weighEvening)))
}
