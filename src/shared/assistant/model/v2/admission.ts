/*
 * Checks the service's answer to a request for a turn, as far as several protocol versions share
 * it. A version hands its protocol name, its refusal for lack of money and its readers of funding
 * and quote to a factory, which returns the cleaner for a whole answer. That cleaner takes
 * capacity first, then the decision against capacity and money, and the grant last. Before a
 * start, the cleaned answer is held against the input, its digest, the capability and the time.
 * That last step reads fields without checking their form, so the cleaner has to run before it.
 */
import { freeze } from '#shared/kit/plain-json.ts'
import type { Check, Shape } from '../shape.ts'
import { admittedMediaOf, assertMediaMatches } from '../v1/turn-input.ts'
import type {
  AdmissionDecision,
  AdmissionFunding,
  Capacity,
  ModelTurnCapability,
  TurnAdmissionGrant,
  TurnAdmissionV2,
  TurnInput,
} from '../wire-records.ts'
import { v2Shape } from './shape.ts'

const { assert, count, each, flag, hex, id, is, object, orNull, positive, record, utc } = v2Shape

const capacityFields = record<Capacity>({
  kind: is('exact', 'upper_bound', 'estimated', 'unknown'),
  contextTokens: positive,
  inputTargetTokens: positive,
  outputReserveTokens: positive,
  textTokens: orNull(count),
  mediaTokens: orNull(count),
  totalInputTokens: orNull(count),
  assessment: is('within', 'over', 'indeterminate'),
  guaranteedFit: flag,
  contextComplete: is(true),
})

/** Only a measured or bounded count promises that an input fits; an estimate can only prove that it does not. */
export function cleanCapacity(value: unknown): Capacity {
  const capacity = capacityFields(value)
  const { kind, inputTargetTokens, textTokens, mediaTokens, assessment } = capacity
  // Input target and output reserve share one context: of 100 tokens, 80 and 20 pass, while 80 and
  // 21 are refused.
  assert(inputTargetTokens + capacity.outputReserveTokens <= capacity.contextTokens)
  const isKnown = textTokens !== null && mediaTokens !== null
  // An unknown part counts as 0, which makes the sum a lower bound: 50 text tokens with media null
  // give 50, and the total must then be null.
  const lowerBound = (textTokens ?? 0) + (mediaTokens ?? 0)
  assert(capacity.totalInputTokens === (isKnown ? lowerBound : null))
  const isMeasured = kind === 'exact' || kind === 'upper_bound'
  const fits = lowerBound <= inputTargetTokens
  assert(!isMeasured || isKnown)
  // With a target of 80, a known 70 is "within" if exact and "indeterminate" if estimated. A sum
  // of 90 is "over" for each kind, since even the lower bound is beyond the target.
  assert(assessment === (fits ? (isMeasured ? 'within' : 'indeterminate') : 'over'))
  assert(capacity.guaranteedFit === (isMeasured && fits))
  return capacity
}

export const cleanMediaDescriptors: Check = each(admittedMediaOf(v2Shape), { distinct: 'id' })

const response = record<TurnAdmissionV2>({
  ok: is(true),
  // Protocol and decision are passed over here because their values differ by version; the cleaner
  // checks them with the rules it was given.
  protocol: () => undefined,
  decision: () => undefined,
  capacity: cleanCapacity,
  funding: object,
  turnAdmission: orNull(object),
})

/**
 * Applied only once the decision has shown that there is a grant; until then the answer merely has
 * to hold an object or null.
 */
const grant = record<TurnAdmissionGrant>({
  id,
  requestDigest: hex,
  capabilityRevision: id,
  expiresAt: utc,
  media: cleanMediaDescriptors,
  quote: object,
})

/** What differs between the versions of an admission. */
export interface AdmissionRules {
  readonly protocol: string
  /** Refuses what only this version says. */
  readonly shape: Pick<Shape, 'assert' | 'is'>
  /** The decision for too little money. */
  readonly unaffordable: AdmissionDecision
  /** In micro-points; null when the payer has no limit. */
  readonly readFunding: (funding: AdmissionFunding) => { readonly required: bigint; readonly available: bigint | null }
  readonly checkQuote: (quote: TurnAdmissionGrant['quote'], funding: AdmissionFunding) => void
}

export function createAdmissionCleaner({ protocol, shape, unaffordable, readFunding, checkQuote }: AdmissionRules) {
  return function cleanTurnAdmissionResponse(value: unknown): TurnAdmissionV2 {
    const answer = response(freeze(value))
    const { decision, capacity, funding, turnAdmission } = answer
    shape.is(protocol)(answer.protocol)
    shape.is('admissible', 'capacity_rejected', unaffordable)(decision)
    const { required, available } = readFunding(funding)
    // A payer without a limit is never short, and neither is one who has exactly the required
    // amount.
    const isShort = available !== null && required > available
    shape.assert((decision === 'capacity_rejected') === (capacity.assessment === 'over'))
    shape.assert((decision === 'admissible') === (turnAdmission !== null))
    // A capacity refusal may stand whether or not the money would have sufficed, so the comparison
    // below is not made for it. Its funding has been read and checked all the same.
    if (decision === 'capacity_rejected') return answer
    // Only "admissible" and the unaffordable decision are left, so this ties both to the money:
    // one micro-point too little must be refused, and enough must be admitted.
    shape.assert((decision === unaffordable) === isShort)
    if (turnAdmission !== null) checkQuote(grant(turnAdmission).quote, funding)
    return answer
  }
}

export interface Consumption {
  readonly answer: TurnAdmissionV2
  readonly input: TurnInput
  readonly requestDigest: string
  readonly capability: ModelTurnCapability
  readonly now: number
}

/** A turn may only start with an admission of exactly its body, in time, and of a certainty that the model offers. */
export function assertConsumable(
  { answer, input, requestDigest, capability, now }: Consumption,
  shape: Pick<Shape, 'assert'> = v2Shape,
): true {
  const { decision, turnAdmission: admission, capacity } = answer
  // count comes from v2Shape, so a malformed time is refused by that shape even when the caller
  // passed another one.
  count(now)
  shape.assert(decision === 'admissible' && admission !== null)
  // The digest ties the grant to this very body, and the revision ties it to these terms. A change
  // to either needs a new admission.
  shape.assert(admission!.requestDigest === requestDigest && admission!.capabilityRevision === capability.revision)
  // The expiry is exclusive: when now equals expiresAt, the admission has lapsed.
  shape.assert(capability.admission!.capacityKinds.includes(capacity.kind) && now < Date.parse(admission!.expiresAt))
  return assertMediaMatches(admission!.media, input.referenceAssets)
}
