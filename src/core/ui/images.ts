import { API_PREFIX, serverBase } from '../app/server.ts'
import { pictureAddress } from '../plain/picture-address.ts'
import { shellLink } from '../platform/native-shell.ts'

/** An image of the server, the catalogue or this device; `placeholder` is a BlurHash. */
export interface ImageSource {
  ref: string
  placeholder?: string | undefined
}

export type ImageAddress = (ref: string, width: number) => string

/** Only these widths are ever asked for, so that the server and every cache see few sizes. */
export const IMAGE_WIDTHS = [
  64, 80, 96, 112, 128, 160, 200, 240, 280, 320, 400, 480, 560, 640, 800, 960, 1120, 1280, 1600, 1920,
] as const

const WIDEST = 1920

export const LOCAL_IMAGE_PREFIX = 'local:'
export const MUSIC_COVER_PREFIX = 'mb:album:'

const localImages = new Map<string, string>()

/** Registers the object address of an image on this device; without one it is forgotten. */
export function setLocalImage(ref: string, address?: string): void {
  const previous = localImages.get(ref)
  if (previous && previous !== address) URL.revokeObjectURL(previous)
  if (address) localImages.set(ref, address)
  else localImages.delete(ref)
}

const address = (folder: string, ref: string, width: number) =>
  pictureAddress(serverBase() + API_PREFIX, `${folder}/${encodeURIComponent(ref)}`, `w=${width}`, shellLink.img)

/** Empty for an image of this device that is not there. */
export const imageUrl: ImageAddress = (ref, width) =>
  ref.startsWith(LOCAL_IMAGE_PREFIX) ? (localImages.get(ref) ?? '') : address('img', ref, width)

export const discoverImageUrl: ImageAddress = (ref, width) => address('discover/image', ref, width)

export const musicCoverUrl: ImageAddress = (ref, width) =>
  address('discover/music/cover', ref.slice(MUSIC_COVER_PREFIX.length), width)

/** Refs say for themselves when they name an album of the catalogue. */
export const addressOf = (ref: string, discover: boolean): ImageAddress =>
  ref.startsWith(MUSIC_COVER_PREFIX) ? musicCoverUrl : discover ? discoverImageUrl : imageUrl

export const ladderWidth = (width: number): number => IMAGE_WIDTHS.find((step) => step >= width) ?? WIDEST

/** Every step for images shown between `min` and `max` pixels wide, on screens of up to four times the density. */
export function srcsetFor(ref: string, min: number, max: number, url: ImageAddress = imageUrl): string {
  const from = ladderWidth(min)
  const to = ladderWidth(4 * max)
  return IMAGE_WIDTHS.filter((step) => step >= from && step <= to)
    .map((step) => `${url(ref, step)} ${step}w`)
    .join(', ')
}

export const discoverSrcset = (ref: string, min: number, max: number): string =>
  srcsetFor(ref, min, max, discoverImageUrl)

export const pictureSources = (ref: string, width: number, min: number, max: number, url: ImageAddress) => ({
  sizes: `${width}px`,
  srcset: srcsetFor(ref, Math.min(min, width), Math.max(max, width), url),
  src: url(ref, ladderWidth(width)),
})
