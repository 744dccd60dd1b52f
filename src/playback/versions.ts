/*
 * Puts the versions of a film in a playback plan into words, for the menu where one is chosen and
 * for the line that names the one playing. Both go through `versionName`, so a file is called the
 * same in either place.
 */
import { factsLine, joined } from '#core/plain/facts-line.ts'
import type { PlanVersion, PlaybackPlan } from './records.ts'
import type { MenuOption, Translate } from './video/menu.ts'

/**
 * Both kinds of Dolby Vision read the same to the viewer.
 */
const ranges = {
  hdr10: 'HDR10',
  hlg: 'HLG',
  dolby_vision: 'Dolby Vision',
  dolby_vision_hdr10: 'Dolby Vision',
}

function roleName({ role, label }: PlanVersion, translate: Translate): string {
  // An edition goes by its own label, which is why `noteOf` does not repeat it.
  if (role === 'edition') return label || translate('player.version.edition')
  return translate(role === 'original' ? 'player.version.original' : 'player.version.optimized')
}

/** What the name does not say yet. */
function noteOf({ role, origin, label = '', resolution_class = '' }: PlanVersion, translate: Translate): string {
  if (origin === 'prepared') return translate('player.version.prepared')
  // A label that only repeats the resolution is dropped: `2160P` beside `2160p` adds nothing. When
  // both are absent they are equal too, and the note is empty.
  return role === 'edition' || label.toLowerCase() === resolution_class.toLowerCase() ? '' : label
}

/** "Original 2160p HDR10 · Remux" */
export function versionName(version: PlanVersion, translate: Translate): string {
  const { resolution_class, video_range } = version
  const head = joined([roleName(version, translate), resolution_class, video_range && ranges[video_range]], ' ')
  return factsLine(head, noteOf(version, translate))
}

/** The files to choose from; none when there is no choice. `pick` is told the id of a version, or `auto`. */
export function versionMenu(
  plan: Pick<PlaybackPlan, 'versions' | 'version_choice'> | undefined,
  pick: (choice: string) => void,
  translate: Translate,
  size: (bytes: number) => string,
): MenuOption[] {
  const { versions = [], version_choice: choice } = plan ?? {}
  // A missing plan counts as no versions, and a single file leaves nothing to choose.
  if (versions.length < 2) return []
  const auto: MenuOption = {
    id: 'version:auto',
    label: translate('player.quality.auto'),
    hint: translate('player.version.autoHint'),
    selected: !choice,
    pick: () => pick('auto'),
  }
  // `auto` is marked while no choice is set; otherwise the version whose id equals the choice is.
  return [
    auto,
    ...versions.map((version) => {
      const { id, size_bytes, needs_transcode } = version
      const way = translate(needs_transcode ? 'player.version.converts' : 'player.version.asIs')
      return {
        id: `version:${id}`,
        label: versionName(version, translate),
        hint: joined([size_bytes ? size(size_bytes) : '', way], ', '),
        selected: choice === id,
        pick: () => pick(id),
      }
    }),
  ]
}

/** Names the file that plays. */
export function versionLine({ versions, version_id }: PlaybackPlan, translate: Translate): string | undefined {
  // Without versions, or when no id matches, there is no line at all.
  const version = versions?.find(({ id }) => id === version_id)
  return version && translate('player.version.playing', { name: versionName(version, translate) })
}
