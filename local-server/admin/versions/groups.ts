/*
 * Works out which files are versions of the same title, from three sources: the library's own
 * versions, loose files claimed by a rule, and pairs of titles that were decided to belong
 * together. Changes to rules only show after a scan, so the rules and files of the latest scan are
 * held apart from the current ones. A scan has no timer; it is completed by the next call that
 * finds its time over. Decisions show at once.
 */
import type { VersionDecision, VersionEntry, VersionRule, VersionSuggestion } from '#admin/versions/records.ts'
import { absent } from '../../handlers.ts'
import type { Household } from '../../household.ts'
import type { Library } from '../../library/library.ts'
import { randomOf } from '../../library/random.ts'
import type { Entry } from '../../library/titles/entries.ts'
import { versionsOf } from '../../playback/files.ts'
import { bytesOf, folderOf, matchesGlob } from '../files.ts'

/**
 * Milliseconds of the server's clock.
 */
const SCAN_MS = 2000

/** A file beside a film that only a rule makes a version of it. */
interface LooseFile {
  film: Entry
  folder: string
}

/** Which files belong together: what the engine knows, what rules say, and what was decided. */
export function createGroups({ now }: Household, library: Library) {
  const films = () => library.listTitles().filter(({ item }) => item.kind === 'film')
  const random = randomOf('versions')
  const own = films().filter((film) => film.library === 'films')
  // Gives the first folder to the first film, the second to the second, and so on. The slice is
  // empty when films run out, so no entry without a film arises.
  const loose: LooseFile[] = ['Samples', 'Mobile', 'Mobile', 'Portable', 'Portable', 'Mobile'].flatMap((folder, i) =>
    own.slice(i, i + 1).map((film) => ({ film, folder })),
  )
  /** The last one was copied there after the latest scan. */
  let known = loose.slice(0, -1)

  const [a = '', b = '', c = '', d = '', e = ''] = random.some(own, 5).map(({ item }) => item.id)
  const suggestions: VersionSuggestion[] = [
    { item_a: a, item_b: b, state: 'open' },
    { item_a: a, item_b: c, state: 'open' },
    { item_a: d, item_b: e, state: 'open' },
    { item_a: b, item_b: e, state: 'apart' },
  ]

  let rules: VersionRule[] = [
    { id: 'a1'.repeat(16), library_id: 'films', pattern: '*/Samples/**', action: 'ignore', position: 0 },
    {
      id: 'b2'.repeat(16),
      library_id: 'films',
      pattern: '*/Mobile/**',
      action: 'versions_of_main',
      label: 'Mobile',
      position: 1,
    },
  ]
  /** The rules as the latest scan found them. */
  let applied = rules
  // Undefined while no scan is running.
  let scanEnds: number | undefined

  // A scan asked for while another runs moves the end back rather than queueing a second one.
  function scan(): void {
    scanEnds = now() + SCAN_MS
  }

  // Must come before any reading or changing of the rules, so that a scan that is due finishes
  // with the rules of its own time.
  function finishScan(): void {
    if (scanEnds === undefined || now() < scanEnds) return
    scanEnds = undefined
    applied = rules
    known = loose
  }

  function byRule({ film, folder }: LooseFile): VersionEntry[] {
    const path = `${folderOf(film)}/${folder}/film.mp4`
    const matching = applied.filter((rule) => rule.library_id === film.library && matchesGlob(rule.pattern, path))
    // An ignoring rule wins wherever it stands; otherwise the first match by position counts. A
    // file that no rule matches is not listed at all.
    const rule = matching.find(({ action }) => action === 'ignore') ?? matching[0]
    if (!rule) return []
    return [
      {
        item_id: film.item.id,
        id: `${film.item.id}.${folder.toLowerCase()}`,
        label: rule.label ?? '',
        role: 'optimized',
        origin: 'sidecar',
        size_bytes: Math.round(bytesOf(film) / 12),
        state: rule.action === 'ignore' ? 'ignored' : 'ready',
      },
    ]
  }

  function filesOf(entry: Entry): VersionEntry[] {
    const item_id = entry.item.id
    // `item_id` is that of the entry asked for, even when `title` is another one grouped with it,
    // so all files of a group carry the same item.
    const listed = (title: Entry) =>
      versionsOf(title).map(({ id, role, origin, label = '', file }) => ({
        item_id,
        id,
        role,
        origin,
        label,
        size_bytes: file.size_bytes ?? bytesOf(title),
        state: 'ready',
      }))
    // Only the first title of a pair lists the other's files, as editions labelled with the
    // other's name.
    const grouped = suggestions
      .filter(({ item_a, state }) => item_a === item_id && state === 'grouped')
      .flatMap(({ item_b }) => library.find(item_b) ?? [])
      .flatMap((other) => listed(other).map((file) => ({ ...file, role: 'edition' as const, label: other.item.name })))
    return [...listed(entry), ...known.filter(({ film }) => film.item.id === item_id).flatMap(byRule), ...grouped]
  }

  return {
    scan,

    overview() {
      finishScan()
      // Brings in titles other than films that have a copy, such as an episode. The set below
      // keeps a film with a copy from appearing twice, and titles with a single file are left out.
      const withCopies = library.list('with copies', (all) => all.filter(({ has_copy }) => has_copy))
      return {
        groups: [...new Set([...films(), ...withCopies])].map(filesOf).flatMap((files) => (files[1] ? files : [])),
        rules,
        suggestions: suggestions.filter(({ item_a, item_b }) => library.find(item_a) && library.find(item_b)),
      }
    },

    putRule(rule: VersionRule): void {
      finishScan()
      // Builds a new array instead of changing the old one, because `applied` may still point to
      // it until the scan ends. A rule with the same id is replaced.
      rules = [...rules.filter(({ id }) => id !== rule.id), rule].sort((one, other) => one.position - other.position)
      scan()
    },

    deleteRule(id: string): void {
      finishScan()
      const gone = rules.find((rule) => rule.id === id) ?? absent()
      rules = rules.filter((rule) => rule !== gone)
      scan()
    },

    // The pair has to be named in the order of the suggestion. It is changed in place and needs no
    // scan.
    decide({ item_a, item_b, group }: VersionDecision): void {
      const suggestion = suggestions.find((each) => each.item_a === item_a && each.item_b === item_b) ?? absent()
      suggestion.state = group ? 'grouped' : 'apart'
    },
  }
}
