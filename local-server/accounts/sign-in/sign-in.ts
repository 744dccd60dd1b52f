import type { BearerDelivery } from '#accounts/exchanges.ts'
import type { DeviceKind, SignInReply } from '#accounts/records.ts'
import { refuse } from '../../handlers.ts'
import { type Household, iso } from '../../household.ts'
import { insistBelow } from '../../limits.ts'
import { browserSession, deviceKeyOf, setCookie } from '../../visitor.ts'
import { randomId, randomToken } from '../secrets.ts'
import type { AccountState, DeviceState, ProfileState, SignInMethod } from '../state.ts'
import { accountView } from '../views.ts'
import { describeAgent } from './agents.ts'

/** What every request that ends in a session brings along. */
export interface SignInCall {
  body: BearerDelivery
  headers: Headers
  reply: Headers
  root: string
  ip: string
}

interface SignInOptions {
  profile?: ProfileState | undefined
  kind?: DeviceKind | undefined
}

const DEVICE_LIFE_S = 365 * 86_400

/** Lets a browser be recognised later. */
export const rememberDevice = (call: SignInCall, key: string): void =>
  setCookie(call.reply, call.root, 'device', key, DEVICE_LIFE_S)

/** Refuses one more device than the account may be signed in on. */
export function checkDeviceLimit({ sessions, limits }: Household, account: AccountState, asking?: DeviceState): void {
  const signedIn = new Set(sessions.of(account.id).map(({ device }) => device))
  if (!(asking && signedIn.has(asking))) insistBelow(limits, 'devices_per_account', signedIn.size)
}

export const newDevice = (
  fields: Pick<DeviceState, 'name' | 'kind'> & Partial<DeviceState>,
  now: number,
): DeviceState => ({
  id: randomId(),
  key: randomToken(),
  last_seen_at: iso(now),
  offline_bytes: 0,
  capabilities: { remote_target: false },
  ...fields,
})

/** Native shells name themselves; browsers are known by what they say to every site. */
function describe({ body, headers }: SignInCall): Pick<DeviceState, 'name' | 'kind'> {
  const agent = describeAgent(headers.get('User-Agent') ?? '')
  const { device_name: name } = body
  return name ? { name, kind: name.endsWith('macOS') ? 'desktop' : agent.kind } : agent
}

/** Opens a session and hands it over as a cookie or, to native shells, as tokens. */
export function signIn(
  household: Household,
  call: SignInCall,
  account: AccountState,
  method: SignInMethod,
  { profile, kind }: SignInOptions = {},
): SignInReply {
  const { sessions, hub, notify, now } = household
  const bearer = call.body.token_delivery === 'bearer'
  const key = (bearer ? call.body.device_key : deviceKeyOf(call.headers, call.root)) ?? randomToken()
  const known = account.devices.find((device) => device.key === key)
  if (account.suspended) throw refuse(403, 'forbidden')
  checkDeviceLimit(household, account, known)

  const device = known ?? newDevice({ ...describe(call), key, ...(kind && { kind }) }, now())
  if (!known) account.devices.push(device)
  // With nothing to choose between, nobody is asked.
  const only = account.profiles.length === 1 && !account.profiles[0]?.pin ? account.profiles[0] : undefined
  const chosen = profile ?? only
  if (chosen) device.profile = chosen
  const session = sessions.open({
    account,
    device,
    profile: chosen,
    method,
    ip: call.ip,
    new_device: !known && account.devices.length > 1,
  })
  hub.send(account.id, { type: 'devices.changed' })
  const origin = { device: device.name, ip: call.ip }
  if (method === 'signin_link') notify(account, 'signin.mailed_link', origin)
  else if (session.new_device) notify(account, 'signin.new_device', origin)

  const reply = { account: accountView(session, call.root, household.settings) }
  if (bearer) return { ...reply, tokens: sessions.tokens(session), device_key: key }
  // The browser forgets the sign-in it held until now.
  const replaced = browserSession(call.headers, call.root, household)
  if (replaced) sessions.end(replaced)
  const { value, max_age_s } = sessions.cookie(session)
  setCookie(call.reply, call.root, 'session', value, max_age_s)
  rememberDevice(call, key)
  return reply
}
