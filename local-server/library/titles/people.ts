/*
 * Casts sample titles from word lists, in English or Russian. A first name decides who counts as a
 * woman, which in turn decides the list an actor's part comes from. Callers pass in the random
 * generator, so every draw here shifts what they draw next.
 */
import type { CastMember } from '#library/records.ts'
import type { Random } from '../random.ts'
import { picture } from './entries.ts'
import { words } from './tables.ts'

const cast = {
  en: { women: words('women'), men: words('men') },
  ru: { women: words('женщины'), men: words('мужчины') },
} as const

const firstName = (name: string): string => name.split(' ')[0] ?? name
const lastName = (name: string): string => name.split(' ').at(-1) ?? name

const womensNames = new Set([...words('first names of women'), ...[...cast.en.women, ...cast.ru.women].map(firstName)])

export const isWoman = (name: string): boolean => womensNames.has(firstName(name))

export const face = (name: string) => picture(`${name}.face`)

/** Actors with parts: a woman plays a woman, and nobody plays two. */
export function castFor(random: Random, language: 'en' | 'ru', count: number): CastMember[] {
  const { women, men } = cast[language]
  const parts = new Set<string>()
  return random.some([...women, ...men], count).map((name) => {
    const group = isWoman(name) ? women : men
    let role = ''
    // Draws again until the first name is free, so each group needs at least as many distinct
    // first names as actors cast from it, or the loop would not end.
    do role = firstName(random.pick(group))
    while (parts.has(role))
    // Kept before a surname is added, so two parts cannot share a first name even with different
    // surnames.
    parts.add(role)
    if (language === 'en' && random.chance(0.5)) role += ` ${lastName(random.pick([...women, ...men]))}`
    return { name, role, ...(random.chance(0.9) && { photo: face(name) }) }
  })
}

/** A few people direct, again and again. */
const directors = {
  en: [...cast.en.women, ...cast.en.men].filter((_, i) => i % 4 === 1),
  ru: [...cast.ru.women, ...cast.ru.men].filter((_, i) => i % 3 === 1),
}

export const directorFor = (random: Random, language: 'en' | 'ru'): string => random.pick(directors[language])

export const studioFor = (random: Random, language: 'en' | 'ru'): string =>
  random.pick(words(language === 'en' ? 'studios' : 'студии'))
