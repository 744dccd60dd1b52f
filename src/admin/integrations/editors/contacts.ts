/*
 * Describes two settings that consist of a single text, the music contact and the web push
 * subject, as records of one shape. Code that works on such a record can label, load, check and
 * save either of them without knowing which it has.
 */
import type { IntegrationsApi } from '../api.ts'
import type { MusicContact, WebPushSettings } from '../records.ts'
import { isMusicContact, isPushSubject } from './formats.ts'

export type ContactSettings = MusicContact | WebPushSettings

interface ContactKind {
  /** Message keys. */
  title: string
  /**
   * The web push subject has none, so a reader of the record must allow for its absence.
   */
  note?: string
  label: string
  /** What the keys of its other texts begin with. */
  texts: string
  placeholder: string
  max: number
  /**
   * Both kinds accept blank text, so a contact may be left empty.
   */
  isValid(text: string): boolean
  read(api: IntegrationsApi): Promise<ContactSettings>
  put(api: IntegrationsApi, text: string): Promise<ContactSettings>
}

/** Two outside parties want to know whom to write to. */
export const contactKinds: Record<'musicbrainz' | 'web_push', ContactKind> = {
  musicbrainz: {
    title: 'admin.integrations.musicbrainz',
    note: 'admin.integrations.coverArt',
    label: 'admin.integrations.musicContact',
    texts: 'admin.integrations.music',
    placeholder: 'admin@example.com',
    max: 320,
    isValid: isMusicContact,
    read: (api) => api.musicCatalogueContact(),
    put: (api, text) => api.putMusicCatalogueContact(text),
  },
  web_push: {
    title: 'admin.integrations.webPush',
    label: 'admin.integrations.vapidSubject',
    texts: 'admin.integrations.push',
    placeholder: 'mailto:admin@example.com',
    max: 512,
    isValid: isPushSubject,
    read: (api) => api.webPushSettings(),
    put: (api, text) => api.putWebPushSettings(text),
  },
}
