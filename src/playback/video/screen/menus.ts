/*
 * Turns a playback snapshot into plain data for the player's menus: the chip's label and tone, the
 * quality menu and the tracks menu. Nothing is kept between calls, so a menu shows a later state
 * only when it is built again from a newer snapshot. What is selected is read from the snapshot,
 * while each pick hands its choice to a command of the controller and changes nothing here.
 * Without a snapshot the builders fall back to defaults and still return a usable result.
 */
import { factsLine, joined } from '#core/plain/facts-line.ts'
import { channelLayout, languageName } from '#core/ui/text.ts'
import type { PlaybackController } from '../../engine/controller.ts'
import type { PlaybackSnapshot } from '../../engine/playback.ts'
import type { Quality, QualityOption } from '../../engine/quality.ts'
import type { PlanAudioTrack, PlanSubtitleTrack, ServerMessage } from '../../records.ts'
import { versionLine, versionMenu } from '../../versions.ts'
import type { MenuOption, MenuSection, Translate } from '../menu.ts'

/** What the menus need of the language. */
export interface Wording {
  translate: Translate
  locale: string
  size(bytes: number): string
  /** A text of the server, empty when it is not known in this language. */
  fromServer(message: ServerMessage): string
}

/**
 * Just these five commands are needed, so any object that has them can stand in for the whole
 * controller.
 */
type Commands = Pick<
  PlaybackController,
  'setQuality' | 'setVersion' | 'setAudio' | 'setSubtitle' | 'setSecondarySubtitle'
>

export interface MenuContent {
  title: string
  sections: MenuSection[]
  /**
   * Tracks leave this out and qualities may give an empty list, so a reader has to cope with both.
   */
  footer?: string[]
}

/**
 * A quality without an entry here is shown as it is, untranslated.
 */
const named: Record<string, string> = { original: 'player.quality.original', auto: 'player.quality.auto' }

const qualityLabel = (quality: string, translate: Translate) => {
  const key = named[quality]
  return key ? translate(key) : quality
}

/** What the chip says: how the picture comes, or how much of it is left without a network. */
export function qualityNow(
  snap: PlaybackSnapshot | undefined,
  translate: Translate,
): { label: string; tone: 'good' | 'slow' | 'off' } {
  if (!snap) return { label: '', tone: 'good' }
  const { status, quality, height, bufferAhead, qualities } = snap
  // The two network states come first because they outrank any quality: below them the tone can
  // only be "slow" or "good".
  if (status === 'offline')
    return { label: translate('player.net.offline', { seconds: Math.floor(bufferAhead) }), tone: 'off' }
  if (status === 'waiting') return { label: translate('player.net.waiting'), tone: 'off' }
  const tone = status === 'buffering' ? 'slow' : 'good'
  if (quality === 'original') return { label: translate('player.quality.original'), tone }
  if (height === undefined) return { label: translate('player.quality.auto'), tone }
  // The height is matched to an offered option to get its label. If none has it, a height of 720
  // reads "720p".
  const option = qualities.find((each) => each.height === height)
  const name = option ? qualityLabel(option.quality, translate) : `${height}p`
  return { label: quality === 'auto' ? translate('player.quality.autoNow', { quality: name }) : name, tone }
}

/**
 * Only "auto" and "original" get a hint; for "original" it depends on whether the sound is
 * converted.
 */
function qualityHint({ choice, audioConverted }: QualityOption, translate: Translate): string | undefined {
  if (choice === 'auto') return translate('player.quality.autoHint')
  if (choice !== 'original') return
  return translate(audioConverted ? 'player.quality.originalAudioHint' : 'player.quality.originalHint')
}

/** One option per label: of two that read the same, the chosen one stands in the first one's place. */
export function qualityOptions(
  qualities: QualityOption[],
  current: Quality,
  pick: (choice: Quality) => void,
  translate: Translate,
): MenuOption[] {
  // A Map keeps a key's first position when its value is replaced. With choices A and B both
  // labelled "720p" and B current, B overwrites A but stays in A's row; if neither is current, A
  // remains.
  const byLabel = new Map<string, QualityOption>()
  for (const option of qualities)
    if (!byLabel.has(option.quality) || option.choice === current) byLabel.set(option.quality, option)
  return [...byLabel.values()].map((option) => ({
    id: `quality:${option.choice}`,
    label: qualityLabel(option.quality, translate),
    hint: qualityHint(option, translate),
    selected: option.choice === current,
    pick: () => pick(option.choice),
  }))
}

export function qualityMenu(snap: PlaybackSnapshot | undefined, commands: Commands, wording: Wording): MenuContent {
  const { translate } = wording
  const { plan, quality = 'original' } = snap ?? {}
  const offered = snap?.qualities ?? []
  // With nothing offered, a missing or direct plan still gives one row, "original". Any other plan
  // then gives an empty list of options.
  const onlyOriginal = offered.length === 0 && (!plan || plan.mode === 'direct')
  const list: QualityOption[] = onlyOriginal ? [{ choice: 'original', quality: 'original' }] : offered
  const options = qualityOptions(list, quality, (choice) => commands.setQuality(choice), translate)
  const versions = versionMenu(plan, (id) => commands.setVersion(id), translate, wording.size)
  // `fromServer` and `size` are handed over as bare functions, so they must work without `this`.
  // Messages unknown in this language come back empty and are dropped in the next step, so the
  // footer's heading appears only above at least one real line.
  const lines = plan && [versionLine(plan, translate), ...[plan.reason, ...plan.causes].map(wording.fromServer)]
  const footer = lines?.filter((line) => line !== undefined && line !== '') as string[] | undefined
  return {
    title: translate('player.quality'),
    sections:
      versions.length > 0
        ? [
            { title: translate('player.versions'), options: versions },
            { title: translate('player.quality.stream'), options },
          ]
        : [{ options }],
    footer: footer?.length ? [translate('player.howItPlays'), ...footer] : [],
  }
}

export function tracksMenu(snap: PlaybackSnapshot | undefined, commands: Commands, wording: Wording): MenuContent {
  const { translate, locale } = wording
  // For subtitles null means off, which selects the "off" row. A missing `audioIndex` selects no
  // audio track.
  const { audioTracks = [], audioIndex, subtitleTracks = [], subtitleIndex = null, secondaryIndex = null } = snap ?? {}

  /** Begins a line, also where languages are written in small letters. */
  const language = (track: { language?: string }) => {
    // The locale matters for the capital: Turkish turns "i" into "İ". An empty name stays empty,
    // so `nameOf` can go on to the number.
    const name = languageName(track.language ?? '', locale)
    return name.charAt(0).toLocaleUpperCase(locale) + name.slice(1)
  }
  // `place` counts from 0, so an untitled third track without a language reads as number 3. It
  // serves the label only; ids, selection and commands use the track's own `index`.
  const nameOf = (track: PlanAudioTrack | PlanSubtitleTrack, place: number) =>
    track.title || language(track) || translate('player.track', { number: place + 1 })

  const audio = audioTracks.map((track, place): MenuOption => {
    // The hint adds the language only to a titled track, since otherwise the label already says
    // it.
    const sound = joined([track.codec.toUpperCase(), channelLayout(track.channels)], ' ')
    return {
      id: `audio:${track.index}`,
      label: nameOf(track, place),
      hint: factsLine(track.title && language(track), sound),
      selected: track.index === audioIndex,
      pick: () => commands.setAudio(track.index),
    }
  })

  /** Numbered by their place among all subtitles, in either list. */
  const subtitles = (
    kind: string,
    current: number | null,
    pick: (index: number | null) => void,
    among: (track: PlanSubtitleTrack) => boolean = () => true,
  ): MenuOption[] => [
    {
      id: `${kind}:off`,
      label: translate('player.subtitles.off'),
      selected: current === null,
      pick: () => pick(null),
    },
    ...subtitleTracks.flatMap((track, place): MenuOption[] =>
      among(track)
        ? [
            {
              id: `${kind}:${track.index}`,
              label: nameOf(track, place),
              hint: factsLine(
                track.forced && translate('player.track.forced'),
                track.delivery !== 'sidecar' && translate('player.track.burnIn'),
              ),
              selected: track.index === current,
              pick: () => pick(track.index),
            },
          ]
        : [],
    ),
  ]

  const primary = subtitles('subtitle', subtitleIndex, (index) => commands.setSubtitle(index))
  // Only a sidecar track other than the primary one qualifies.
  const canBeSecond = ({ delivery, index }: PlanSubtitleTrack) => delivery === 'sidecar' && index !== subtitleIndex
  // The null check is needed: with subtitles off, no index equals null, so every sidecar track
  // would pass `canBeSecond` and a second list would show without a first.
  const hasSecond = subtitleIndex !== null && subtitleTracks.some(canBeSecond)
  const second = subtitles('second', secondaryIndex, (index) => commands.setSecondarySubtitle(index), canBeSecond)

  return {
    title: translate('player.tracks'),
    sections: [
      ...(audio.length > 1 ? [{ title: translate('player.audio'), options: audio }] : []),
      { title: translate('player.subtitles'), options: primary },
      ...(hasSecond ? [{ title: translate('player.subtitles.second'), options: second }] : []),
    ],
  }
}
