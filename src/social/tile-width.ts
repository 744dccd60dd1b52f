import { leastTileWidth } from '#core/lists/tile-width.ts'

/** Lists are short, so a phone shows their titles larger than the library's. */
export const tileWidth = Math.max(124, leastTileWidth)
