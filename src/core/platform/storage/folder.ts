import type { PickedFolder } from './contract.ts'

/** The segments of a path in a picked folder; throws for one that could lead out of it. */
export function segmentsOf(path: string): string[] {
  const segments = path.split('/')
  if (segments.some((segment) => segment === '' || segment === '.' || segment === '..')) {
    throw new Error(`path outside the folder: ${path}`)
  }
  return segments
}

/** Exactly these bytes, in as many reads as it takes; nothing when the file ends before them or is gone. */
export async function readRange(
  folder: PickedFolder,
  path: string,
  offset: number,
  length: number,
): Promise<Blob | undefined> {
  const pieces: Blob[] = []
  for (let got = 0; got < length; ) {
    const piece = await folder.read(path, offset + got, length - got)
    if (!piece?.size) return
    pieces.push(piece)
    got += piece.size
  }
  return new Blob(pieces)
}
