import type {
  AdmissionFunding,
  TurnAdmission,
  TurnAdmissionGrant,
  TurnAdmissionV2,
  TurnQuote,
} from '#shared/assistant/model/wire-records.ts'
import { amountText, type Charge, type MicroPoints } from '../accounts/billing.ts'
import type { Model } from '../catalog/model.ts'
import { randomHex, sha256Hex } from '../ids.ts'
import type { Store } from '../store.ts'
import { availableOf, timeText } from './answers.ts'
import type { InspectedTurn } from './inspection.ts'
import type { TurnRow } from './tasks.ts'
import { capacityOf, contextTokensOf } from './terms.ts'

/** The most that a turn costs. */
export const TURN_RESERVE: MicroPoints = 50_000

/** Taken at the start; what was not used goes back. */
export const chargeOfTurn = (model: Model, taskType: string): Charge => ({
  cost: TURN_RESERVE,
  billingMode: 'token',
  capability: model.capability,
  model: model.title,
  specId: model.specs?.[0]?.id ?? null,
  taskType,
  prompt: '',
})

/** A token of the conversation costs a millionth of a point, and one of the answer twenty. */
export const priceOfTurn = ({ inputTokens, outputTokens }: NonNullable<TurnRow['usage']>): MicroPoints =>
  inputTokens + 20 * outputTokens

/** Admissions are signed, not stored: asking for one changes nothing, and it outlives a restart. */
export function createAdmissionSeal(store: Store, now: () => number) {
  const secrets = store.table<string>('modelTurnSecrets')
  const secret = secrets.get('admission') ?? secrets.put('admission', randomHex(32))
  const idOf = (digest: string, expiresAt: number) =>
    `adm-${expiresAt.toString(36)}-${sha256Hex(`${secret} ${digest} ${expiresAt}`).slice(0, 48)}`
  return {
    seal: idOf,
    isValid(admissionId: string, digest: string): boolean {
      const expiresAt = Number.parseInt(admissionId.split('-')[1] ?? '', 36)
      return expiresAt > now() && admissionId === idOf(digest, expiresAt)
    },
  }
}

export type AdmissionSeal = ReturnType<typeof createAdmissionSeal>

const TERMS = { maxAttempts: 2, coverage: 'contract-ceiling-v1', billingBasis: 'logical-turn-v1' } as const

function fundingOf({ task, codec }: InspectedTurn, balance: MicroPoints): AdmissionFunding {
  const required = {
    currency: 'points',
    billingBasis: 'logical-turn-v1',
    requiredTurnReservePoints: amountText(TURN_RESERVE),
  } as const
  const { budget } = task.create
  if ('funding' in budget) {
    return {
      ...required,
      funding: budget.funding,
      walletAvailablePoints: amountText(balance),
      walletChargeExempt: false,
      ...(!codec.isTaskV3 && { walletUnlimited: false }),
    }
  }
  // What the wallet lacks, the task cannot spend either.
  const available = Math.min(availableOf(task), balance)
  return { ...required, taskAuthorizedPoints: budget.maxChargePoints, taskAvailablePoints: amountText(available) }
}

function quoteOf({ budget }: InspectedTurn['task']['create']): TurnQuote {
  const quote = { currency: 'points', maxTurnChargePoints: amountText(TURN_RESERVE) } as const
  return 'funding' in budget
    ? { ...quote, funding: budget.funding, ...TERMS }
    : { ...quote, taskMaxChargePoints: budget.maxChargePoints, ...TERMS }
}

export function admissionOf(
  turn: InspectedTurn,
  balance: MicroPoints,
  seal: AdmissionSeal['seal'],
  now: number,
): TurnAdmission {
  const { task, codec, requestDigest, media, textTokens, mediaTokens } = turn
  const { capability } = codec
  const expiresAt = Math.min(now + capability.retention.admissionSeconds * 1000, task.expiresAt)
  const totalInputTokens = textTokens + mediaTokens
  const fits = totalInputTokens <= task.terms.inputTokens
  const grant: TurnAdmissionGrant = {
    id: seal(requestDigest, expiresAt),
    requestDigest,
    capabilityRevision: capability.revision,
    expiresAt: timeText(expiresAt),
    media,
    quote: quoteOf(task.create),
  }
  if (!codec.isV2) {
    const { maxAttempts: _, coverage: __, billingBasis: ___, ...quote } = grant.quote
    return {
      ok: true,
      protocol: 'model-turn-input-v1',
      fits,
      contextTokens: contextTokensOf(task.terms),
      maxInputTokens: task.terms.inputTokens,
      admissionTokens: totalInputTokens,
      turnAdmission: {
        ...grant,
        quote,
        measurement: { kind: 'exact', textTokens, mediaTokens, totalInputTokens, contextComplete: true },
      },
    }
  }
  const funding = fundingOf(turn, balance)
  const available = 'funding' in task.create.budget ? balance : Math.min(availableOf(task), balance)
  const unaffordable = 'funding' in task.create.budget ? 'wallet_rejected' : 'funding_rejected'
  const decision = !fits ? 'capacity_rejected' : available < TURN_RESERVE ? unaffordable : 'admissible'
  return {
    ok: true,
    protocol: capability.admission!.protocol,
    decision,
    capacity: {
      kind: 'exact',
      ...capacityOf(task.terms),
      textTokens,
      mediaTokens,
      totalInputTokens,
      assessment: fits ? 'within' : 'over',
      guaranteedFit: fits,
      contextComplete: true,
    },
    funding,
    turnAdmission: decision === 'admissible' ? grant : null,
  } satisfies TurnAdmissionV2
}
