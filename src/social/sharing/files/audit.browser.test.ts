/*
 * Walks the rendered download audit through one long scenario against scripted answers. It pages
 * the starts and the downloads, applies a filter, then flips a template and the general switch.
 * The steps build on each other, so their order matters.
 */
import { expect, test } from 'vitest'
import { render } from 'vitest-browser-svelte'
import { i18n } from '#core/i18n/i18n.svelte.ts'
import { answerApi } from '#core/testing/api.ts'
import type { FileDownload } from '#offline/files/records.ts'
import FileDownloadAdmin from './FileDownloadAdmin.svelte'

await i18n.ready()
await i18n.ensure('browse')

/**
 * The file name comes from the id, so b0.mp4 on screen proves that the second page has arrived.
 */
const download = (id: string): FileDownload => ({
  id,
  item_id: 'e',
  kind: 'preset',
  preset: 'phone',
  state: 'ready',
  created_at: '2026-01-01T00:00:00Z',
  entries: [{ name: `${id}0.mp4`, position: 0, state: 'ready' }],
})

test('the audit pages with the filters of its results, and a template is sent back whole', async () => {
  const template = { id: 't', name: 'Family', share: { may_download: true, libraries: ['films'] } }
  const event = { id: '1', at: '2026-01-01T00:00:00Z', ip: '10.0.0.7', range_start: 0, bytes: 5, outcome: 'strange' }
  // The query is part of the key, so a page that is asked for with the wrong filters or cursor
  // does not get these answers.
  const sent = answerApi({
    'GET /admin/file-downloads?limit=40': { items: [download('a')], next_cursor: 'c' },
    'GET /admin/file-downloads?limit=40&cursor=c': { items: [download('b')] },
    'GET /admin/file-downloads?title=salt&limit=40': { items: [] },
    'GET /admin/file-downloads/a/events?limit=40': { items: [event], next_cursor: 'e' },
    'GET /admin/file-downloads/a/events?limit=40&cursor=e': { items: [{ ...event, id: '2', ip: '10.0.0.8' }] },
    'GET /admin/file-downloads/settings': { enabled: true },
    'GET /admin/sharing-templates': { items: [template] },
    'PUT /admin/sharing-templates/t': ({ body }) => ({ id: 't', ...(body as object) }),
  })
  const { getByRole, getByText } = await render(FileDownloadAdmin, { members: [], onclose() {} })
  await getByRole('button', { name: 'View starts' }).click()
  await expect.element(getByText('10.0.0.7')).toHaveTextContent('Unavailable')
  await getByRole('button', { name: 'Show more' }).first().click()
  await expect.element(getByText('10.0.0.8')).toBeVisible()
  await expect.element(getByRole('button', { name: 'View starts' })).toHaveFocus()
  // Typed but not applied: the next page must still be asked for without a title. Once applied,
  // the title goes out trimmed, as salt.
  await getByRole('textbox', { name: 'Title' }).fill(' salt ')
  await getByRole('button', { name: 'Show more' }).click()
  await expect.element(getByText('b0.mp4')).toBeVisible()
  // The focus lands on the first row that the new page added.
  await expect.element(getByRole('button', { name: 'View starts' }).nth(1)).toHaveFocus()
  await getByRole('button', { name: 'Apply filters' }).click()
  await expect.element(getByText('No file downloads match')).toBeVisible()

  await getByText('Sharing templates that allow').click()
  await getByRole('switch', { name: 'Family' }).click()
  await expect.element(getByRole('switch', { name: 'Family' })).not.toBeChecked()
  // The template says nothing about may_download_file, yet one press gives false: here its absence
  // counts as allowed. The rest of the share goes back unchanged.
  expect(sent.at(-1)?.body).toEqual({ name: 'Family', share: { ...template.share, may_download_file: false } })
  // No answer is scripted for this change, so it fails and the switch has to stay on.
  await getByRole('switch', { name: 'Allow members' }).click()
  await expect.element(getByRole('alert')).toBeVisible()
  await expect.element(getByRole('switch', { name: 'Allow members' })).toBeChecked()
})
