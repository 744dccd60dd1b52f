import { expect, test } from 'vitest'
import { page } from 'vitest/browser'
import { render } from 'vitest-browser-svelte'
import { i18n } from '#core/i18n/i18n.svelte.ts'
import ProfileEditor from './ProfileEditor.svelte'

test('saving leads to what is wrong, however far up it stands', async () => {
  await page.viewport(360, 640)
  await i18n.ensure('profiles', 'server')
  await render(ProfileEditor, { onclose: () => {} })
  const save = page.getByRole('button', { name: 'Save', exact: true })
  const name = page.getByLabelText('Name')
  await save.click()
  await expect.element(name).toHaveFocus()
  await expect.element(name).toBeInViewport()
  await name.fill('Nina')
  await page.getByLabelText('PIN', { exact: true }).fill('12')
  await save.click()
  await expect.element(page.getByLabelText('PIN', { exact: true })).toHaveFocus()
})
