/*
 * Offers made-up application builds and the route that serves them. Both sides get their bytes
 * from `contentOf`, so the listed size and checksum hold for the download without any file on
 * disk.
 */
import { createHash } from 'node:crypto'
import { Hono } from 'hono'
import type { NativeAppBuild } from '#core/app/meta.svelte.ts'

/**
 * Platform, file name and lowest system version, in the order that `sampleApps` unpacks.
 */
const platforms: [string, string, string][] = [
  ['macos-arm64', 'Orvan.dmg', '14.0'],
  ['android-arm64-v8a', 'Orvan-arm64.apk', '8.0'],
  ['android-armeabi-v7a', 'Orvan-armv7.apk', '8.0'],
  ['android-automotive', 'Orvan-car.apk', '10'],
]

/**
 * Has to give the same bytes for the same name every time, or the checksum would no longer fit.
 */
const contentOf = (asset: string) =>
  Buffer.from(`This sample server has no ${asset}; this text stands for it.\n`.repeat(999))
const sha256 = (data: string | Buffer) => createHash('sha256').update(data).digest('hex')

/** Builds whose sizes and checksums are true to what is downloaded. */
export const sampleApps = (root: string, version: string): NativeAppBuild[] =>
  platforms.map(([platform, asset, min_os]) => {
    const content = contentOf(asset)
    return {
      platform,
      asset,
      url: `${root}/m/apps/${asset}`,
      version,
      size: content.length,
      sha256: sha256(content),
      min_os,
      signing_key_fingerprint: sha256('sample signing key'),
    }
  })

export const appDownloads = new Hono().get('/apps/:asset', ({ req, notFound }) => {
  const asset = req.param('asset')
  // Only listed names get through, so the name in the header is one from the table.
  if (!platforms.some(([, name]) => name === asset)) return notFound()
  return new Response(contentOf(asset), { headers: { 'Content-Disposition': `attachment; filename="${asset}"` } })
})
