import { device } from '../tv/device.ts'

/** The least width of a card in a grid, in pixels. */
export const leastTileWidth = { tv: 190, desktop: 150, phone: 104 }[device.kind]
