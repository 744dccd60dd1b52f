/*
 * Fills the links with a fixed set of samples and returns their tokens with a description of each.
 * The samples go through `links.add`, so a sample list also becomes public and takes the place of
 * an older link to it.
 */
import { type Household, iso } from '../../household.ts'
import type { Library } from '../../library/library.ts'
import { DAY } from '../../library/titles/entries.ts'
import { keepPin, type Link, type Links } from '../links.ts'
import { trailerOf } from './pages.ts'

interface Sample extends Pick<Link, 'token' | 'ref' | 'token_lost'> {
  /** What it is good for. */
  about: string
  /**
   * Left out for a title, which is the default in the loop below.
   */
  kind?: 'list'
  watch?: { pin?: string; locked?: boolean; save_as_file?: boolean }
}

/** A public link of every kind, all of the first account. */
export async function seedLinks({ accounts, now }: Household, library: Library, links: Links) {
  // Without an account there is no owner to give the links, so none are made.
  const [account] = accounts.values()
  if (!account) return []
  const samples: Sample[] = [
    {
      token: 'sample-title',
      ref: library.listTitles().find(trailerOf)?.item.id ?? '',
      about: 'a title with a trailer',
    },
    { token: 'sample-list', kind: 'list', ref: 'list-show-to-mum', about: 'a list' },
    { token: 'sample-film', ref: 'nosferatu', watch: {}, about: 'a film to watch' },
    {
      token: 'sample-series',
      ref: 'saltmarsh',
      watch: { pin: '246810', save_as_file: true },
      about: 'a series to watch and save, PIN 246810',
    },
    { token: 'sample-locked', ref: 'saltmarsh-s1', watch: { pin: '246810', locked: true }, about: 'its PIN is locked' },
    { token: 'sample-old-pin', ref: 'nosferatu', watch: { pin: '2468' }, about: 'the short PIN 2468' },
    {
      token: 'sample-lost',
      ref: 'nosferatu',
      token_lost: true,
      about: 'works, but its owner is not shown the address',
    },
  ]
  // `about` is taken out here so that it does not end up in the stored link.
  for (const { about: _, kind = 'title' as const, watch, ...link } of samples) {
    // `keepPin` does not check the format, so the four digits of `2468` are accepted and marked as
    // short. `locked` must follow the spread, which sets it to false.
    const pin = watch?.pin ? { ...(await keepPin(watch.pin)), locked: watch.locked === true } : undefined
    links.add({
      ...link,
      kind,
      expires_at: iso(now() + 7 * DAY),
      owner: { account, profile: account.profiles[0] },
      watch: watch && { max_devices: 5, save_as_file: watch.save_as_file === true, pin, guests: [], plays: 0 },
    })
  }
  return samples.map(({ token, about }) => ({ token, about }))
}
