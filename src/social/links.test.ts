import { expect, test } from 'vitest'
import { publicMediaUrl } from './links.ts'

test.each([
  ['p/t/poster', 'https://home.test/media/p/t/poster'],
  ['/api/v1/img/a', 'https://home.test/media/api/v1/img/a'],
  ['/public/t/img', 'https://home.test/media/api/v1/public/t/img'],
])('the picture %s of a public page is found under the base path', (path, address) => {
  expect(publicMediaUrl(path, 'https://home.test/media')).toBe(address)
})
