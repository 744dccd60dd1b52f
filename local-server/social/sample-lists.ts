import type { ListVisibility } from '#social/records.ts'
import { randomOf } from '../library/random.ts'
import { type Entry, slug } from '../library/titles/entries.ts'

/** By profile: a list's name, who sees it, and how many titles it holds. */
const samples: Record<string, [string, ListVisibility, number][]> = {
  Anna: [
    ['Rainy Sunday', 'users', 7],
    ['С детьми', 'private', 4],
    ['Show to Mum', 'public', 5],
  ],
  Daniel: [
    ['Friday pizza night', 'users', 9],
    ['Guilty pleasures', 'private', 3],
  ],
  Катя: [['Пересматриваю каждый год', 'users', 6]],
  Ольга: [
    ['Для долгих зимних вечеров', 'public', 14],
    ['Посмотреть с внуками', 'users', 0],
  ],
  Tom: [['Slow films for slow trains', 'users', 11]],
  Вера: [['Чтобы поплакать', 'users', 1]],
}

/** The lists that a profile has from the start; "Show to Mum" is `list-show-to-mum`. */
export const sampleLists = (profileName: string, titles: Entry[]) =>
  (Object.hasOwn(samples, profileName) ? (samples[profileName] ?? []) : []).map(([title, visibility, count]) => ({
    id: `list-${slug(title)}`,
    title,
    visibility,
    item_ids: randomOf(`list ${title}`)
      .some(titles, count)
      .map(({ item }) => item.id),
  }))
