/*
 * Draws and encodes sample clips with ffmpeg, in a temporary folder that the steps share and the
 * last line removes. `film` pipes raw frames into one master, then encodes it at three heights
 * with pictures laid over it. `sound` and `piece` have `played` write two rounds and an ending as
 * raw samples, compress them and cut away the first round, so that what is kept begins with notes
 * still ringing from the round before. Names on the command line choose which of the three run.
 */
import { execFile, spawn } from 'node:child_process'
import { once } from 'node:events'
import { copyFile, mkdtemp, readFile, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { promisify } from 'node:util'
import sharp from 'sharp'
import { Canvas } from '../library/artwork/canvas.ts'
import { paletteOf } from '../library/artwork/colour.ts'
import { outline, type TypeStyle, widthOf } from '../library/artwork/type.ts'
import { randomOf } from '../library/random.ts'
import { LINE_EVERY_S, LINE_S, lines } from '../playback/lines.ts'
import { movie, readTrack } from '../playback/mp4.ts'
import { DIAL, FPS, frames, HEIGHT, INK, SECONDS, WIDTH } from './film.ts'
import { interleave, type PieceName, perform, pieces, RATE } from './music.ts'

/*
 * Makes the sample clips beside this file: `npx tsx local-server/media/make.ts`, which needs ffmpeg and some minutes.
 * All of them can be repeated without a seam.
 */

const run = promisify(execFile)
const work = await mkdtemp(join(tmpdir(), 'clips-'))
const ffmpeg = (...args: string[]) => run('ffmpeg', ['-y', '-v', 'error', ...args])
const target = (name: string) => join(import.meta.dirname, name)

/** Something to lay over the picture. */
async function layer(name: string, draw: (c: Canvas) => void): Promise<string> {
  const c = new Canvas(WIDTH, HEIGHT, randomOf(name), paletteOf('night', 0))
  draw(c)
  const file = join(work, `${name}.png`)
  await sharp(Buffer.from(c.svg())).png().toFile(file)
  return file
}

/** How high the picture is, beside its dial. */
const label = (height: number) =>
  layer(`${height}p`, (c) => c.path(outline(`${height}p`, DIAL.x + 44, DIAL.y + 14, { weight: 600, size: 40 }), INK))

const subtitle = (line: string, i: number) =>
  layer(`line ${i}`, (c) => {
    const style: TypeStyle = { weight: 500, size: 56 }
    for (const [k, text] of line.replaceAll('*', '').split('\n').entries()) {
      // Each line is centred by itself: in a width of 1920, text 800 wide starts at 560. The
      // second line sits 70 below the first.
      const letters = outline(text, (WIDTH - widthOf(text, style)) / 2, HEIGHT - 130 + k * 70, style)
      c.path(letters, '#fff', 'stroke="#000" stroke-opacity="0.6" stroke-width="6" paint-order="stroke"')
    }
  })

async function film(): Promise<void> {
  const master = join(work, 'master.mkv')
  const size = `${WIDTH}x${HEIGHT}`
  const lossless = ['-c:v', 'libx264', '-preset', 'ultrafast', '-qp', '0', master]
  const encoder = spawn(
    'ffmpeg',
    ['-y', '-v', 'error', '-f', 'rawvideo', '-pix_fmt', 'rgb24', '-s', size, '-r', `${FPS}`, '-i', '-', ...lossless],
    { stdio: ['pipe', 'inherit', 'inherit'] },
  )
  // `write` answers false once the pipe's buffer is full. Without the wait, frames would pile up
  // in memory whenever the encoder is the slower side.
  for await (const frame of frames()) if (!encoder.stdin.write(frame)) await once(encoder.stdin, 'drain')
  encoder.stdin.end()
  // ffmpeg finishes the master only after its input has ended, and the encodes below read that
  // file.
  await once(encoder, 'close')

  const encode = async (name: string, height: number, quality: number, drawn: { file: string; when?: string }[]) => {
    // Input 0 is the master, so picture i is input i + 1. Each overlay takes the result of the one
    // before under the same label: two pictures give `[0][1]overlay[v];[v][2]overlay[v]`. A
    // picture without `when` stays throughout.
    const layers = drawn.map(
      ({ when }, i) => `[${i ? 'v' : '0'}][${i + 1}]overlay${when ? `=enable='${when}'` : ''}[v]`,
    )
    // The overlays come before the scaling, since they are drawn at the size of the master. A
    // width of -2 keeps the proportions and rounds to an even number, which yuv420p needs: 16:9 at
    // 480 high gives 854, not 853.3.
    await ffmpeg(
      ...['-i', master, ...drawn.flatMap(({ file }) => ['-i', file])],
      ...['-filter_complex', `${layers.join(';')};[v]scale=-2:${height}[out]`, '-map', '[out]'],
      ...['-c:v', 'libx264', '-preset', 'slower', '-tune', 'animation', '-crf', `${quality}`, '-pix_fmt', 'yuv420p'],
      // Segments of four seconds that begin with a whole picture and are sent in the order in which they are shown.
      ...[
        '-refs',
        '3',
        '-bf',
        '0',
        '-g',
        `${4 * FPS}`,
        '-keyint_min',
        `${4 * FPS}`,
        '-sc_threshold',
        '0',
        '-an',
        join(work, name),
      ],
    )
    // Reached only when ffmpeg has succeeded, so a failed encode leaves an earlier clip alone.
    await copyFile(join(work, name), target(name))
  }
  const subtitles = await Promise.all(
    (lines.en ?? []).map(async (line, i) => ({
      file: await subtitle(line, i),
      when: `between(t,${i * LINE_EVERY_S},${i * LINE_EVERY_S + LINE_S})`,
    })),
  )
  await encode('film-1080.mp4', 1080, 32, [{ file: await label(1080) }])
  await encode('film-720.mp4', 720, 30, [{ file: await label(720) }])
  await encode('film-480.mp4', 480, 29, [{ file: await label(480) }])
  await encode('film-720-subtitled.mp4', 720, 31, [{ file: await label(720) }, ...subtitles])
}

const raw = ['-f', 'f32le', '-ar', `${RATE}`, '-ac', '2']

async function played(name: PieceName, seconds: number, last: number): Promise<string> {
  const file = join(work, `${name}.raw`)
  await writeFile(file, interleave(perform(name, seconds, last)))
  return file
}

/** The film's sound: the second of two rounds, which begins as it ends. */
async function sound(name: PieceName, file: string): Promise<void> {
  const both = join(work, file)
  const source = await played(name, SECONDS, 4)
  await ffmpeg(...raw, '-i', source, '-c:a', 'aac', '-b:a', '40k', '-ar', '32000', '-movflags', '+faststart', both)
  const track = readTrack(new Uint8Array(await readFile(both)))
  // One round counted in frames: 24 s at a timescale of 32000 and a step of 1024 would be 750. It
  // serves as an index, so a round must be a whole number of frames.
  const from = (SECONDS * track.timescale) / track.step
  const sizes = track.sizes.slice(from, 2 * from)
  const data = track.data.subarray(track.offsets[from], track.offsets[2 * from])
  // One offset more than there are sizes, for the end of the last frame. They count from the start
  // of the cut data.
  const offsets = track.offsets.slice(from, 2 * from + 1).map((offset) => offset - (track.offsets[from] ?? 0))
  const clip = movie([{ ...track, sizes, offsets, data }], SECONDS)
  await writeFile(target(file), clip.read(0, clip.size))
}

/** A piece of music as MP3 frames of 24 ms, all of one size: one round that can be repeated, then its end. */
async function piece(name: PieceName): Promise<void> {
  const [round, last] = [48, 6]
  const source = await played(name, round, last)
  for (const [suffix, rate, channels, frame] of [
    ['', 64, 2, 192],
    ['-small', 24, 1, 72],
  ] as const) {
    const whole = join(work, `${name}${suffix}.mp3`)
    await ffmpeg(
      ...[...raw, '-i', source, '-c:a', 'libmp3lame', '-b:a', `${rate}k`, '-ac', `${channels}`],
      ...[
        '-ar',
        channels === 2 ? '48000' : '24000',
        '-reservoir',
        '0',
        '-write_xing',
        '0',
        '-id3v2_version',
        '0',
        whole,
      ],
    )
    // The encoder is one frame behind.
    const from = round / 0.024 + 1
    // With frames of one size and no tag in front, a frame's place is a multiplication. A round is
    // 2000 frames, so at 192 bytes the cut runs from frame 2001, byte 384192, up to frame 4251,
    // byte 816192.
    await writeFile(
      target(`${name}${suffix}.mp3`),
      (await readFile(whole)).subarray(from * frame, (from + (round + last) / 0.024) * frame),
    )
  }
}

const wanted = process.argv.slice(2)
const isWanted = (name: string) => wanted.length === 0 || wanted.includes(name)
if (isWanted('film')) await film()
if (isWanted('sound')) {
  await sound('harbour', 'sound-1.mp4')
  await sound('tide', 'sound-2.mp4')
}
if (isWanted('music')) for (const name of Object.keys(pieces) as PieceName[]) await piece(name)
await rm(work, { recursive: true })
