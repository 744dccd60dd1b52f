/*
 * Needs a real browser, since it compares widths that only layout produces.
 */
import { expect, test } from 'vitest'
import { page } from 'vitest/browser'
import { render } from 'vitest-browser-svelte'
import CutLine from './CutLine.svelte'

test.each(['S1·E2', '1×02'])('the number %s of an episode is never cut', async (number) => {
  const { container } = await render(CutLine, { text: `The Tide of a Very Long Name, ${number}` })
  // Far too narrow for the whole title, so something has to be cut.
  container.style.width = '8rem'
  const { scrollWidth, clientWidth } = page.getByText(number).element()
  expect(scrollWidth).toBe(clientWidth)
})
