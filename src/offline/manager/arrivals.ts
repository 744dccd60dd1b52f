/*
 * Turns the server's answers about downloads into records on this device. They come from a request
 * made here, through `download`, or from a list fetched earlier, through `adopt`, and both ways
 * end in `#create`, which stores a record and then shows it among the held ones. Descriptions and
 * posters are read on the way and may fail quietly: `download` then makes do with what it has,
 * while `adopt` puts the item off. The shared `Deletions` keep an outdated list from bringing back
 * what was deleted.
 */
import { fetchServerMedia } from '#core/media/server-media.ts'
import { KeyedBackoff } from '#core/plain/keyed-backoff.ts'
import { shellLink } from '#core/platform/native-shell.ts'
import { withFields } from '#core/platform/storage/change.ts'
import { ignore } from '#core/platform/storage/errors.ts'
import type { NewDownload } from '#core/platform/storage/store.ts'
import { imageUrl } from '#core/ui/images.ts'
import { createLibraryApi } from '#library/api/library.ts'
import type { LibraryItemDetail } from '#library/records.ts'
import { offlineApi } from '../api.ts'
import type { DownloadCard, DownloadRecord, OfflineDownload } from '../records.ts'
import type { Deletions } from './deletions.ts'
import { fileCaps } from './device.ts'
import { fieldsOf, withJob } from './fields.ts'
import type { Stock } from './holdings.svelte.ts'
import { backgroundApi } from './server.ts'

const POSTER_WIDTH = 240
/**
 * Stands in where the server's job names no preset.
 */
export const ADOPTED_PRESET = 'phone'

const backgroundLibraryApi = () => createLibraryApi(backgroundApi())

/**
 * Undefined covers every failure, so a caller cannot tell a vanished item from a server out of
 * reach.
 */
export const readItem = (itemId: string) => backgroundLibraryApi().item(itemId).catch(ignore)

async function readPoster(ref: string | undefined): Promise<DownloadRecord['poster']> {
  const address = ref && imageUrl(ref, POSTER_WIDTH)
  if (!address) return
  const read = async (answer: Response) =>
    answer.ok
      ? { type: answer.headers.get('Content-Type') ?? 'image/jpeg', data: await answer.arrayBuffer() }
      : undefined
  // A refused answer and a failed request both end as no poster, which never stops a download.
  return fetchServerMedia(address, read, { confirm: false }).catch(ignore)
}

/** The items behind these downloads, as far as they can be read; those of a set come in one request. */
async function describeSet(parentId: string, downloads: OfflineDownload[]): Promise<Map<string, LibraryItemDetail>> {
  // A single title comes back with the very id that was asked for; any other id means a set.
  const isSet = downloads.some(({ item_id }) => item_id !== parentId)
  const children = isSet ? await backgroundLibraryApi().children(parentId).catch(ignore) : undefined
  // If the children could not be read, the map starts empty and the loop asks for each item
  // singly.
  const items = new Map<string, LibraryItemDetail>(children?.items.map((item) => [item.id, item]))
  for (const { item_id } of downloads) {
    const item = items.get(item_id) ?? (await readItem(item_id))
    if (item) items.set(item_id, item)
  }
  return items
}

/** Makes the records of new downloads: those asked for here, and those that a rule or another device asked for. */
export class Arrivals {
  /** By item: one that cannot be read is not asked for at every poll. */
  readonly adoptBackoff = new KeyedBackoff()
  readonly #stock: Stock
  readonly #deletions: Deletions

  constructor(stock: Stock, deletions: Deletions) {
    this.#stock = stock
    this.#deletions = deletions
  }

  /** Has the server prepare a title for this device. */
  async request(itemId: string, preset: string): Promise<OfflineDownload[]> {
    const device = await fileCaps()
    // The request is handed over as a function, together with a way to get the item ids out of its
    // answer, so that `supersede` can act around it.
    const { items } = await this.#deletions.supersede(
      this.#stock.owner.profileId,
      () => offlineApi().request(itemId, preset, device),
      (answer) => answer.items.map(({ item_id }) => item_id),
    )
    return items
  }

  async download(card: DownloadCard, preset: string): Promise<void> {
    const { held, owner } = this.#stock
    const { profileId } = owner
    const items = await this.request(card.id, preset)
    // A set may include items that this profile already holds. They keep their records, and if
    // nothing is new no picture or description is read.
    const fresh = items.filter(({ item_id }) => !held.findOf(profileId, item_id))
    if (fresh.length === 0) return
    // The one poster of the card serves all the new items, so a season's episodes share it.
    const [poster, described] = await Promise.all([readPoster(card.imageRef), describeSet(card.id, fresh)])
    for (const download of fresh) {
      const itemId = download.item_id
      const item = described.get(itemId)
      // False for the other items of a set, and spreading false adds nothing. For the item of the
      // card these fields are spread last and win over the description.
      const own = itemId === card.id && {
        // Alone, an episode's name may be a menu's heading, which holds the series as well.
        title: card.subtitle || !item ? card.name : item.name,
        kind: card.kind,
        poster,
        ...(card.runtimeS && { durationS: card.runtimeS }),
        ...(card.subtitle && { subtitle: card.subtitle }),
      }
      // An item that could not be described still gets a record, with its id as the title. If it
      // is the card's own item, `own` then puts the real name and kind in their place.
      const fields = item ? { ...fieldsOf(item), poster } : ({ title: itemId, kind: 'episode' } as const)
      await this.#create({ profileId, itemId, preset, ...fields, ...own }, download)
    }
  }

  /** Answers how long it is until an item that could not be read may be tried again. */
  async adopt(profileId: string, downloads: OfflineDownload[], askedAt: number): Promise<number | undefined> {
    const { held, owner } = this.#stock
    // Asked twice for each item, before the reads and after them. `askedAt` is compared with the
    // deletions, so a list requested before a deletion does not undo it.
    const isWanted = (itemId: string) =>
      owner.speaksFor(profileId) &&
      !held.findOf(profileId, itemId) &&
      !this.#deletions.outdates(askedAt, profileId, itemId)
    const waits: number[] = []
    for (const download of downloads) {
      const itemId = download.item_id
      if (!isWanted(itemId)) continue
      const item = await this.#readUnlessWaiting(itemId)
      if (!item) {
        // An item is missing either because its wait still runs or because the read has just
        // failed, which began a new wait. Both times the rest of the wait is noted and the loop
        // goes on to the next item.
        waits.push(this.adoptBackoff.wait(itemId))
        continue
      }
      const poster = await readPoster(item.image?.ref)
      const preset = download.job?.spec?.preset ?? ADOPTED_PRESET
      // The reads above take time, in which the profile may have changed or the item may have been
      // requested or deleted here.
      if (isWanted(itemId)) await this.#create({ profileId, itemId, preset, poster, ...fieldsOf(item) }, download)
    }
    // The item that is due first decides: waits of 8000 and 3000 give 3000. Without the check an
    // empty list would give `Infinity`.
    return waits.length > 0 ? Math.min(...waits) : undefined
  }

  async #readUnlessWaiting(itemId: string): Promise<LibraryItemDetail | undefined> {
    // Returns without counting another failure, so that polling during the wait does not lengthen
    // it.
    if (this.adoptBackoff.wait(itemId) > 0) return
    const item = await readItem(itemId)
    if (item) this.adoptBackoff.succeed(itemId)
    else this.adoptBackoff.fail(itemId)
    return item
  }

  async #create(fields: NewDownload, download: OfflineDownload): Promise<void> {
    const { store, held } = this.#stock
    const draft = store.draft({ ...fields, seenAs: shellLink.seenAs })
    // The draft has to exist first, because `withJob` works out the job's fields from it; when it
    // gives none, the draft is stored unchanged.
    const record = await store.create(withFields(draft, withJob(draft, download) ?? {}))
    // Shown only after the store has accepted it, so the list never holds a record whose creation
    // failed.
    held.show(record.key, record)
  }
}
