/** What is said in the sample film, every six seconds of its minute. `*…*` is spoken by someone out of sight. */
export const lines: Record<string, string[]> = {
  en: [
    'The boat leaves at sundown.',
    'Nobody on board asks where to.',
    '- Can you see the light?\n- Every twelve seconds.',
    '*Twelve seconds is a long time out here.*',
    'The keeper counts the ships that come home.',
    'Some nights he counts the same one twice.',
    '*Leave the lamp on, whoever you are.*',
    '- Is that the headland?\n- It was yesterday.',
    'We will be behind it in a minute,',
    'and then the evening starts again.',
  ],
  ru: [
    'Лодка выходит на закате.',
    'Никто на борту не спрашивает куда.',
    '- Видишь свет?\n- Каждые двенадцать секунд.',
    '*Двенадцать секунд здесь тянутся долго.*',
    'Смотритель считает корабли, что вернулись домой.',
    'Иногда он считает один и тот же дважды.',
    '*Не гасите лампу, кто бы вы ни были.*',
    '- Это мыс?\n- Вчера был он.',
    'Через минуту мы скроемся за ним,',
    'и вечер начнётся сначала.',
  ],
  'pt-BR': [
    'O barco sai ao pôr do sol.',
    'Ninguém a bordo pergunta para onde.',
    '- Está vendo a luz?\n- A cada doze segundos.',
    '*Doze segundos demoram muito por aqui.*',
    'O faroleiro conta os navios que voltam.',
    'Certas noites, conta o mesmo duas vezes.',
    '*Deixe a lâmpada acesa, seja você quem for.*',
    '- Aquilo é o cabo?\n- Ontem era.',
    'Em um minuto estaremos atrás dele,',
    'e então a tarde recomeça.',
  ],
}

/**
 * Ten lines of six seconds fill the clip's minute exactly, so each language above needs ten
 * entries. Another spacing calls for another number of lines, or the text no longer fits the
 * picture when the clip comes round again.
 */
export const LINE_EVERY_S = 6
/**
 * Has to stay below the spacing, or two lines would be on screen together. At 4.5 s of 6 there is
 * a pause of 1.5 s; a line that begins at 54 s is gone at 58.5 s, before the minute ends.
 */
export const LINE_S = 4.5
