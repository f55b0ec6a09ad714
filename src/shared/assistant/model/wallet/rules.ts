/*
 * Builds the checks for a task protocol whose turns are paid from a wallet, one set for each
 * version. The factory closes over the version's names, refusal code and flags, and the functions
 * it returns share nothing else. Where the version agrees with protocol 2, a check passes a
 * translated copy to the protocol 2 cleaner and returns the record under its own names.
 * createCodec lays these checks over a codec made from the translated capability, so whatever is
 * not replaced there comes from that base.
 */
import { freeze } from '#shared/kit/plain-json.ts'
import { asRecord } from '#shared/kit/values.ts'
import type { ModelCodec } from '../codec-types.ts'
import { v2Digests } from '../digests.ts'
import { createShape } from '../shape.ts'
import { assertSameTask } from '../v1/task-budget.ts'
import { MAX_TASK_TURNS } from '../v1/turn-input.ts'
import { assertConsumable, createAdmissionCleaner } from '../v2/admission.ts'
import { checkFundingState, checkTaskContinuation } from '../v2/funding.ts'
import * as v2 from '../v2/input.ts'
import { olderForm, v2Shape } from '../v2/shape.ts'
import * as transport from '../v2/transport.ts'
import {
  type AdmissionFunding,
  type CreateTask,
  type ErrorEnvelope,
  type FundingState,
  type ModelTurnCapability,
  type TaskAck,
  type TaskGrant,
  type TaskStatus,
  type TurnQuote,
  WALLET_FUNDING,
  type WalletBudget,
} from '../wire-records.ts'

// A task that pays each of its turns from the user's wallet. It has no amount of its own, only a number of turns.

export interface WalletVersion {
  readonly task: 'model-task-v3' | 'model-task-v4'
  readonly admission: 'model-turn-admission-v3' | 'model-turn-admission-v4'
  /** Of every refusal of what only this version says. */
  readonly code: string
  /** The flags beside the wallet's figure; gives whether the wallet has no limit. */
  readonly flags: Readonly<Partial<Record<'walletChargeExempt' | 'walletUnlimited', readonly boolean[]>>>
  /**
   * This flag must be true exactly when the wallet's figure is null. It has to be a key of flags
   * too, because the funding record is built from those.
   */
  readonly unlimitedFlag: 'walletChargeExempt' | 'walletUnlimited'
}

export const WALLET_ERROR_STATUSES = Object.freeze({ MODEL_WALLET_INSUFFICIENT: 409, MODEL_WALLET_UNAVAILABLE: 503 })

const { count, flag, id, integer, points, record } = v2Shape

export function createWalletRules({ task, admission, code, flags, unlimitedFlag }: WalletVersion) {
  // assert and is refuse with this version's code, whereas count, id, integer and record above
  // come from v2Shape and keep its code.
  const shape = createShape(code)
  const { assert, is } = shape

  /** The capability of turn protocol 2 that stands inside; it checks everything that the two have in common. */
  function v2ValidationCapability(capability: ModelTurnCapability): ModelTurnCapability {
    // Only the task name is dropped and the admission renamed. The turn and input protocols are
    // left as they are, so they must already be those of protocol 2.
    const { taskProtocol: _, ...rest } = capability
    return freeze({ ...rest, admission: { ...capability.admission!, protocol: 'model-turn-admission-v2' as const } })
  }

  function cleanModelTurnCapability(value: unknown): ModelTurnCapability {
    const capability = freeze(value) as ModelTurnCapability
    // Both names are checked before the translation, which drops one and overwrites the other;
    // afterwards a wrong name could not be seen.
    is(task)(asRecord(capability).taskProtocol)
    is(admission)(asRecord(asRecord(capability).admission).protocol)
    v2.cleanModelTurnCapability(v2ValidationCapability(capability))
    return capability
  }

  // Spelled out instead of going through olderForm, because the budget names a funding and a
  // number of turns from 1 to MAX_TASK_TURNS, and no amount.
  const createTask = record<CreateTask>({
    protocol: is(task),
    appId: id,
    clientTaskId: id,
    modelId: id,
    budget: record<WalletBudget>({
      currency: is('points'),
      funding: is(WALLET_FUNDING),
      maxTurns: integer(1, MAX_TASK_TURNS),
    }),
  })

  // Unlike the quote of protocol 2 it has no taskMaxChargePoints, since the task has no amount
  // that could be capped.
  const quoteFields = record<Required<Omit<TurnQuote, 'taskMaxChargePoints'>>>({
    currency: is('points'),
    maxTurnChargePoints: points,
    funding: is(WALLET_FUNDING),
    maxAttempts: is(2),
    coverage: is('contract-ceiling-v1'),
    billingBasis: is('logical-turn-v1'),
  })
  const cleanQuote = (value: unknown): TurnQuote => quoteFields(freeze(value))

  type WalletFunding = Required<Omit<AdmissionFunding, 'taskAuthorizedPoints' | 'taskAvailablePoints'>>
  // The version's flags become fields of this record: walletChargeExempt with [false] turns into
  // is(false), which refuses true.
  const walletFunding = record<Partial<WalletFunding>>({
    currency: is('points'),
    billingBasis: is('logical-turn-v1'),
    funding: is(WALLET_FUNDING),
    requiredTurnReservePoints: points,
    walletAvailablePoints: v2Shape.orNull(points),
    ...Object.fromEntries(Object.entries(flags).map(([name, values]) => [name, is(...values)])),
  })

  const cleanTurnAdmissionResponse = createAdmissionCleaner({
    protocol: admission,
    shape,
    unaffordable: 'wallet_rejected',
    readFunding(value) {
      const funding = walletFunding(value) as WalletFunding
      const available = funding.walletAvailablePoints
      // A null figure needs the flag, and a figure excludes it: null with true passes, while null
      // with false and 500 with true are refused.
      assert(funding[unlimitedFlag] === (available === null))
      // An empty wallet is not an unlimited one: 0 is handed on as 0n and is short for any
      // positive reserve, while null means that nothing is compared.
      return {
        required: points(funding.requiredTurnReservePoints),
        available: available === null ? null : points(available),
      }
    },
    checkQuote(value, { requiredTurnReservePoints }) {
      // The quote may charge exactly the reserve that the funding named. There is no task amount
      // to compare beside it.
      assert(points(cleanQuote(value).maxTurnChargePoints) === points(requiredTurnReservePoints))
    },
  })

  function assertAdmissionConsumable(response: unknown, body: unknown, now: number, terms: unknown): true {
    const input = v2.cleanTurnInput(body)
    const consumption = {
      answer: cleanTurnAdmissionResponse(response),
      input,
      requestDigest: v2Digests.requestDigest(input),
      capability: cleanModelTurnCapability(terms),
      now,
    }
    // With shape passed on, an admission that has lapsed or belongs to another body is refused
    // with this version's code.
    return assertConsumable(consumption, shape)
  }

  // Names are translated one step at a time: this version's name becomes "model-task-v2", which
  // the protocol 2 cleaner turns into "model-task-v1".
  const TASK = { names: { protocol: [task, 'model-task-v2'] } } as const

  function cleanTaskAck(value: unknown): TaskAck {
    const { record: ack, older } = olderForm(value, TASK, shape)
    transport.cleanTaskAck(older)
    return ack as unknown as TaskAck
  }

  const grantFields = record<TaskGrant & { readonly funding: string }>({
    taskId: id,
    clientTaskId: id,
    modelId: id,
    funding: is(WALLET_FUNDING),
    maxTurns: integer(1, MAX_TASK_TURNS),
  })
  const ledgerFields = record<TaskStatus['budget'] & { readonly funding: string }>({
    currency: is('points'),
    funding: is(WALLET_FUNDING),
    spentPoints: points,
    reservedPoints: points,
    unresolvedPoints: points,
    maxTurns: count,
    createdTurns: count,
  })

  function cleanTaskStatus(value: unknown, authorized: unknown): TaskStatus & FundingState {
    const grant = grantFields(freeze(authorized))
    const status = freeze(value) as TaskStatus & FundingState
    // What is left without the budget and the four funding fields has to pass as a task
    // acknowledgement. An unexpected further field therefore reaches cleanTaskAck instead of going
    // unseen.
    const { budget, continuation: _, fundingRevision: __, fundingUpdatedAt: ___, observedAt: ____, ...ack } = status
    cleanTaskAck(ack)
    assertSameTask(status, grant, assert)
    ledgerFields(budget)
    // The status must repeat the number of turns that was granted. A task with 5 of 5 turns
    // created still has a valid status, though assertTurnBudget lets no further turn start.
    assert(budget.maxTurns === grant.maxTurns && budget.createdTurns <= budget.maxTurns)
    checkFundingState(status)
    // Passing assert makes a contradiction between state, continuation and unresolved charges
    // refuse with this version's code.
    checkTaskContinuation(status, assert)
    return status
  }

  /** Compares no amounts: the admission and the start look at the wallet. */
  const assertTurnBudget: ModelCodec['assertTurnBudget'] = (value, grant, quote, now, watermark) => {
    const status = cleanTaskStatus(value, grant)
    cleanQuote(quote)
    count(now)
    // The count is of turns already created, so 4 of 5 leaves room for one more and 5 of 5 leaves
    // none.
    assert(status.state === 'open' && status.budget.createdTurns < status.budget.maxTurns)
    assert(now < Date.parse(status.expiresAt) && status.continuation === 'allowed')
    // The watermark may be absent. If it is given, it must allow the charge as well; a status that
    // says "allowed" does not outweigh it.
    assert(!watermark || watermark.continuation === 'allowed')
    return status
  }

  const walletError = record<ErrorEnvelope>({
    ok: is(false),
    code: is(...Object.keys(WALLET_ERROR_STATUSES)),
    retryable: flag,
  })

  /** A refusal for the wallet's sake, or null for every other. */
  function walletRefusal(value: unknown, status: number | undefined): ErrorEnvelope | null {
    const { code: given } = asRecord(value)
    // Null is kept for codes that are not the wallet's. A wallet code with a wrong form or status
    // throws, so it does not fall through to the general check.
    if (typeof given !== 'string' || !Object.hasOwn(WALLET_ERROR_STATUSES, given)) return null
    const error = walletError(freeze(value))
    assert(WALLET_ERROR_STATUSES[given as keyof typeof WALLET_ERROR_STATUSES] === status)
    // An insufficient wallet must not be marked as retryable, while an unavailable one may be
    // marked either way.
    assert(given !== 'MODEL_WALLET_INSUFFICIENT' || !error.retryable)
    return error
  }

  function createCodec(value: unknown, modelCodec: (capability: unknown) => ModelCodec): ModelCodec {
    const capability = cleanModelTurnCapability(value)
    // The base is made for protocol 2 and must not see this version's names, while the finished
    // codec carries the untranslated capability.
    const base = modelCodec(v2ValidationCapability(capability))
    // The base is spread first so that the entries below replace its own; moved to the end, it
    // would bring the protocol 2 checks back.
    return Object.freeze<ModelCodec>({
      ...base,
      capability,
      taskProtocol: task,
      cleanModelTurnCapability,
      cleanCreateTask: (body) => createTask(freeze(body)),
      cleanQuote,
      cleanTurnAdmissionResponse,
      // The capability is bound here, so the codec's method takes three arguments where the bare
      // function takes the terms as a fourth.
      assertAdmissionConsumable: (answer, input, now) => assertAdmissionConsumable(answer, input, now, capability),
      cleanTaskAck,
      cleanTaskStatus,
      assertTurnBudget,
      // The base would refuse this version's task name, so it gets the protocol 2 copy and the
      // caller gets the record as it was sent.
      cleanTaskCloseAck(ack, expected) {
        const { record: own, older } = olderForm(ack, TASK, shape)
        base.cleanTaskCloseAck(older, expected)
        return own as unknown as ReturnType<ModelCodec['cleanTaskCloseAck']>
      },
      cleanTaskCreationFenceAck(ack, expected) {
        const { record: own, older } = olderForm(ack, TASK, shape)
        base.cleanTaskCreationFenceAck(older, expected)
        return own as unknown as ReturnType<ModelCodec['cleanTaskCreationFenceAck']>
      },
      // Only null moves on to the base; a refusal thrown by walletRefusal ends the check.
      cleanErrorEnvelope: (error, status) => walletRefusal(error, status) ?? base.cleanErrorEnvelope(error, status),
      cleanModelInputError: (error, status, mediaNegotiated) =>
        walletRefusal(error, status) ?? base.cleanModelInputError(error, status, mediaNegotiated),
    })
  }

  // Offers the same checks without a codec, for callers that hold no base. Protocol 5 builds on
  // the set of protocol 4 in this way.
  return Object.freeze({
    FUNDING: WALLET_FUNDING,
    TASK: task,
    ADMISSION: admission,
    cleanModelTurnCapability,
    v2ValidationCapability,
    cleanCreateTask: (body: unknown): CreateTask => createTask(freeze(body)),
    cleanTurnInput: v2.cleanTurnInput,
    cleanTurnAdmissionResponse,
    assertAdmissionConsumable,
    cleanQuote,
    cleanTaskAck,
    cleanTaskStatus,
    assertTurnBudget,
    createCodec,
  })
}
