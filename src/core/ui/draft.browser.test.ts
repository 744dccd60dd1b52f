/*
 * Runs a draft through edits made by two sides at once and through saves that succeed, fail or
 * lose their answer. The server is played by plain functions: `read` gives what is stored, `send`
 * takes the form. A rule runs through it all: untouched values follow the server, changed ones
 * stay until a save is known to have worked.
 */
import { expect, test, vi } from 'vitest'
import { networkError } from '../api/errors.ts'
import { deferred } from '../testing/deferred.ts'
import { Draft } from './draft.svelte.ts'

interface Folder {
  path: string
  cap?: string
  texts: { en: string; ru: string }
}
const folder: Folder = { path: '/a', cap: '5', texts: { en: 'Full', ru: 'Полно' } }
/**
 * The draft calls this function twice on creation, for the form and for the base it is compared
 * with, and again for each document it follows.
 */
const open = () => new Draft<Folder, Folder>(folder, (source) => structuredClone(source))

test('what others save reaches every value but those that were changed here', () => {
  const draft = open()
  draft.form.path = '/b'
  draft.form.texts.en = 'No room'
  draft.follow({ path: '/theirs', texts: { en: 'theirs', ru: 'их' } })
  // Nested records merge key by key, so `texts.ru` follows while `texts.en` stays. The untouched
  // `cap` follows too and becomes undefined, which `toEqual` treats as missing.
  expect(draft.form).toEqual({ path: '/b', texts: { en: 'No room', ru: 'их' } })
  expect(draft.changed).toBe(true)
  // Typed back to what the server has, it is no change any more.
  draft.form.path = '/theirs'
  draft.form.texts.en = 'theirs'
  expect(draft.changed).toBe(false)
})

// "music" was taken out here and "old" too, so neither returns; "mine" and "theirs" are new on one
// side each and stay. Own entries come first.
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
  // The `cap` of 9 comes from the read before sending, so the save does not undo it.
  await expect.poll(() => sent).toEqual([{ ...folder, path: '/b', cap: '9' }])
  draft.form.cap = '7'
  answer.resolve({ ...folder, path: '/B', cap: '9' })
  await saving
  // The sent form is the new base: `path` still equals it and takes the server's "/B", while `cap`
  // was typed later and stays 7.
  expect(draft.form).toEqual({ ...folder, path: '/B', cap: '7' })
  expect(draft.changed).toBe(true)
})

// The filled form equals the base, so a plain merge would take it for untouched and send
// "/theirs". The mark set by `fill` must survive the failed first save and end with the second,
// after which `follow` works again.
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

// The lost save may or may not have reached the server, and the read that follows can settle it
// only if the server answers.
test.each([
  { what: 'is done', stored: '/b', away: false, says: 'saved' },
  { what: 'is not done', stored: '/a', away: false, says: 'not saved' },
  { what: 'is done, and the server stays away', stored: '/b', away: true, says: 'unknown' },
  { what: 'is not done, and the server stays away', stored: '/a', away: true, says: 'unknown' },
])('a save that loses its answer and $what tells so, and a value put back is sent', async ({ stored, away, says }) => {
  const draft = open()
  let server = folder
  let isAway = false
  const read = async () => {
    if (isAway) throw networkError()
    return server
  }
  const save = () =>
    draft.save(read, async (form) => {
      server = form
      return form
    })
  const lose = async () => {
    // Sets what the server holds before the connection breaks, whether or not the save got
    // through.
    server = { ...folder, path: stored }
    isAway = away
    throw networkError()
  }

  draft.form.path = '/b'
  const outcome = await draft.save(read, lose).then(
    () => 'saved',
    (error) => (error.lost ? 'unknown' : 'not saved'),
  )
  expect([outcome, draft.form.path, draft.changed]).toEqual([says, '/b', says !== 'saved'])

  isAway = false
  // Somebody else has changed what was not touched here.
  server = { ...server, cap: '9' }
  // "/a" is the old value, but "/b" may be stored, so it counts as a change as long as it differs
  // from either.
  draft.form.path = '/a'
  expect(draft.changed).toBe(true)
  await save()
  expect(server).toEqual({ ...folder, cap: '9' })
  expect([draft.form, draft.changed]).toEqual([server, false])
})

// The lost save leaves two possible bases, with and without "private". Since one of them holds it,
// its absence from the form means taken out, not newly added by others.
test('what was put into a list without an answer can be taken out of it again', async () => {
  const draft = new Draft(['films'], (ids) => ({ ids: [...ids] }))
  draft.form.ids = ['films', 'private']
  const away = () => Promise.reject(networkError())
  await expect(draft.save(async () => undefined, away)).rejects.toThrow()
  draft.form.ids = ['films']
  draft.follow(['films', 'private', 'theirs'])
  expect(draft.form.ids).toEqual(['films', 'theirs'])
})
