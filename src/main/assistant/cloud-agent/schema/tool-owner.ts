/*
 * Cleans the two records that the owner of a canvas call leaves, its preparation and its result,
 * and makes the result itself for a change that ended without a write. The preparation fixes an
 * execution key and an intent digest, and the result repeats both so that the journal fold can
 * match them. A result is cleaned field by field first; assertResultProof then checks that the
 * fields agree with the status. Making a zero-write result and recognising one draw on the same
 * table of reasons, so what one side makes the other can read.
 */
import { canonicalJson, deepFreeze, digest, frozenJsonClone } from '#shared/kit/canonical-json.ts'
import { errorCode, errorMessage } from '#shared/kit/errors.ts'
import { boolean, oneOf, orNull, safeInteger, text, type Fail } from '#shared/kit/records.ts'
import { isOneOf, type UnknownRecord } from '#shared/kit/values.ts'
import { cleanAssistantProviderCanvasCreationContextRecordV1 } from '#shared/assistant/formats/creation-context.ts'
import { cleanAssistantRuntimeUndoRecoveryProofV1 } from '#shared/assistant/undo/recovery-proofs.ts'
import {
  DIGEST,
  exact,
  fail,
  isRunStoreFault,
  LOCAL_ID,
  REASON_CODE,
  safeId,
  TOOL_ID,
  TOOL_OWNER_RESULT_STATUSES,
  type ToolOwnerResultStatus,
} from './fields.ts'

// The canvas owner of a tool call of the first catalogue: what was fixed before the page changes the canvas, and what
// the page then reported.

const MAX_JSON_BYTES = 65_536
/**
 * An intent may be twice as large as the default for other JSON records.
 */
const MAX_INTENT_BYTES = 131_072
const MAX_TARGETS = 6

const refusing =
  (message: string): Fail =>
  () =>
    fail('INVALID', message)

/** A frozen copy of a JSON record whose canonical text has at most `maxBytes`. */
export function cleanJsonObject(value: unknown, label: string, maxBytes = MAX_JSON_BYTES): UnknownRecord {
  // A failed clone and a plain JSON null both end as null here and get the same refusal. That is
  // why the typeof test below needs no null check of its own.
  const clone = orNull(() => frozenJsonClone(value)) ?? fail('INVALID', `${label} is invalid`)
  const isRecord = typeof clone === 'object' && !Array.isArray(clone)
  // Size is measured in bytes, not characters. A Chinese character usually takes three bytes in
  // UTF-8, so the default of 65,536 bytes holds at most 21,845 of them.
  const fits = isRecord && Buffer.byteLength(canonicalJson(clone)) <= maxBytes
  return fits ? (clone as UnknownRecord) : fail('INVALID', `${label} is invalid or too large`)
}

export interface ToolOwnerSafeProjection {
  readonly schema: 'assistant-provider-canvas-tool-projection-v1'
  readonly action: 'move' | 'arrange' | 'create'
  readonly targetCount: number
  readonly summary: string
}

export function cleanToolOwnerSafeProjection(value: unknown): ToolOwnerSafeProjection {
  const label = 'provider canvas tool safe projection'
  const invalid = refusing(`${label} is invalid`)
  const given = exact(value, ['schema', 'action', 'targetCount', 'summary'], [], label)
  if (given.schema !== 'assistant-provider-canvas-tool-projection-v1') invalid()
  const action = oneOf(given.action, ['move', 'arrange', 'create'], invalid)
  // A creation concerns exactly one node, so 'create' with 2 targets is refused while 'move' with
  // 2 passes. The checks here only have to pass; their return values are not used, and the given
  // record is what goes back.
  safeInteger(given.targetCount, { min: 1, max: action === 'create' ? 1 : MAX_TARGETS }, invalid)
  text(given.summary, { maxCodePoints: 240, trimmed: true, noControls: true }, invalid)
  return given as unknown as ToolOwnerSafeProjection
}

/**
 * What is settled about a change before it may be claimed. Claim and report must both repeat
 * executionKey and intentDigest, which ties them to this one preparation.
 */
export interface ToolOwnerPreparation {
  readonly capabilityId: string
  readonly executionKey: string
  readonly actionId: string
  readonly canvasTransactionId: string
  readonly undoTransactionId: string
  readonly intentDigest: string
  readonly assistantModeId: 'ask-each-step' | 'low-risk-auto'
  readonly toolGrantDigest: string
  readonly binding: UnknownRecord
  readonly intent: UnknownRecord
  readonly safeProjection: ToolOwnerSafeProjection
  /**
   * From 0 to 6, and equal to the projection's targetCount unless the action is 'arrange'.
   */
  readonly expectedMutationCount: number
}

export function cleanToolOwnerPreparation(value: unknown): ToolOwnerPreparation {
  const given = exact(
    value,
    [
      'capabilityId',
      'executionKey',
      'actionId',
      'canvasTransactionId',
      'undoTransactionId',
      'intentDigest',
      'assistantModeId',
      'toolGrantDigest',
      'binding',
      'intent',
      'safeProjection',
    ],
    ['expectedMutationCount'],
    'provider canvas tool owner preparation',
  )
  const safeProjection = cleanToolOwnerSafeProjection(given.safeProjection)
  // When the count is missing or null, the projection's target count stands in, so the cleaned
  // preparation carries a number in either case and the comparison below holds by itself.
  const expectedMutationCount = safeInteger(
    given.expectedMutationCount ?? safeProjection.targetCount,
    { min: 0, max: MAX_TARGETS },
    refusing('provider canvas tool expected mutation count is invalid'),
  )
  // A move of 4 nodes with 3 expected changes is refused. An arrangement of 4 nodes may expect 3,
  // when one of them is already in place.
  const { action, targetCount } = safeProjection
  // Nodes that already lie where an arrangement puts them do not change.
  if (action !== 'arrange' && targetCount !== expectedMutationCount) {
    fail('INVALID', 'provider Canvas projection and mutation count differ')
  }
  return Object.freeze({
    capabilityId: safeId(given.capabilityId, TOOL_ID, 'tool capability id'),
    executionKey: safeId(given.executionKey, LOCAL_ID, 'tool execution key'),
    actionId: safeId(given.actionId, LOCAL_ID, 'tool action id'),
    canvasTransactionId: safeId(given.canvasTransactionId, LOCAL_ID, 'canvas transaction id'),
    undoTransactionId: safeId(given.undoTransactionId, LOCAL_ID, 'canvas undo transaction id'),
    intentDigest: safeId(given.intentDigest, DIGEST, 'tool intent digest'),
    assistantModeId: oneOf(
      given.assistantModeId,
      ['ask-each-step', 'low-risk-auto'],
      refusing('provider canvas tool assistant mode is invalid'),
    ),
    toolGrantDigest: safeId(given.toolGrantDigest, DIGEST, 'provider tool grant digest'),
    binding: cleanJsonObject(given.binding, 'provider canvas binding'),
    intent: cleanJsonObject(given.intent, 'provider canvas intent', MAX_INTENT_BYTES),
    safeProjection,
    expectedMutationCount,
  })
}

/**
 * Which optional fields must or must not be there depends on status; assertResultProof holds those
 * rules.
 */
export interface ToolOwnerResult {
  readonly status: ToolOwnerResultStatus
  /**
   * From 1 to 6 for 'verified', null for 'recovery-required', where the outcome is unknown, and 0
   * for the other statuses.
   */
  readonly mutationCount: number | null
  readonly summary: string
  readonly executionKey: string
  readonly intentDigest: string
  readonly resultDigest: string
  readonly receiptId?: string
  readonly transactionId?: string
  readonly readbackDigest?: string
  readonly undoAvailable?: boolean
  readonly undoRecovery?: UnknownRecord
  readonly continuationContext?: UnknownRecord
  readonly reasonCode?: string
}

/**
 * Pattern and label of each optional id. optionalId uses the key both to read the input and to
 * name the field in the result, so the keys here must equal the field names.
 */
const OPTIONAL_IDS = {
  receiptId: [LOCAL_ID, 'canvas receipt id'],
  transactionId: [LOCAL_ID, 'canvas transaction id'],
  readbackDigest: [DIGEST, 'canvas readback digest'],
  reasonCode: [REASON_CODE, 'tool result reason'],
} as const

/** Their failures become ours. */
function cleanProof(clean: () => object, label: string): UnknownRecord {
  try {
    return clean() as UnknownRecord
  } catch (error) {
    // A fault of the run store already has its final form and passes unchanged. Among other
    // errors, one with a code keeps its message, while one without a code is reduced to the
    // general text, with the original handed on.
    if (isRunStoreFault(error)) throw error
    return fail('INVALID', errorCode(error) === undefined ? `${label} is invalid` : errorMessage(error), error)
  }
}

/**
 * Checks how the fields fit together, not their single forms, and so has to run on the assembled
 * result. The status decides how much evidence is demanded and how much is forbidden.
 */
function assertResultProof(result: ToolOwnerResult): void {
  const { status, mutationCount, receiptId, transactionId, readbackDigest, undoAvailable } = result
  const { undoRecovery, continuationContext } = result
  // The readback digest is left out on purpose: reading the canvas does not change it, and
  // 'already-arranged' needs that digest as its proof. An undoAvailable of false claims nothing
  // either, so zero-write results may carry it.
  const claimsChange =
    Boolean(receiptId ?? transactionId ?? undoRecovery ?? continuationContext) || undoAvailable === true
  if (status === 'verified') {
    // The result does not name its action, so a creation is told by the schema of its recovery
    // proof. It then needs a continuation context on top of the other evidence.
    const isCreation = undoRecovery?.schema === 'assistant-create-node-recovery-v1'
    // mutationCount is copied from the input unchecked, so its type is tested here: '3' and 2.5
    // are no safe integers, 0 and 7 are out of range, 1 to 6 pass.
    const isCounted = Number.isSafeInteger(mutationCount) && mutationCount! >= 1 && mutationCount! <= MAX_TARGETS
    // The recovery proof must name the same receipt as the result, or the proof of another change
    // could vouch for this one.
    const isProven = Boolean(receiptId && transactionId && readbackDigest) && undoRecovery?.receiptId === receiptId
    if (!isCounted || !isProven || undoAvailable !== true || (isCreation && !continuationContext)) {
      fail('INVALID', 'verified canvas mutation lacks receipt and readback proof')
    }
  } else if (status === 'already-arranged') {
    if (mutationCount !== 0 || !readbackDigest || claimsChange) {
      fail('INVALID', 'verified canvas no-op contains false mutation proof')
    }
  } else if (status === 'recovery-required') {
    if (mutationCount !== null || claimsChange) {
      // Even a count of 0 is refused here, because it would state that nothing was written when
      // that is not known.
      fail('INVALID', 'uncertain canvas mutation cannot claim a determinate result')
    }
  } else if (mutationCount !== 0 || claimsChange) {
    // Reached by the statuses not named above, such as 'rejected' and 'cancelled'. The strict
    // comparison with 0 refuses null and '0' as well.
    fail('INVALID', 'zero-write canvas result contains mutation proof')
  }
}

export function cleanToolOwnerResult(value: unknown): ToolOwnerResult {
  const label = 'provider canvas tool owner result'
  const given = exact(
    value,
    ['status', 'mutationCount', 'summary', 'executionKey', 'intentDigest', 'resultDigest'],
    [
      'receiptId',
      'transactionId',
      'readbackDigest',
      'undoAvailable',
      'undoRecovery',
      'continuationContext',
      'reasonCode',
    ],
    label,
  )
  const invalid = refusing(`${label} is invalid`)
  const status = oneOf(given.status, TOOL_OWNER_RESULT_STATUSES, invalid)
  const summary = text(given.summary, { maxBytes: 2048, trimmed: true }, invalid)
  // This summary is bounded in bytes and, unlike the projection's, not checked with noControls, so
  // NUL is ruled out by itself.
  if (summary.includes('\0')) invalid()
  const { undoAvailable, undoRecovery, continuationContext } = given
  if (undoAvailable !== undefined) boolean(undoAvailable, invalid)
  // An absent id yields an empty object, whose spread adds no key. A given id that does not fit
  // its pattern fails instead of being dropped.
  const optionalId = (name: keyof typeof OPTIONAL_IDS) => {
    const isGiven = given[name] !== undefined && given[name] !== ''
    const [pattern, idLabel] = OPTIONAL_IDS[name]
    return isGiven ? { [name]: safeId(given[name], pattern, idLabel) } : {}
  }
  // Both proof cleaners are wrapped in functions so that they run inside the try of cleanProof.
  // Called directly, their errors would escape without being translated.
  const cleanRecovery = () =>
    cleanAssistantRuntimeUndoRecoveryProofV1(
      undoRecovery,
      (message) => fail('INVALID', message),
      'provider Canvas undo recovery proof',
    )
  const cleanContext = () => cleanAssistantProviderCanvasCreationContextRecordV1(continuationContext)
  const result = {
    status,
    mutationCount: given.mutationCount,
    summary,
    executionKey: safeId(given.executionKey, LOCAL_ID, 'tool execution key'),
    intentDigest: safeId(given.intentDigest, DIGEST, 'tool intent digest'),
    resultDigest: safeId(given.resultDigest, DIGEST, 'tool result digest'),
    ...optionalId('receiptId'),
    ...optionalId('transactionId'),
    ...optionalId('readbackDigest'),
    ...(undoAvailable !== undefined && { undoAvailable }),
    ...(undoRecovery !== undefined && {
      undoRecovery: cleanProof(cleanRecovery, 'provider Canvas undo recovery proof'),
    }),
    ...(continuationContext !== undefined && {
      continuationContext: cleanProof(cleanContext, 'Canvas creation context'),
    }),
    ...optionalId('reasonCode'),
  } as ToolOwnerResult
  // The cast above already treats mutationCount as a number or null; this check is what makes that
  // true, so it has to come before the result is returned.
  assertResultProof(result)
  return deepFreeze(result)
}

/**
 * Reason code and disposition for each status that can end without a write. Recorded results
 * contain these codes, so changing one would make an older result stop matching the disposition of
 * its claim when the journal is folded again.
 */
const ZERO_WRITES = {
  rejected: ['USER_REJECTED', 'user-rejected'],
  cancelled: ['USER_CANCELLED', 'user-cancelled'],
  failed: ['CANVAS_ACTION_FAILED', 'owner-failed'],
} as const

/**
 * Must name the same dispositions as ZERO_WRITES: claims are checked against this list, while
 * results are read through the table.
 */
export const ZERO_WRITE_DISPOSITIONS = ['user-rejected', 'user-cancelled', 'owner-failed'] as const
export type ZeroWriteDisposition = (typeof ZERO_WRITE_DISPOSITIONS)[number]

/** Why a prepared change never reached the page; null when the result says anything else. */
export function zeroWriteDispositionOf(result: ToolOwnerResult): ZeroWriteDisposition | null {
  const { status, reasonCode, mutationCount } = result
  // The status alone is not enough. 'failed' with CANVAS_ACTION_FAILED and a count of 0 gives
  // 'owner-failed'; 'failed' with another reason, or with none, gives null.
  if (!isOneOf(status, ['rejected', 'cancelled', 'failed']) || mutationCount !== 0) return null
  const [reason, disposition] = ZERO_WRITES[status]
  return reasonCode === reason ? disposition : null
}

export type ZeroWriteChoice = 'reject' | 'cancel' | 'fail'

/**
 * Status and user-facing summary for each choice. The summary is part of what is digested, so new
 * wording also gives new results another resultDigest.
 */
const ZERO_WRITE_ENDS = {
  reject: ['rejected', '用户没有批准这个画布操作，本次没有修改。'],
  cancel: ['cancelled', '用户已经取消这个画布操作，本次没有修改。'],
  fail: ['failed', '画布操作没有开始执行，本次没有修改。'],
} as const

/** Of a change that ended before any page could write. */
export function createAssistantProviderCanvasZeroWriteResultV1(
  { executionKey, intentDigest }: Pick<ToolOwnerResult, 'executionKey' | 'intentDigest'>,
  choice: ZeroWriteChoice,
): ToolOwnerResult {
  // The choice leads to the status, and the status to the reason: 'cancel' gives 'cancelled',
  // which gives 'USER_CANCELLED'.
  const [status, summary] = ZERO_WRITE_ENDS[choice]
  const [reasonCode] = ZERO_WRITES[status]
  // The digest is taken before resultDigest is added, since it cannot cover itself. The same key,
  // intent and choice give the same digest, so repeating the call yields an equal result.
  const core = { status, mutationCount: 0, summary, executionKey, intentDigest, undoAvailable: false, reasonCode }
  return deepFreeze({ ...core, resultDigest: digest('assistant-provider-canvas-owner-result-v1', core) })
}
