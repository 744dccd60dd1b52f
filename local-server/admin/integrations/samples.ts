import type { MailBody } from '#admin/integrations/records.ts'
import type { ProductId } from '#admin/products.ts'
import type {
  CompatStatus,
  IntegrationFeature,
  IntegrationHealth,
  ServiceCheck,
  ServiceId,
} from '#admin/services/records.ts'
import { serviceProducts } from '#admin/services/tables.ts'

/*
 * No companion service or provider runs here; a test goes by what was typed.
 *
 * The first word of a service's host, as in http://old.lan:7878:
 *   down    does not answer          other   is another program     broken  answers, but fails
 *   old     version too old          faulty  version known as bad   new     newer than tested
 *   silent  does not tell its version                               any other word works
 *
 * Every key and password works, except: `wrong` is refused; `down` finds TMDB or the mail provider not answering.
 * A mail server whose host begins with `down` does not answer either.
 */

const WRONG = 'wrong'
const DOWN = 'down'

interface Product {
  id: ProductId
  /** The tested range is this major version. */
  major: number
  /** What a bad version turns off. */
  features: IntegrationFeature[]
}

export const products: Record<ServiceId, Product> = {
  engine: { id: 'jellyfin', major: 10, features: ['engine-hls', 'trickplay'] },
  transcoder: { id: 'rendvik', major: 2, features: ['adaptive-hls', 'shared-sessions'] },
  requests: { id: 'seerr', major: 3, features: ['requests-api', 'user-permissions'] },
  radarr: { id: 'radarr', major: 5, features: ['import-exclusions', 'queue-status'] },
  sonarr: { id: 'sonarr', major: 4, features: ['series-api'] },
  lidarr: { id: 'lidarr', major: 2, features: ['music-api'] },
  prowlarr: { id: 'prowlarr', major: 2, features: ['indexer-sync'] },
  download_client: { id: 'qbittorrent', major: 5, features: ['remove-with-data'] },
}

type Compat = IntegrationHealth['compat']

/** What the server makes of a version. */
export function compatOf(service: ServiceId, version: string | undefined): Compat {
  const { major, features } = products[service]
  const range = { min: `${major}.0.0`, max: `${major}.9.0` }
  const [first = Number.NaN, second] = version?.split('.').map(Number) ?? []
  if (!version || Number.isNaN(first)) return { status: 'unknown', ...range, disabled_features: [] }
  const known = { version, ...range, disabled_features: [] }
  if (first < major) return { ...known, status: 'below_min', disabled_features: features }
  if (first > major) return { ...known, status: 'untested' }
  if (second !== 3) return { ...known, status: 'ok' }
  const advice = { recommended: `${major}.4.0`, known_bad_reason: 'It drops its connections under load.' }
  return { ...known, ...advice, status: 'known_bad', disabled_features: features }
}

const reasons: Record<CompatStatus, string> = {
  ok: 'ok',
  unknown: 'version_unknown',
  untested: 'untested_version',
  below_min: 'below_min',
  known_bad: 'known_bad',
}

const failures = new Map<string, Omit<ServiceCheck, 'compat'>>([
  [DOWN, { ok: false, reason: 'unreachable' }],
  ['other', { ok: false, reason: 'wrong_service', message_key: 'setup.test.not_found' }],
  ['broken', { ok: false, reason: 'failed' }],
])

const firstWord = (host: string) => host.split('.')[0] ?? ''

/** Without an address it is the bundled service, which is always in order. */
export function testService(service: ServiceId, url?: string, credential?: string): ServiceCheck & { compat?: Compat } {
  const word = url ? firstWord(new URL(url).hostname) : ''
  const failure = failures.get(word)
  if (failure) return failure
  const needsCredential = url !== undefined && service !== 'transcoder'
  if (credential === WRONG || (needsCredential && !credential)) return { ok: false, reason: 'unauthorized' }

  const { major } = products[service]
  const versions = new Map([
    ['old', `${major - 1}.8.1`],
    ['faulty', `${major}.3.0`],
    ['new', `${major + 1}.0.2`],
  ])
  const version = word === 'silent' ? undefined : (versions.get(word) ?? `${major}.6.1`)
  const compat = compatOf(service, version)
  return {
    ok: compat.disabled_features.length === 0,
    reason: reasons[compat.status],
    ...(version ? { version } : { message_key: 'compat.version_unknown' }),
    params: { service: serviceProducts[service].product },
    compat,
  }
}

export function testTmdbKey(key: string | undefined): ServiceCheck {
  if (key === DOWN) return { ok: false, reason: 'unreachable', message_key: 'setup.tmdb.unverified' }
  if (!key || key === WRONG) return { ok: false, reason: 'unauthorized', message_key: 'setup.tmdb.rejected' }
  return { ok: true, reason: 'ok' }
}

/** What the provider says against these settings; nothing when it takes the mail. */
export function mailRefusal({ provider, host }: Pick<MailBody, 'provider' | 'host'>, secret: string | undefined) {
  if (secret === DOWN || firstWord(host ?? '') === DOWN) return { reason: 'unreachable' }
  if (provider === 'smtp') {
    return secret === WRONG ? { reason: 'unauthorized', words: '535 5.7.8 Authentication failed' } : undefined
  }
  if (secret && secret !== WRONG) return
  return { reason: 'unauthorized', words: '{\n  "status": 401,\n  "message": "API key is invalid"\n}' }
}
