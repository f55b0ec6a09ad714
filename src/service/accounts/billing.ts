/*
 * Keeps a balance for each account and a row for each charged piece of work. `charge` takes the
 * cost and writes a pending row, and `settle` later closes that row and returns what is not owed.
 * Each of the two changes balance and row in one transaction, so one never moves without the
 * other. Amounts stay in whole micro points inside and become points only for display and answers.
 */
import { exactDecimal, pointsNumber, pointsText, roundPoints } from '#shared/kit/points.ts'
import { refusal } from '../http/route.ts'
import type { NextId } from '../ids.ts'
import type { Store } from '../store.ts'

const EXCERPT_CHARACTERS = 60

/** Whole millionths of a point, as a number that the store can write. */
export type MicroPoints = number

export const toMicroPoints = (points: number): MicroPoints => Number(roundPoints(exactDecimal(points)))
/**
 * `BigInt` throws on a number with a fraction, so an amount has to stay whole through all sums.
 */
export const toPoints = (amount: MicroPoints): number => pointsNumber(BigInt(amount))
export const amountText = (amount: MicroPoints): string => pointsText(BigInt(amount))

export interface Charge {
  readonly cost: MicroPoints
  readonly billingMode: string
  readonly capability: string
  /** The model's title. */
  readonly model: string
  readonly specId: string | null
  readonly taskType: string
  readonly prompt: string
  readonly inputTokens?: number
  readonly outputTokens?: number
}

/** What was taken at first, corrected by what the work really used. */
export type Used = Partial<Pick<Charge, 'cost' | 'inputTokens' | 'outputTokens'>>

export type ChargeOutcome = 'succeeded' | 'failed' | 'canceled'

export interface BillingRow extends Omit<Charge, 'prompt'> {
  readonly id: string
  readonly accountId: string
  readonly promptExcerpt: string
  readonly status: 'pending' | ChargeOutcome
  readonly createdAt: number
  readonly latencyMs?: number
}

export interface Billing {
  readonly balance: (accountId: string) => MicroPoints
  readonly wallet: (accountId: string) => { readonly balance: number; readonly unlimited: boolean }
  readonly grant: (accountId: string, amount: MicroPoints) => void
  /** Takes the points at once; refuses with 402 when they are not there. */
  readonly charge: (accountId: string, charge: Charge) => BillingRow
  /** Closes a pending row. Work that did not succeed costs nothing: its points go back, as do those not used. */
  readonly settle: (rowId: string, outcome: ChargeOutcome, used?: Used) => void
  readonly row: (rowId: string) => BillingRow | undefined
  /** Newest first. */
  readonly rowsOf: (accountId: string) => BillingRow[]
}

export interface BillingNeeds {
  readonly store: Store
  readonly nextId: NextId
  readonly now: () => number
}

export function createBilling({ store, nextId, now }: BillingNeeds): Billing {
  const balances = store.table<MicroPoints>('balances')
  const rows = store.table<BillingRow>('billing')
  const balance = (accountId: string) => balances.get(accountId) ?? 0
  // Adds to the balance rather than setting it, and an account without a row starts from 0. A
  // negative amount takes points away, which is how `charge` uses it.
  const grant = (accountId: string, amount: MicroPoints) => void balances.put(accountId, balance(accountId) + amount)

  function charge(accountId: string, { prompt, ...fields }: Charge): BillingRow {
    // A cost equal to the balance passes and leaves 0.
    if (fields.cost > balance(accountId)) throw refusal(402, 'INSUFFICIENT_BALANCE', '点数余额不足，无法开始本次生成。')
    // `Array.from` splits by code point, so the cut after 60 cannot halve a surrogate pair, as
    // slicing the string could.
    const promptExcerpt = Array.from(prompt).slice(0, EXCERPT_CHARACTERS).join('')
    return store.transaction(() => {
      const id = nextId('bill')
      grant(accountId, -fields.cost)
      return rows.put(id, { ...fields, id, accountId, promptExcerpt, status: 'pending', createdAt: now() })
    })
  }

  function settle(rowId: string, status: ChargeOutcome, used: Used = {}): void {
    const row = rows.get(rowId)
    // An unknown id ends here too, as undefined is not `pending`. A row settled before also stops
    // here, so its points are not given back twice.
    if (row?.status !== 'pending') return
    // With `??` a reported cost of 0 counts as real, and only a missing one falls back to what was
    // taken.
    const cost = status === 'succeeded' ? (used.cost ?? row.cost) : 0
    store.transaction(() => {
      // Of 500 taken, a success that used 320 gives back 180 and a failure gives back 500. A
      // success that used 700 takes another 200.
      grant(row.accountId, row.cost - cost)
      // `cost` stands after `...used`, so failed work is recorded with 0 even if `used` names a
      // cost.
      rows.put(rowId, { ...row, ...used, status, cost, latencyMs: now() - row.createdAt })
    })
  }

  return Object.freeze<Billing>({
    balance,
    wallet: (accountId) => ({ balance: toPoints(balance(accountId)), unlimited: false }),
    grant,
    charge,
    settle,
    row: rows.get,
    // `filter` makes a new array, so reversing it in place does not disturb the table's. Newest
    // first relies on `rows()` listing in order of insertion.
    rowsOf: (accountId) =>
      rows
        .rows()
        .filter((row) => row.accountId === accountId)
        .reverse(),
  })
}
