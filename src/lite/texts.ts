/*
 * Joins the shared core catalogues with the texts that the lite pages add, into one dictionary per
 * language. The English additions set the keys: the Russian ones are checked against them, and the
 * key type is drawn from both English sources.
 */
import coreEn from '#catalogues/core/en.json'
import coreRu from '#catalogues/core/ru.json'
import type { Dictionaries } from './dictionary.ts'

const en = {
  'screen.film': 'Film',
  'screen.series': 'Series',
  'signin.open': 'On a signed-in phone, open this address and enter the code:',
  'tv.hint': 'Arrows to move, Enter to select, Esc to go back',
  'settings.lite.onHint': 'This device runs the lightweight version: simpler pages, small images, no animations.',
  'settings.lite.disable': 'Switch to the full version',
  'liteplay.loading': 'Loading',
  'liteplay.unmute': 'Press OK for sound',
  'liteplay.progress': 'Progress is not being saved',
  'liteplay.error': 'Playback failed',
  'liteupdate.text': 'Update ready: press OK',
  'liteupdate.server': 'Orvan is updating: new playback waits a few minutes',
  'screen.error': 'Could not load this screen.',
  'screen.retry': 'Try again',
  'nav.downloads': 'Downloads',
}

/**
 * The type makes a key that is missing here, or one that English lacks, a compile error.
 */
const ru: typeof en = {
  'screen.film': 'Фильм',
  'screen.series': 'Сериал',
  'signin.open': 'Откройте этот адрес на телефоне, где вы уже вошли, и введите код:',
  'tv.hint': 'Стрелки — перемещение, Enter — выбор, Esc — назад',
  'settings.lite.onHint':
    'На этом устройстве работает облегчённая версия: простые страницы, небольшие картинки, без анимации.',
  'settings.lite.disable': 'Перейти на полную версию',
  'liteplay.loading': 'Загрузка',
  'liteplay.unmute': 'Нажмите OK, чтобы включить звук',
  'liteplay.progress': 'Место просмотра не сохраняется',
  'liteplay.error': 'Не удалось воспроизвести',
  'liteupdate.text': 'Обновление готово: нажмите OK',
  'liteupdate.server': 'Орван обновляется: новый просмотр можно будет начать через несколько минут',
  'screen.error': 'Не удалось загрузить этот экран.',
  'screen.retry': 'Повторить',
  'nav.downloads': 'Загрузки',
}

/**
 * Looking up a text by a key that neither English source has fails to compile.
 */
export type TextKey = keyof typeof coreEn | keyof typeof en

/**
 * The later spread wins, so a key that is also in the core catalogue takes its lite wording here,
 * in that language alone.
 */
export const texts: Dictionaries<TextKey> = { en: { ...coreEn, ...en }, ru: { ...coreRu, ...ru } }
