import { createChain } from '#core/plain/chain.ts'
import { randomId } from '#core/plain/random-id.ts'
import type { Table } from '#core/platform/storage/contract.ts'
import type { OutboxOp } from '#core/platform/storage/records.ts'
import type { OfflineSyncRequest, OfflineSyncResponse, WatchOperation } from '../records.ts'

const OPS_PER_REQUEST = 500

type Send = (request: OfflineSyncRequest) => Promise<OfflineSyncResponse>

const wireForm = ({ id, kind, itemId, at, sessionId, positionS, durationS }: OutboxOp) => ({
  id,
  kind,
  item_id: itemId,
  at,
  session_id: sessionId,
  position_s: positionS,
  duration_s: durationS,
})

/** Of one playback, only the latest position has to be told. */
const supersedes = (op: OutboxOp, old: OutboxOp) =>
  [op, old].every(({ kind }) => kind === 'progress') &&
  op.profileId === old.profileId &&
  op.itemId === old.itemId &&
  op.sessionId === old.sessionId &&
  old.at <= op.at

/**
 * Outbox, or write-behind queue: what was watched while the server could not be told. An operation leaves only when the
 * server has taken it.
 */
export class Outbox {
  readonly #table: Table<OutboxOp>
  readonly #now: () => number
  readonly #newId: () => string
  readonly #inTurn = createChain()
  /** By profile: an answer concerns the one that asked. */
  readonly #flushes = new Map<string, Promise<OfflineSyncResponse | undefined>>()
  #seq = 0

  constructor(table: Table<OutboxOp>, now = () => Date.now(), newId = randomId) {
    this.#table = table
    this.#now = now
    this.#newId = newId
  }

  add(given: WatchOperation & { profileId: string }): Promise<OutboxOp> {
    return this.#inTurn(async () => {
      const stored = await this.#table.all()
      this.#seq = stored.reduce((highest, { seq }) => Math.max(highest, seq), this.#seq) + 1
      const op: OutboxOp = { ...given, at: given.at ?? this.#time(), id: this.#newId(), seq: this.#seq }
      // The new one first: a crash in between then leaves two positions, not none.
      await this.#table.put(op)
      for (const old of stored) if (supersedes(op, old)) await this.#table.delete(old.id)
      return op
    })
  }

  async pending(profileId?: string): Promise<OutboxOp[]> {
    const all = await this.#table.all()
    return all.filter((op) => profileId === undefined || op.profileId === profileId).sort((a, b) => a.seq - b.seq)
  }

  async drop(ops: readonly OutboxOp[]): Promise<void> {
    for (const { id } of ops) await this.#table.delete(id)
  }

  /** Nothing when there was nothing to send. */
  flush(profileId: string, send: Send, inventory?: string[]): Promise<OfflineSyncResponse | undefined> {
    const flush =
      this.#flushes.get(profileId) ??
      this.#send(profileId, send, inventory).finally(() => this.#flushes.delete(profileId))
    this.#flushes.set(profileId, flush)
    return flush
  }

  async #send(profileId: string, send: Send, inventory?: string[]): Promise<OfflineSyncResponse | undefined> {
    const ops = (await this.#inTurn(() => this.pending(profileId))).slice(0, OPS_PER_REQUEST)
    if (ops.length === 0 && !inventory) return
    const answer = await send({ sent_at: this.#time(), ops: ops.map(wireForm), inventory })
    for (const { id } of answer.results ?? []) await this.#table.delete(id)
    return answer
  }

  #time(): string {
    return new Date(this.#now()).toISOString()
  }
}
