/*
 * Checks what a protocol 2 turn is started with: the model's terms, the task to create, the turn
 * input and the admission. Terms, task and input are renamed to version 1 and judged by its
 * cleaners, while the caller gets the newer record back. The admission goes through the shared
 * cleaner, set up for a task that has an authorized amount of its own. The last function joins
 * these checks in one call and takes values that have not been checked yet.
 */
import { v2Digests } from '../digests.ts'
import * as v1 from '../v1/turn-input.ts'
import type {
  AdmissionFunding,
  AdmissionTerms,
  CreateTask,
  ModelTurnCapability,
  TurnInput,
  TurnQuote,
} from '../wire-records.ts'
import { assertConsumable, createAdmissionCleaner } from './admission.ts'
import { olderForm, v2Shape } from './shape.ts'

const { assert, each, is, points, record } = v2Shape

/**
 * Apart from the kinds of capacity and the way funding is observed, these terms have one accepted
 * value each. A model must offer at least one kind and may not list a kind twice.
 */
const admissionTerms = record<AdmissionTerms>({
  protocol: is('model-turn-admission-v2'),
  capacityKinds: each(is('exact', 'upper_bound', 'estimated', 'unknown'), { min: 1, distinct: true }),
  funding: is('contract-ceiling-v1'),
  billingBasis: is('logical-turn-v1'),
  fundingObservation: is('terminal-snapshot-v1', 'status-get-v1'),
  maxAttemptsPerTurn: is(2),
  maxUnknownRecoveriesPerTask: is(1),
})

export function cleanModelTurnCapability(value: unknown): ModelTurnCapability {
  const { record: capability, older } = olderForm(value, {
    names: {
      protocol: ['model-turn-v2', 'model-turn-v1'],
      inputProtocol: ['model-turn-input-v2', 'model-turn-input-v1'],
    },
    added: ['admission'],
  })
  // olderForm has only made sure that the admission is present and then dropped it from the copy,
  // so version 1 does not see it and its content must be checked here.
  admissionTerms(capability.admission)
  v1.cleanModelTurnCapability(older)
  return capability as unknown as ModelTurnCapability
}

export function cleanCreateTask(value: unknown): CreateTask {
  const { record: body, older } = olderForm(value, { names: { protocol: ['model-task-v2', 'model-task-v1'] } })
  v1.cleanCreateTask(older)
  return body as unknown as CreateTask
}

export function cleanTurnInput(value: unknown): TurnInput {
  const names = { protocol: ['model-turn-input-v2', 'model-turn-input-v1'] } as const
  const { record: input, older } = olderForm(value, { names })
  v1.cleanTurnInput(older)
  return input as unknown as TurnInput
}

type CeilingFunding = Pick<AdmissionFunding, 'currency' | 'billingBasis' | 'requiredTurnReservePoints'> & {
  readonly taskAuthorizedPoints: string
  readonly taskAvailablePoints: string
}

const ceilingFunding = record<CeilingFunding>({
  currency: is('points'),
  billingBasis: is('logical-turn-v1'),
  requiredTurnReservePoints: points,
  taskAuthorizedPoints: points,
  taskAvailablePoints: points,
})

const ceilingQuote = record<Required<Omit<TurnQuote, 'funding'>>>({
  currency: is('points'),
  maxTurnChargePoints: points,
  taskMaxChargePoints: points,
  maxAttempts: is(2),
  coverage: is('contract-ceiling-v1'),
  billingBasis: is('logical-turn-v1'),
})

export const cleanTurnAdmissionResponse = createAdmissionCleaner({
  protocol: 'model-turn-admission-v2',
  shape: v2Shape,
  unaffordable: 'funding_rejected',
  readFunding(value) {
    const funding = ceilingFunding(value)
    const available = points(funding.taskAvailablePoints)
    // A task cannot have more left than it was authorized for: 400 of 500 passes, 600 of 500 does
    // not.
    assert(available <= points(funding.taskAuthorizedPoints))
    return { required: points(funding.requiredTurnReservePoints), available }
  },
  checkQuote(value, { requiredTurnReservePoints, taskAuthorizedPoints }) {
    const quote = ceilingQuote(value)
    // readFunding has already checked these funding fields, as the cleaner calls it first. Parsed
    // amounts are compared, and they must be equal: with a reserve of 300, a quote of 299 is
    // refused just like one of 301.
    assert(points(quote.maxTurnChargePoints) === points(requiredTurnReservePoints))
    assert(points(quote.taskMaxChargePoints) === points(taskAuthorizedPoints))
  },
})

export function assertAdmissionConsumable(response: unknown, body: unknown, now: number, terms: unknown): true {
  // The input is checked before its digest is taken, so a malformed body is refused before the
  // answer or the terms are looked at.
  const input = cleanTurnInput(body)
  return assertConsumable({
    answer: cleanTurnAdmissionResponse(response),
    input,
    requestDigest: v2Digests.requestDigest(input),
    capability: cleanModelTurnCapability(terms),
    now,
  })
}
