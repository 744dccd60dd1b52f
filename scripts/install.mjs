// Runs before anything is installed, so it needs nothing but Node: makes the packages match the lock file.
import { execSync } from 'node:child_process'
import { readFileSync } from 'node:fs'

const OLDEST = [20, 19]

const [major = 0, minor = 0] = process.versions.node.split('.').map(Number)
if (major < OLDEST[0] || (major === OLDEST[0] && minor < OLDEST[1])) {
  console.error(`Orvan needs Node ${OLDEST.join('.')} or newer; this is ${process.versions.node}.`)
  process.exit(1)
}

const packagesOf = (file) => {
  try {
    return JSON.parse(readFileSync(new URL(`../${file}`, import.meta.url), 'utf8')).packages
  } catch {
    return {}
  }
}

const installed = packagesOf('node_modules/.package-lock.json')
const complete = Object.entries(packagesOf('package-lock.json')).every(
  ([path, { version, optional }]) => !path || optional || installed[path]?.version === version,
)
if (!complete) {
  // Tests use the system's Chromium.
  const env = { ...process.env, PLAYWRIGHT_SKIP_BROWSER_DOWNLOAD: '1' }
  execSync('npm ci', { cwd: new URL('..', import.meta.url), env, stdio: 'inherit' })
}
