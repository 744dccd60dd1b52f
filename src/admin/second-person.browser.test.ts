/*
 * Checks for several settings forms that a save keeps what someone else changed in the meantime.
 * Each case reads the old state and edits one thing; then the scripted answer is swapped for the
 * other administrator's state and the save runs. The body of the PUT must hold both changes, which
 * works only if the save reads again before it sends.
 */
import { expect, test } from 'vitest'
import { answerApi } from '#core/testing/api.ts'
import { Draft } from '#core/ui/draft.svelte.ts'
import { Guests } from './guest/guests.svelte.ts'
import type { GuestSettings } from './guest/records.ts'
import { Exclusions } from './libraries/exclusions.svelte.ts'
import { Providers } from './providers/providers.svelte.ts'
import { CountryLookup } from './security/lookup.svelte.ts'
import { AdminStore } from './store.svelte.ts'
import { overview } from './versions/testing.ts'
import { Versions } from './versions/versions.svelte.ts'

const guests: GuestSettings = {
  enabled: true,
  members_may_share: false,
  max_lifetime_days: 30,
  max_streams: 2,
  transcode_slots: 1,
}
const alerts = { enabled: false, provider: 'dbip', license_key_set: false } as const
const provider = {
  id: 'lantern',
  display_name: 'Lantern',
  issuer_url: 'https://id.test',
  client_id: 'orvan',
  enabled: true,
  client_secret_set: true,
  scopes: ['openid'],
  redirect_uri: 'https://back',
}

interface Case {
  what: string
  reads: string
  /**
   * What the server answers until `edit` is done.
   */
  before: object
  /** What another administrator saves after it was read here. */
  theirs: object
  /** Reads, and changes something else; answers the save. */
  edit(): Promise<() => Promise<unknown>>
  /**
   * Only the fields named here are compared, but an array must match as a whole.
   */
  sends: object
}

test.each<Case>([
  {
    what: 'guest playback',
    reads: '/admin/guest/settings',
    before: guests,
    theirs: { ...guests, max_streams: 5 },
    // The draft is made straight from the old settings, so the only reading is the one that the
    // save makes.
    async edit() {
      const draft = new Draft(guests, (saved) => ({ ...saved }))
      draft.form.enabled = false
      return () => new Guests().save(draft)
    },
    sends: { ...guests, enabled: false, max_streams: 5 },
  },
  {
    what: 'the switch of the country alerts',
    reads: '/admin/geoip',
    before: alerts,
    theirs: { ...alerts, provider: 'maxmind', account_id: '42', license_key_set: true },
    // The old record is passed in on purpose: its `enabled: false` decides the new state, while
    // provider and account must come from the fresh reading.
    edit: async () => () => new CountryLookup().switchAlerts(alerts),
    sends: { enabled: true, provider: 'maxmind', account_id: '42' },
  },
  {
    what: 'a sign-in provider',
    reads: '/admin/oidc-providers',
    before: { items: [provider] },
    theirs: { items: [{ ...provider, client_id: 'theirs' }] },
    // `client_id` stays untouched in the form, so it must follow the other administrator; the
    // edited name must not.
    async edit() {
      const providers = new Providers(new AdminStore().api)
      await providers.list.load()
      providers.open(provider)
      Object.assign(providers.draft?.form ?? {}, { display_name: 'Mine' })
      return () => providers.save()
    },
    sends: { display_name: 'Mine', client_id: 'theirs' },
  },
  {
    what: 'the excluded folders',
    reads: '/admin/library-exclusions',
    before: { patterns: ['old', 'kept'], mount_mappings: [] },
    theirs: { patterns: ['kept', 'theirs'], mount_mappings: ['a=b'] },
    // They removed 'old' and added 'theirs', and 'mine' is added here. 'old' must not return just
    // because the text still holds it.
    async edit() {
      const exclusions = new Exclusions()
      await exclusions.reading.load()
      exclusions.patterns += '\nmine'
      return () => exclusions.save()
    },
    sends: { patterns: ['kept', 'mine', 'theirs'], mount_mappings: ['a=b'] },
  },
  {
    what: 'prepared versions',
    reads: '/admin/versions',
    before: overview(),
    theirs: overview({}, 3),
    // Only the start of the window is edited; its end and `parallel` come from the fresh reading.
    async edit() {
      const store = new Versions()
      await store.loadVersions()
      Object.assign(store.draft?.form ?? {}, { from: '02:00' })
      return store.saveSettings
    },
    sends: { window: '02:00-07:00', parallel: 3 },
  },
])(
  'saving $what keeps what another administrator has saved meanwhile',
  async ({ reads, before, theirs, edit, sends }) => {
    // This same object is changed below, after `answerApi` has received it, so it must not be
    // copied here.
    const answers: Parameters<typeof answerApi>[0] = { [`GET ${reads}`]: before }
    const sent = answerApi(answers)
    const save = await edit()
    // Must come after `edit` and before the save, or there would be no difference to notice.
    answers[`GET ${reads}`] = theirs
    await save()
    // The PUT has no scripted answer: what was sent is what counts, not how the save ends.
    expect(sent.find(({ call }) => call.startsWith('PUT'))?.body).toMatchObject(sends)
  },
)
