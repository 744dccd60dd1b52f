/** How texts are compared: without accents, case and punctuation. */
export const plain = (text: string): string =>
  text
    .normalize('NFD')
    .replace(/\p{M}|['’ʼ‘`]/gu, '')
    .toLowerCase()
    .replace(/[^\p{L}\p{N}]+/gu, ' ')
    .trim()

/** Every word of `text` begins a word of one of the names. */
export function has(text: string, ...names: string[]): boolean {
  const name = ` ${names.map(plain).join(' ')}`
  return plain(text)
    .split(' ')
    .every((word) => name.includes(` ${word}`))
}
