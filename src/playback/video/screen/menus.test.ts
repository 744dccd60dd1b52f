/*
 * Checks the quality menu, the tracks menu and the names of file versions as a viewer would read
 * them. Each test builds a small snapshot of the playback, hands it to a menu function and
 * compares the resulting lines. The labels come from the real English catalogue, so a changed text
 * there can fail a test here.
 */
import { describe, expect, it } from 'vitest'
import texts from '#catalogues/player/en.json' with { type: 'json' }
import { formatMessage } from '#core/i18n/format.ts'
import type { PlaybackSnapshot } from '../../engine/playback.ts'
import { aPlan } from '../../engine/testing.ts'
import type { PlanVersion } from '../../records.ts'
import { versionName } from '../../versions.ts'
import type { MenuSection } from '../menu.ts'
import { qualityMenu, qualityNow, tracksMenu, type Wording } from './menus.ts'

const wording: Wording = {
  // A key that the catalogue lacks is shown as itself, which makes a missing text easy to spot in
  // a failed comparison.
  translate: (key, params = {}) => formatMessage((texts as Record<string, string>)[key] ?? key, 'en', params),
  locale: 'en',
  size: (bytes) => `${bytes} B`,
  // Gives back the bare key, so a reason put into a plan can be looked for word for word in the
  // footer.
  fromServer: ({ message_key }) => message_key,
}

/**
 * No test here picks an option, so these need not do anything.
 */
const commands = {
  setQuality() {},
  setVersion() {},
  setAudio() {},
  setSubtitle() {},
  setSecondarySubtitle() {},
}

/**
 * The cast lets the snapshot hold just these fields. A menu that begins to read another one finds
 * undefined here, and the type check will not tell.
 */
const aSnapshot = (more: Partial<PlaybackSnapshot> = {}) =>
  ({
    status: 'playing',
    position: 0,
    bufferAhead: 12.7,
    qualities: [],
    quality: 'auto',
    height: undefined,
    audioTracks: [],
    subtitleTracks: [],
    subtitleIndex: null,
    secondaryIndex: null,
    ...more,
  }) as PlaybackSnapshot

/** The menu as it reads: titles, labels with their hints, and the chosen ones marked. */
const read = (sections: MenuSection[]) =>
  sections.flatMap(({ title, options }) => [
    ...(title ? [`# ${title}`] : []),
    ...options.map(({ label, hint, selected }) => `${selected ? '*' : ''}${label}${hint ? `: ${hint}` : ''}`),
  ])

/**
 * An optimized file that plays without converting; each test overrides only what its name or hint
 * depends on.
 */
const version = (more: Partial<PlanVersion>): PlanVersion => ({
  id: 'v',
  role: 'optimized',
  origin: 'engine',
  needs_transcode: false,
  ...more,
})

describe('quality', () => {
  // The buffer of 12.7 seconds reads as 12, so it is cut and not rounded. It is mentioned for the
  // offline status alone; while waiting, the same buffer is left out.
  it.each<[string, Partial<PlaybackSnapshot> | undefined]>([
    ['', undefined],
    ['Original', { quality: 'original', height: 720 }],
    ['Auto', {}],
    ['Auto, 720p', { height: 720 }],
    ['HD', { quality: 720, height: 720, qualities: [{ choice: 720, quality: 'HD', height: 720 }] }],
    ['No network, 12 s left', { status: 'offline' }],
    ['No network', { status: 'waiting' }],
  ])('the chip says "%s"', (label, snap) => {
    expect(qualityNow(snap && aSnapshot(snap), wording.translate).label).toBe(label)
  })

  it('of two choices with the same label the current one stands in the place of the first', () => {
    // 1080 and 1036 share the label 1080p, so one of them has to go. The current choice, 1036,
    // stays and moves up before auto, where 1080 stood.
    const qualities = [
      { choice: 1080, quality: '1080p', height: 1080 },
      { choice: 'auto', quality: 'auto' } as const,
      { choice: 1036, quality: '1080p', height: 1036 },
    ]
    const menu = qualityMenu(aSnapshot({ quality: 1036, qualities, plan: aPlan() }), commands, wording)
    expect(menu.sections[0]?.options.map(({ id }) => id)).toEqual(['quality:1036', 'quality:auto'])
    expect(menu.sections[0]?.options[0]?.selected).toBe(true)
  })

  it('a film that plays as it is offers just that, and says how it plays', () => {
    // The snapshot lists no qualities, yet the original must still appear and be marked. The
    // footer is compared as a whole, so a cause without a text may not add a line to it.
    const plan = aPlan({ mode: 'direct', reason: { message_key: 'as it is' }, causes: [{ message_key: '' }] })
    const { sections, footer } = qualityMenu(
      aSnapshot({ quality: 'original', mode: 'direct', plan }),
      commands,
      wording,
    )
    expect(read(sections)).toEqual(['*Original: The file as it is, no conversion'])
    expect(footer).toEqual(['How it plays here', 'as it is'])
  })

  it('several files have a section of their own', () => {
    // Only the first file has a size, so the hint of the second begins with the converting. The
    // choice of "b" marks that file and leaves Auto unmarked.
    const versions = [
      version({ id: 'a', role: 'original', resolution_class: '2160p', size_bytes: 7 }),
      version({ id: 'b', resolution_class: '1080p', needs_transcode: true }),
    ]
    const plan = aPlan({ versions, version_id: 'b', version_choice: 'b' })
    const { sections, footer } = qualityMenu(aSnapshot({ plan }), commands, wording)
    expect(read(sections)).toEqual([
      '# Versions',
      'Auto: Orvan picks the one that plays without converting',
      'Original 2160p: 7 B, plays as it is',
      '*Optimized 1080p: needs converting',
      '# Stream quality',
    ])
    expect(footer?.[1]).toBe('Version: Optimized 1080p')
  })

  // A label that only repeats the resolution is dropped, whatever its case, as with 1080P. For an
  // edition the label takes the place of the role, and an empty one falls back to a general name.
  it.each<[string, Partial<PlanVersion>]>([
    [
      'Original 2160p HDR10 · Remux',
      { role: 'original', label: 'Remux', resolution_class: '2160p', video_range: 'hdr10' },
    ],
    ['Optimized 1080p', { label: '1080P', resolution_class: '1080p' }],
    ['Optimized 1080p · Prepared by Orvan', { label: '1080p', resolution_class: '1080p', origin: 'prepared' }],
    ["Director's cut 1080p", { role: 'edition', label: "Director's cut", resolution_class: '1080p' }],
    ['Another cut 720p', { role: 'edition', label: '', resolution_class: '720p' }],
  ])('a file is called "%s"', (name, more) => {
    expect(versionName(version(more), wording.translate)).toBe(name)
  })
})

describe('tracks', () => {
  const subtitle = { codec: '', kind: 'text', format: 'vtt', forced: false, default: false, selected: false, url: '' }

  it('names them by title, language or number, and offers only files as a second subtitle', () => {
    const audio = { codec: 'aac', delivery: 'in_stream', selected: false, language: 'en' }
    // A title wins over the language, which then moves into the hint. Tracks with the language
    // "und" or none are numbered by their place in the list and not by their index: index 4 stands
    // second and becomes Track 2.
    const snap = aSnapshot({
      audioTracks: [
        { ...audio, index: 1, channels: 6, title: 'Commentary' },
        { ...audio, index: 2, channels: 6 },
      ],
      audioIndex: 2,
      subtitleTracks: [
        { ...subtitle, index: 3, delivery: 'sidecar', language: 'en' },
        { ...subtitle, index: 4, delivery: 'burn_in', language: 'und' },
        { ...subtitle, index: 5, delivery: 'sidecar' },
        { ...subtitle, index: 6, delivery: 'sidecar', language: 'en', forced: true },
      ],
      subtitleIndex: 3,
    })
    // The second subtitle leaves out index 3, which is already the first one, and index 4, which
    // is drawn into the picture and has no file of its own.
    expect(read(tracksMenu(snap, commands, wording).sections)).toEqual([
      '# Audio',
      'Commentary: English · AAC 5.1',
      '*English: AAC 5.1',
      '# Subtitles',
      'Off',
      '*English',
      'Track 2: drawn into the picture',
      'Track 3',
      'English: forced',
      '# Second subtitle',
      '*Off',
      'Track 3',
      'English: forced',
    ])
  })

  it('a language begins its line with a capital letter', () => {
    // Russian writes the names of languages in lower case, so the capital has to be added, both in
    // a label and within a hint. Only the locale changes here; the catalogue stays English.
    const track = { codec: 'aac', delivery: 'in_stream', selected: false, language: 'en', channels: 2 }
    const audioTracks = [
      { ...track, index: 1 },
      { ...track, index: 2, title: 'Комментарии' },
    ]
    const [audio] = tracksMenu(aSnapshot({ audioTracks }), commands, { ...wording, locale: 'ru' }).sections
    expect(audio?.options.map(({ label, hint }) => `${label}: ${hint}`)).toEqual([
      'Английский: AAC 2.0',
      'Комментарии: Английский · AAC 2.0',
    ])
  })

  it('without subtitles there is still a way to say so, and no second one', () => {
    // A track is on offer but subtitleIndex stays null, so Off is the marked line. With no audio
    // tracks the Audio heading is missing too.
    const subtitleTracks = [{ ...subtitle, index: 3, delivery: 'sidecar', language: 'en' }]
    expect(read(tracksMenu(aSnapshot({ subtitleTracks }), commands, wording).sections)).toEqual([
      '# Subtitles',
      '*Off',
      'English',
    ])
  })
})
