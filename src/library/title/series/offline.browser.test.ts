/*
 * Checks two controls for downloads: the choice of a target device, and the card that tells by
 * which rule a series is kept. Devices come from the stubbed API, while the support for downloads
 * and the rule are mocked on the shared offline state.
 */
import { expect, test, vi } from 'vitest'
import { render } from 'vitest-browser-svelte'
import type { Device } from '#accounts/records.ts'
import { profileState } from '#core/app/profiles.svelte.ts'
import { i18n } from '#core/i18n/i18n.svelte.ts'
import { answerApi } from '#core/testing/api.ts'
import OfflineTargetSelect from '#offline/OfflineTargetSelect.svelte'
import { offline } from '#offline/offline.svelte.ts'
import OfflineRuleCard from './OfflineRuleCard.svelte'

await i18n.ready()
await i18n.ensure('browse')

const phone = {
  id: 'phone',
  name: 'Anna’s phone',
  kind: 'phone',
  profile_id: 'p',
  signed_in: true,
  current: false,
  capabilities: { offline_target: true, media: {} },
} as unknown as Device

test('only devices of the profile that take downloads can be chosen', async () => {
  const { capabilities } = phone
  // Each of these differs from the phone in one point that rules it out. They keep its name, so
  // one that slipped through would show up as a second entry.
  const others = [
    { ...phone, profile_id: 'q' },
    { ...phone, signed_in: false },
    { ...phone, current: true },
    { ...phone, capabilities: { ...capabilities, offline_target: undefined } },
    { ...phone, capabilities: { offline_target: true } },
  ]
  // The route reads this variable on each request, so the second half of the test can swap the
  // list.
  let items: object[] = [phone, ...others]
  answerApi({ 'GET /devices': () => ({ items }) })
  profileState.set({
    items: [{ id: 'p', name: 'Anna', color: '', kids: false, has_pin: false, selected: true }],
    max: 5,
  })
  const onchange = vi.fn()
  const { getByRole, unmount } = await render(OfflineTargetSelect, { onchange })
  const select = getByRole('combobox', { name: 'Download to' })
  // The pattern is anchored at both ends and therefore allows exactly one device beside this one.
  await expect.element(select).toHaveTextContent(/^This device\s*Anna’s phone \(Phone\)$/)
  await select.selectOptions('phone')
  await select.selectOptions('This device')
  // The handler gets the whole device record, and undefined stands for this device.
  expect(onchange.mock.calls).toEqual([[phone], [undefined]])
  await unmount()

  items = others
  const { container } = await render(OfflineTargetSelect, { onchange })
  // An absent select cannot be waited for, as it is also absent before the answer arrives. The
  // pause gives the answer time to come.
  await new Promise((resolve) => setTimeout(resolve, 50))
  expect(container.querySelector('select')).toBeNull()
  profileState.clear()
})

test('a series says by which rule its episodes are kept, where downloads are possible', async () => {
  const series = { seriesId: 'tide', name: 'Tide', seasons: [] }
  const supported = vi.spyOn(offline, 'supported', 'get').mockReturnValue(false)
  const { container } = await render(OfflineRuleCard, series)
  expect(container.textContent?.trim()).toBe('')

  supported.mockReturnValue(true)
  const rule = { series_id: 'tide', series_name: 'Tide', keep: '3', preset: 'phone', wifi_only: true }
  // Keeping watched episodes and being blocked show up below as "watched ones stay" and as the
  // alert.
  vi.spyOn(offline, 'ruleFor').mockReturnValue({ ...rule, delete_watched: false, blocked: true })
  const shown = await render(OfflineRuleCard, series)
  await expect.element(shown.getByText('Keeping the next 3 episodes')).toBeVisible()
  await expect.element(shown.getByText('720p, for a phone, Wi-Fi only, watched ones stay')).toBeVisible()
  await expect.element(shown.getByRole('alert')).toHaveTextContent('The download limit was reached')
})
