/*
 * Lists the contents of the settings screen: a button per language, with the saved preference
 * shown as pressed, and a way to the full version where the boot data allows it.
 */
import { setLiteMode } from '#core/app/boot-info.ts'
import { button, type Child, dim, h } from '../dom.ts'
import type { LiteContext, Reach } from './context.ts'

const LANGUAGES = [
  ['system', 'settings.language.system'],
  ['ru', 'language.ru'],
  ['en', 'language.en'],
] as const

export function settingsBody({ i18n, boot }: LiteContext, reach: Reach): Child[] {
  const { t } = i18n
  const languages = LANGUAGES.map(([value, key], n) => {
    const attributes = { 'data-lang': value, 'aria-pressed': i18n.preference === value }
    const choice = button(t(key), () => i18n.setPreference(value), attributes)
    // Ids count on across both groups: the languages take main:0 to main:2, the button for leaving
    // main:3.
    return reach(choice, `main:${n}`)
  })
  const leave =
    boot?.modernOk && button(t('settings.lite.disable'), () => setLiteMode(boot, 'modern'), { 'data-lite-off': '' })
  return [
    h('h2', { class: 'group' }, t('settings.language')),
    h('div', { class: 'choices' }, ...languages),
    h('h2', { class: 'group' }, t('settings.lite')),
    dim(t('settings.lite.onHint')),
    leave && h('div', { class: 'choices' }, reach(leave, `main:${languages.length}`)),
  ]
}
