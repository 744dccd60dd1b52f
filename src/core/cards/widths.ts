import { device } from '../tv/device.ts'

type Widths = Record<typeof device.kind, number>

const here = (widths: Widths): number => widths[device.kind]

/** How wide cards are on this device, in pixels. */
export const cardWidth = {
  /** At least, in a long grid: it widens them until the row is full. */
  grid: here({ tv: 190, desktop: 150, phone: 104 }),
  /** In a row that scrolls sideways, and at least in a short list. */
  row: here({ tv: 190, desktop: 150, phone: 124 }),
  /** At least, among the works of one person. */
  work: here({ tv: 190, desktop: 130, phone: 130 }),
  /** A title like the one that is open. */
  similar: here({ tv: 190, desktop: 130, phone: 130 }),
  /** An album of an artist. */
  album: 160,
  /** Somebody who took part. */
  face: here({ tv: 160, desktop: 116, phone: 110 }),
}
