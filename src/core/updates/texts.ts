import en from '../../catalogues/update/en.json'
import ru from '../../catalogues/update/ru.json'
import { i18n } from '../i18n/i18n.svelte.ts'

/** Texts that must show when no catalogue can be fetched any more. */
export const updateText = (key: keyof typeof en): string => (i18n.locale === 'ru' ? ru : en)[key]
