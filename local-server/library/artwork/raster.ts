import { encode } from 'blurhash'
import sharp from 'sharp'
import { randomOf } from '../random.ts'

/** Paper has grain; without it wide gradients fall into bands. */
const grain = await (async () => {
  const size = 256
  const random = randomOf('grain')
  const noise = Uint8Array.from({ length: size * size }, () => random.whole(116, 140))
  return sharp(noise, { raw: { width: size, height: size, channels: 1 } })
    .png()
    .toBuffer()
})()

const drawn = (svg: string, width: number) => {
  const own = Number(/viewBox="0 0 (\d+)/.exec(svg)?.[1])
  return sharp(Buffer.from(svg), { density: (72 * width) / own }).resize(width)
}

/** A picture as browsers get it: drawn once here, cheap to decode and to scroll there. */
export function toJpeg(svg: string, width: number): Promise<Buffer> {
  const picture = drawn(svg, width)
  // Small ones show no bands, and the grain does not fit into them.
  if (width >= 480) picture.composite([{ input: grain, tile: true, blend: 'soft-light' }])
  return picture.jpeg({ quality: 84, chromaSubsampling: '4:4:4' }).toBuffer()
}

/** For pictures that one can see through. */
export const toPng = (svg: string, width: number): Promise<Buffer> =>
  drawn(svg, width).png({ palette: true }).toBuffer()

/** The BlurHash of a picture, from a thumbnail of it. */
export async function placeholderOf(svg: string): Promise<string> {
  const { data, info } = await drawn(svg, 24).ensureAlpha().raw().toBuffer({ resolveWithObject: true })
  const [x, y] = info.width > info.height ? [4, 3] : info.width < info.height ? [3, 4] : [4, 4]
  return encode(new Uint8ClampedArray(data), info.width, info.height, x, y)
}
