import { randomUUID } from 'node:crypto'
import type { PlaybackPlan } from '#playback/records.ts'
import type { DeviceState, Session as SignIn } from '../accounts/state.ts'
import type { Household } from '../household.ts'
import { insistBelow } from '../limits.ts'
import type { File } from './streams.ts'

/** A title that is ready to be played. Its addresses have a `*` for the session. */
export interface Prepared {
  kind: 'video' | 'audio'
  seconds: number
  url: string
  plan: Omit<PlaybackPlan, 'item_id' | 'session_id' | 'url'>
  open(path: string, query: URLSearchParams): File | undefined
}

/** One playing title. Its id is the grant of its addresses: media elements send no token. */
export interface PlaySession extends Prepared {
  id: string
  item_id: string
  account: SignIn['account']
  device: DeviceState
  expires_at: number
  ended: boolean
  /** When the player last told or loaded something. */
  heard_at: number
  /** The moment of its latest report, on its own clock: reports may overtake one another. */
  told_at: number
  /** Friends are not told. */
  private: boolean
  /** Sessions that this one takes the place of, once it is really loaded. */
  replaces: PlaySession[]
}

/** A player that was silent for so long does not count against the limits any more. */
const SILENCE_MS = 90_000

const isConverted = ({ plan }: Prepared) => plan.mode !== 'direct'

export function createSessions({ now, limits }: Household, rules: { expires_in_s: number }) {
  const sessions = new Map<string, PlaySession>()
  const isOpen = (session: PlaySession) => !session.ended && now() < session.expires_at

  function begin({ account, device }: SignIn, item_id: string, prepared: Prepared): PlaySession {
    for (const { id, expires_at } of sessions.values()) if (now() > expires_at + 3_600_000) sessions.delete(id)
    const videos = [...sessions.values()].filter((each) => each.kind === 'video' && isOpen(each))
    const replaces = videos.filter(
      (each) => each.account === account && each.device === device && each.item_id === item_id,
    )
    const others = videos.filter((each) => !replaces.includes(each) && now() - each.heard_at < SILENCE_MS)
    if (prepared.kind === 'video') {
      insistBelow(limits, 'streams_per_account', others.filter((each) => each.account === account).length)
      insistBelow(limits, 'streams_per_server', others.length)
      if (isConverted(prepared)) insistBelow(limits, 'transcodes', others.filter(isConverted).length)
    }
    const session: PlaySession = {
      ...prepared,
      id: randomUUID(),
      item_id,
      account,
      device,
      replaces,
      expires_at: now() + rules.expires_in_s * 1000,
      ended: false,
      heard_at: now(),
      told_at: 0,
      private: false,
    }
    sessions.set(session.id, session)
    return session
  }

  return {
    begin,
    isOpen,
    find: (id: string) => sessions.get(id),
    /** Players never end a session that they replace: it goes when its successor plays. */
    loaded(session: PlaySession): void {
      for (const old of session.replaces.splice(0)) old.ended = true
    },
    end(id: string): void {
      const session = sessions.get(id)
      if (session) session.ended = true
    },
    open: () => [...sessions.values()].filter(isOpen),
    clear: () => sessions.clear(),
  }
}
