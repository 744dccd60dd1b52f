import { expect, test, vi } from 'vitest'
import { deferred } from '../testing/deferred.ts'
import { Draft } from './draft.svelte.ts'

interface Folder {
  path: string
  cap?: string
  texts: { en: string; ru: string }
}
const folder: Folder = { path: '/a', cap: '5', texts: { en: 'Full', ru: 'Полно' } }
const open = () => new Draft<Folder, Folder>(folder, (source) => structuredClone(source))

test('what others save reaches every value but those that were changed here', () => {
  const draft = open()
  draft.form.path = '/b'
  draft.form.texts.en = 'No room'
  draft.follow({ path: '/theirs', texts: { en: 'theirs', ru: 'их' } })
  expect(draft.form).toEqual({ path: '/b', texts: { en: 'No room', ru: 'их' } })
  expect(draft.changed).toBe(true)
  // Typed back to what the server has, it is no change any more.
  draft.form.path = '/theirs'
  draft.form.texts.en = 'theirs'
  expect(draft.changed).toBe(false)
})

test('of a list, what was put in and taken out here joins what others have done to it', () => {
  const draft = new Draft(['music', 'films', 'old'], (ids) => ({ ids: [...ids] }))
  draft.form.ids = ['music', 'films', 'mine']
  draft.follow(['films', 'old', 'theirs'])
  expect(draft.form.ids).toEqual(['films', 'mine', 'theirs'])
})

test('a save sends its changes over what is stored now, and what is typed meanwhile outlives the answer', async () => {
  const draft = open()
  draft.form.path = '/b'
  const answer = deferred<Folder>()
  const sent: Folder[] = []
  const saving = draft.save(
    async () => ({ ...folder, cap: '9' }),
    (form) => {
      sent.push(form)
      return answer.promise
    },
  )
  await expect.poll(() => sent).toEqual([{ ...folder, path: '/b', cap: '9' }])
  draft.form.cap = '7'
  answer.resolve({ ...folder, path: '/B', cap: '9' })
  await saving
  expect(draft.form).toEqual({ ...folder, path: '/B', cap: '7' })
  expect(draft.changed).toBe(true)
})

test('a form that was filled anew stands against what others have saved, until it is saved itself', async () => {
  const draft = open()
  draft.fill(structuredClone(folder))
  const theirs = { ...folder, path: '/theirs' }
  const send = vi.fn(async (form: Folder) => form)
  send.mockRejectedValueOnce(new Error('away'))
  await expect(draft.save(async () => folder, send)).rejects.toThrow('away')
  await draft.save(async () => theirs, send)
  expect(send).toHaveBeenLastCalledWith(folder)
  draft.follow(theirs)
  expect(draft.form).toEqual(theirs)
})

test.each([
  ['of what is stored', folder],
  ['of what somebody else has deleted', undefined],
])('a save %s that fails keeps the form and its changes', async (_, stored) => {
  const draft = open()
  draft.form.path = '/b'
  const refuse = () => Promise.reject(new Error('refused'))
  await expect(draft.save(async () => stored, refuse)).rejects.toThrow('refused')
  expect([draft.form, draft.changed]).toEqual([{ ...folder, path: '/b' }, true])
})
