import type { Params } from '#core/i18n/format.ts'

export type Translate = (key: string, params?: Params) => string

/** One choice in a menu of a player. */
export interface MenuOption {
  /** Names it within the menu. */
  id: string
  label: string
  hint?: string | undefined
  selected: boolean
  pick(): void
}

export interface MenuSection {
  title?: string
  options: MenuOption[]
}
