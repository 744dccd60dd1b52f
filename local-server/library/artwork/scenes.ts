/*
 * Maps a scene name to what it takes to paint it: a drawing function, the moods its colours may
 * come from, and the spots where a title can stand. A name found in the `kinds` table is served
 * from there; one outside it is taken as an icon, and icons share one list of moods and one calm
 * spot. `placeOf` turns the scene of a story into the scene for one of its parts. Chance comes in
 * through the `Random` that the caller hands over.
 */
import type { Random } from '../random.ts'
import { beams, cutouts, deco, dots, glows, rings, shapes, threads, waves } from './abstract.ts'
import type { Canvas } from './canvas.ts'
import { type Mood, type Palette, paletteOf } from './colour.ts'
import { deepSea, desert, field, forest, lighthouse, mountains, sea, snow } from './nature.ts'
import { balloons, blinds, city, rails, rain, road, room, space, stage } from './places.ts'
import { type Thing, thing } from './things.ts'

interface SceneKind {
  draw: (c: Canvas) => void
  moods: Mood[]
  /** Where a title can stand without covering what matters. */
  calm: ('top' | 'bottom' | 'panel')[]
}

/**
 * `satisfies` checks each row but keeps the literal keys, from which `Scene` is made. Annotating
 * the table as `Record<string, SceneKind>` instead would let `Scene` accept any string.
 */
const kinds = {
  mountains: { draw: mountains, moods: ['dusk', 'dawn', 'night', 'ice', 'rose', 'forest'], calm: ['top', 'bottom'] },
  forest: { draw: forest, moods: ['forest', 'night', 'autumn', 'dawn', 'ice'], calm: ['top'] },
  sea: { draw: sea, moods: ['sea', 'dusk', 'night', 'dawn', 'ice', 'rose'], calm: ['top', 'bottom'] },
  lighthouse: { draw: lighthouse, moods: ['night', 'sea', 'dusk', 'ice'], calm: ['bottom', 'top'] },
  desert: { draw: desert, moods: ['sand', 'ember', 'dusk', 'rose'], calm: ['bottom', 'top'] },
  snow: { draw: snow, moods: ['ice', 'night', 'dusk'], calm: ['top'] },
  field: { draw: field, moods: ['autumn', 'dusk', 'sand', 'rose', 'dawn'], calm: ['top', 'bottom'] },
  deepSea: { draw: deepSea, moods: ['sea', 'night', 'ice'], calm: ['bottom'] },
  city: { draw: city, moods: ['night', 'neon', 'dusk', 'noir', 'ember'], calm: ['top', 'bottom'] },
  rain: { draw: rain, moods: ['noir', 'neon', 'night', 'dusk', 'autumn'], calm: ['top'] },
  road: { draw: road, moods: ['dusk', 'sand', 'dawn', 'ember', 'ice'], calm: ['top'] },
  rails: { draw: rails, moods: ['dusk', 'dawn', 'autumn', 'sea', 'noir'], calm: ['top'] },
  room: { draw: room, moods: ['noir', 'autumn', 'ember', 'night', 'rose'], calm: ['top'] },
  blinds: { draw: blinds, moods: ['noir', 'ember', 'night'], calm: ['bottom'] },
  space: { draw: space, moods: ['night', 'neon', 'ember', 'dusk', 'sea'], calm: ['top', 'bottom'] },
  stage: { draw: stage, moods: ['ember', 'rose', 'noir', 'night', 'neon'], calm: ['top'] },
  balloons: { draw: balloons, moods: ['candy', 'dawn', 'sea'], calm: ['bottom'] },
  shapes: { draw: shapes, moods: ['candy', 'ink', 'dusk', 'autumn', 'sea'], calm: ['panel'] },
  deco: { draw: deco, moods: ['noir', 'ember', 'autumn', 'night', 'sea'], calm: ['bottom'] },
  rings: { draw: rings, moods: ['ink', 'ember', 'neon', 'noir', 'sea'], calm: ['panel'] },
  cutouts: { draw: cutouts, moods: ['candy', 'rose', 'forest', 'autumn', 'ink'], calm: ['panel'] },
  beams: { draw: beams, moods: ['ink', 'ember', 'noir'], calm: ['panel'] },
  waves: { draw: waves, moods: ['dusk', 'sea', 'rose', 'neon', 'dawn', 'autumn'], calm: ['panel', 'top'] },
  glows: { draw: glows, moods: ['dusk', 'neon', 'rose', 'sea', 'dawn', 'ember'], calm: ['top', 'bottom'] },
  threads: { draw: threads, moods: ['night', 'neon', 'sea', 'ember', 'noir'], calm: ['bottom'] },
  dots: { draw: dots, moods: ['ink', 'candy', 'sea', 'rose', 'ember', 'night'], calm: ['bottom'] },
} satisfies Record<string, SceneKind>

const thingMoods: Mood[] = ['candy', 'ink', 'ember', 'noir', 'rose', 'sea', 'autumn', 'night']

/** A scene by name, or the name of a thing that stands alone. */
export type Scene = keyof typeof kinds | Thing

/**
 * Own keys only, so that inherited names such as `toString` do not pass. A name that is both a
 * kind and an icon counts as the kind.
 */
const isKind = (scene: Scene): scene is keyof typeof kinds => Object.hasOwn(kinds, scene)

export const coloursFor = (scene: Scene, random: Random): Palette =>
  paletteOf(random.pick<Mood>(isKind(scene) ? kinds[scene].moods : thingMoods), random.whole(0, 2))

export const calmOf = (scene: Scene): SceneKind['calm'] => (isKind(scene) ? kinds[scene].calm : ['bottom'])

export function draw(c: Canvas, scene: Scene): void {
  if (isKind(scene)) kinds[scene].draw(c)
  else thing(c, scene)
}

const outdoors: Scene[] = ['mountains', 'field', 'road', 'forest', 'sea', 'snow', 'desert', 'lighthouse']
const inTown: Scene[] = ['city', 'room', 'rain', 'rails', 'stage', 'road', 'blinds']
/**
 * Kinds that show no place. A new abstract kind has to be added here too, or `placeOf` takes it
 * for a place.
 */
const flat: Scene[] = ['shapes', 'rings', 'cutouts', 'beams', 'dots', 'threads', 'deco', 'glows', 'waves']

/** Where a story takes place, part by part. What stands for it on a poster is no place: it plays somewhere else. */
export function placeOf(scene: Scene, random: Random, part: number): Scene {
  const isPlace = isKind(scene) && !flat.includes(scene)
  // Parts 0, 3, 6 and so on return to the scene itself, without drawing from `random`.
  if (isPlace && part % 3 === 0) return scene
  // A place outside the town list, `space` or `deepSea` for example, gets outdoor neighbours.
  // `road` stands in both lists and counts as town here.
  const around = (isPlace ? !inTown.includes(scene) : random.chance(0.5)) ? outdoors : inTown
  // The part shifts the draw, so that the same draw gives neighbouring parts different scenes. In
  // town, with seven entries, a draw of 5 in part 4 gives 9 % 7 = 2, which is `rain`.
  return around[(random.whole(0, around.length - 1) + part) % around.length] as Scene
}
