import { expect, test } from 'vitest'
import { qr } from './qr.ts'

test('a code is drawn module by module from the top left corner', async () => {
  const { size, d } = await qr('https://media.example/link?code=ABCD-EFGH')
  expect(d).toMatch(/^(M\d+ \d+h1v1h-1z)+$/)
  const modules = [...d.matchAll(/M(\d+) (\d+)/g)].map(([, x, y]) => Number(y) * size + Number(x))
  expect(modules).toEqual([...modules].sort((a, b) => a - b))
  // The finder pattern fills the first seven modules of the first row, and of the last ones.
  expect(modules.slice(0, 7)).toEqual([0, 1, 2, 3, 4, 5, 6])
  expect(modules.filter((at) => at < size).slice(-7)).toEqual([7, 6, 5, 4, 3, 2, 1].map((left) => size - left))
})
