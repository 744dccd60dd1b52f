/*
 * Composes lyrics for a track from ready-made verses and refrains in the language of its entry.
 * The draws are keyed by the track's id. Verses and refrain are laid out as one flat list of
 * lines, which is either returned bare or spread evenly over the song's length.
 */
import type { TrackLyrics } from '#playback/music/records.ts'
import { randomOf } from '../library/random.ts'
import type { Entry } from '../library/titles/entries.ts'

/** Verses of four lines. A refrain sings the name of its song. */
const words = {
  en: {
    verses: [
      [
        'I left the kettle singing',
        'and the window open wide,',
        'there was bread upon the table',
        'and a coat still warm inside.',
      ],
      [
        'The last train took the evening',
        'and the platform kept the rain,',
        'I counted all the lanterns',
        'and I counted them again.',
      ],
      [
        'You wrote me from the harbour',
        'in the margins of a map,',
        'with the islands all in pencil',
        'and the ocean in your lap.',
      ],
      [
        'My father mended clocks here',
        'till the hours came out right,',
        'now I only wind the small ones',
        'so they have something at night.',
      ],
      [
        'There is dust along the highway',
        'there is honey in the jar,',
        'and a dog who knows the distance',
        'by the sound of every car.',
      ],
      [
        'We were dancing in the kitchen',
        'with the radio turned low,',
        'and the neighbours learned the chorus',
        'from a wall they used to know.',
      ],
    ],
    refrains: [
      ['Oh, {name},', 'stay a little while,', 'the night is only water', 'and the shore is half a mile.'],
      ['{name}, {name},', 'turn the light around,', 'whatever we have lost by day', 'by morning will be found.'],
      [
        'Sing it slow, {name},',
        'sing it till it’s true,',
        'I have one good song inside me',
        'and I left the end to you.',
      ],
    ],
  },
  ru: {
    verses: [
      ['Я оставил чайник на плите', 'и открытым оставил окно,', 'за рекой догорали огни', 'и в прихожей уже темно.'],
      ['Электричка увозит закат,', 'на перроне остался дождь,', 'я считаю вдали фонари', 'и не знаю, когда придёшь.'],
      ['Ты писала мне с берегов', 'на полях бесполезных карт,', 'где остров — карандашом,', 'а море — сплошной азарт.'],
      ['Во дворе поспевает вишня,', 'и скрипит по ночам крыльцо,', 'я запомнил твою походку', 'и забыл своё лицо.'],
    ],
    refrains: [
      ['{name} —', 'побудь ещё чуть-чуть,', 'ночь — это только вода,', 'до берега недалёкий путь.'],
      ['Спой мне тихо: {name},', 'спой, пока не рассвело,', 'всё, что днём потеряли мы,', 'утром нам вернёт весло.'],
    ],
  },
}

/**
 * Compared with a track's first genre only; a song that has one of these in second place can still
 * have words.
 */
const WORDLESS = ['Classical', 'Ambient', 'Soundtrack', 'Electronic']

/** The words of a song; some come without times, and instrumental music has none. */
export function lyricsOf({ item, genres, language }: Entry): TrackLyrics | undefined {
  const random = randomOf(`lyrics ${item.id}`)
  // The draw comes last, so it takes a tenth of the tracks that would otherwise have words.
  if (item.kind !== 'track' || WORDLESS.includes(genres[0] ?? '') || random.chance(0.1)) return
  const { verses, refrains } = words[language]
  const [first = [], second = [], third = []] = random.some(verses, 3)
  const refrain = random.pick(refrains).map((line) => line.replaceAll('{name}', item.name))
  // Three verses, each followed by the same refrain, with an empty line before every block but the
  // first: 6 * 4 + 5 = 29 lines.
  const texts = [first, refrain, second, refrain, third, refrain].flatMap((verse, i) => (i ? ['', ...verse] : verse))
  if (random.chance(0.25)) return { synced: false, lines: texts.map((text) => ({ text })) }

  // Singing begins after 8 s and leaves the last 14 s free. A track without a runtime counts as
  // 180 s, so its end is 166.
  const [start, end] = [8, (item.runtime_s ?? 180) - 14]
  // Empty lines take a step too and so become pauses. Over 158 s, 29 lines get about 5.45 s each:
  // the second starts at 13.45 and the last at 160.55.
  const step = (end - start) / texts.length
  return {
    synced: true,
    lines: texts.map((text, i) => ({ text, start_s: Math.round((start + i * step) * 100) / 100 })),
  }
}
