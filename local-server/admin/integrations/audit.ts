/*
 * Keeps a log of audit entries in memory for each integration, reached by the log's name.
 */
import type { AuditAction, AuditEntry } from '#admin/integrations/records.ts'
import { randomId } from '../../accounts/secrets.ts'
import { type Household, iso } from '../../household.ts'

export type Audit = ReturnType<typeof createAudit>

/** Who changed which integration. */
export function createAudit({ now }: Household) {
  const logs = new Map<string, AuditEntry[]>()
  const of = (log: string) => logs.get(log) ?? []
  return {
    /** Newest first. */
    of,
    add(log: string, actor: string, action: AuditAction, mode?: string, at = now()): void {
      // Builds a new array with the entry in front, so a list handed out earlier stays unchanged.
      logs.set(log, [{ id: randomId(), at: iso(at), actor, action, ...(mode && { mode }) }, ...of(log)])
    },
    clear: () => logs.clear(),
  }
}
