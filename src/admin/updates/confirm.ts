import type { ProductId } from '../products.ts'
import type { ServiceUpdate } from './records.ts'

/** The row is the one of the moment of the press: what is sent is what the sheet showed. */
export type UpdateConfirm = { kind: 'apply' | 'rollback'; row: ServiceUpdate } | { kind: 'proceed'; service: ProductId }

export const confirmKeys: Record<UpdateConfirm['kind'], { title: string; go: string }> = {
  apply: { title: 'admin.updates.confirm.apply.title', go: 'admin.updates.confirm.apply.go' },
  rollback: { title: 'admin.updates.confirm.rollback.title', go: 'admin.updates.confirm.rollback.go' },
  proceed: { title: 'admin.updates.confirm.proceed.title', go: 'admin.updates.confirm.proceed.go' },
}
