/*
 * Serves the household's limits and overwrites them once a whole body has been checked. The
 * verdicts on numbers and texts are gathered under their pointers and judged together, before
 * anything is assigned.
 */
import type { LimitsExchanges } from '#admin/exchanges.ts'
import {
  LONGEST_REFUSAL,
  limitFields,
  limitRanges,
  messageKinds,
  messagePointer,
  refusalLangs,
  unitOf,
  valuePointer,
} from '#admin/limits/fields.ts'
import type { LimitsBody } from '#admin/limits/records.ts'
import type { Feature } from '../handlers.ts'
import type { Household } from '../household.ts'
import { insistOn, outOfRange, tooLong } from './fields.ts'

function check({ values, messages }: LimitsBody): void {
  const numbers = limitFields.map((field) => {
    const { min, max } = limitRanges[field]
    // Ranges are written in the field's unit and values in the base one: 1 to 5 with a unit of
    // 1000 would admit 1000 to 5000.
    return [valuePointer(field), outOfRange(values[field], min * unitOf(field), max * unitOf(field))]
  })
  const texts = messageKinds.flatMap((kind) =>
    refusalLangs.map((lang) => [messagePointer(kind, lang), tooLong(messages[kind]?.[lang], LONGEST_REFUSAL)]),
  )
  insistOn(Object.fromEntries([...numbers, ...texts]))
}

export function limitsFeature({ limits }: Household) {
  return {
    handlers: {
      '/admin/limits': {
        get: () => limits,
        put({ body: { values, messages } }) {
          check({ values, messages })
          // Assigned into the same object, since other features hold `limits` too. `values` is
          // replaced, so they have to read it afresh.
          return Object.assign(limits, { values, messages, saved: true })
        },
      },
    },
    control: {
      setLimits: (some: Partial<LimitsBody['values']>) => void Object.assign(limits.values, some),
    },
  } satisfies Feature<LimitsExchanges>
}
