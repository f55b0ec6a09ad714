/*
 * Applies the journal records of a tool call to the folded state, changing the entry in place.
 * Handlers are looked up by record kind; each reads its payload through callOf, which ties it to
 * the provider run, and asserts that the current state allows the step. An entry carries three
 * states side by side: execution goes from requested through executing to a result, the owner from
 * none through prepared and claimed to reported, and submission starts when a receipt arrives. The
 * receipt is where they meet, because a call with an owner can be closed only with the outcome its
 * owner reported.
 */
import { oneOf, safeInteger } from '#shared/kit/records.ts'
import type { JournalRecord } from '#main/platform/files/journal-records.ts'
import type { FoldedTool, FoldState } from '../types.ts'
import {
  DIGEST,
  LOCAL_ID,
  safeId,
  TOOL_ID,
  TOOL_RESULTS,
  type ToolOwnerResultStatus,
  type ToolResult,
} from './fields.ts'
import { type Apply, assertFits, isOpen, misfit, payloadOf } from './run-records.ts'
import { ownerFieldsOf } from './run-state.ts'
import {
  cleanToolOwnerPreparation,
  cleanToolOwnerResult,
  ZERO_WRITE_DISPOSITIONS,
  type ZeroWriteDisposition,
  zeroWriteDispositionOf,
} from './tool-owner.ts'

// How the records of a tool call change its entry: those that all calls share, and those of the first catalogue's own.

const CALL_KEYS = ['providerRunId', 'toolCallId'] as const

function callOf<const Key extends string, const OptionalKey extends string = never>(
  state: FoldState,
  record: JournalRecord,
  keys: readonly Key[],
  optionalKeys: readonly OptionalKey[] = [],
) {
  const payload = payloadOf(state, record, [...CALL_KEYS, ...keys], optionalKeys)
  // A record that names another provider run is a misfit, even if the tool call id happens to be
  // known.
  assertFits(state.providerRunId !== '' && payload.providerRunId === state.providerRunId)
  return payload
}

/**
 * A call has to be requested before any other record can name it. An id that is not a string finds
 * no entry and so fails in the same way.
 */
const toolOf = (state: FoldState, { toolCallId }: { readonly toolCallId: unknown }): FoldedTool =>
  state.tools.get(toolCallId as string) ?? misfit()

/**
 * Makes the handler for one step of the submission. A retryable submission goes from 'submitting'
 * back to 'ready' with the phase at 'waiting-tool'; only 'submitted' sets the phase to
 * 'streaming'. 'ready' may also go straight to 'submitted'.
 */
function moveSubmission(from: readonly string[], to: FoldedTool['submissionState']): Apply {
  return (state, record) => {
    const tool = toolOf(state, callOf(state, record, []))
    assertFits(isOpen(state) && from.includes(tool.submissionState))
    tool.submissionState = to
    state.phase = to === 'submitted' ? 'streaming' : 'waiting-tool'
  }
}

/**
 * 'already-arranged' counts as a success although nothing was written. The null for
 * 'recovery-required' equals no tool result, so no receipt can close a call whose outcome is
 * uncertain.
 */
export const outcomeOf = (status: ToolOwnerResultStatus): ToolResult | null => {
  if (status === 'recovery-required') return null
  return status === 'verified' || status === 'already-arranged' ? 'succeeded' : status
}

/** An end of the run leaves open what its owner never got to do. */
export function canSettleUnclaimed(
  state: Pick<FoldState, 'terminal' | 'cancelIntent'>,
  tool: Pick<FoldedTool, 'executionState'>,
  disposition: ZeroWriteDisposition,
): boolean {
  // While the run goes on, any disposition will do, but the call must be executing. After its end
  // the execution state no longer counts: 'owner-failed' settles, 'user-cancelled' settles only if
  // a cancel was asked for, and 'user-rejected' does not.
  if (state.terminal === null) return tool.executionState === 'executing'
  return disposition === 'owner-failed' || (disposition === 'user-cancelled' && state.cancelIntent.state !== 'none')
}

export const TOOL_RECORDS: Readonly<Record<string, Apply>> = {
  'provider-process-tool-requested'(state, record) {
    const payload = callOf(state, record, ['requestSequence', 'nameDigest'])
    const toolCallId = safeId(payload.toolCallId, TOOL_ID, 'tool call id')
    // A second request with the same id is refused, as it would otherwise replace an entry whose
    // owner may already be at work.
    assertFits(isOpen(state) && !state.tools.has(toolCallId))
    state.tools.set(toolCallId, {
      toolCallId,
      requestSequence: safeInteger(payload.requestSequence, { min: 1 }, misfit),
      nameDigest: safeId(payload.nameDigest, DIGEST, 'tool name digest'),
      executionState: 'requested',
      submissionState: 'not-ready',
      ownerState: 'none',
    })
    state.phase = 'running-tool'
  },
  'provider-process-tool-executing'(state, record) {
    const tool = toolOf(state, callOf(state, record, []))
    assertFits(isOpen(state) && tool.executionState === 'requested')
    tool.executionState = 'executing'
    state.phase = 'running-tool'
  },
  'provider-process-tool-owner-prepared'(state, record) {
    const payload = callOf(state, record, ['preparation'])
    const tool = toolOf(state, payload)
    // The owner may be prepared before or during execution, but once only: a second preparation no
    // longer finds the state 'none'.
    assertFits(isOpen(state) && tool.ownerState === 'none' && /^(?:requested|executing)$/.test(tool.executionState))
    tool.ownerState = 'prepared'
    tool.ownerPreparation = cleanToolOwnerPreparation(payload.preparation)
    tool.ownerPreparedAt = record.occurredAt
  },
  'provider-process-tool-owner-claimed'(state, record) {
    const keys = ['modelCallRef', 'executionKey', 'intentDigest', 'claimKind'] as const
    const payload = callOf(state, record, keys, ['zeroWriteDisposition'])
    const tool = toolOf(state, payload)
    const { ownerPreparation: prepared } = ownerFieldsOf(tool)
    // Key and digest must repeat those of the preparation, so a claim cannot take hold of a
    // different change. Whether the run must still be open is left to the two branches below,
    // because a zero-write claim may come after its end.
    assertFits(
      tool.ownerState === 'prepared' && prepared !== undefined && payload.executionKey === prepared.executionKey,
    )
    assertFits(payload.intentDigest === prepared!.intentDigest && payload.modelCallRef === state.identity!.modelCallRef)
    const claimKind = oneOf(payload.claimKind, ['renderer', 'zero-write'], misfit)
    if (claimKind === 'renderer') {
      // From this claim on the page may change the canvas, which is why it takes an open run and
      // an executing call.
      assertFits(isOpen(state) && tool.executionState === 'executing' && payload.zeroWriteDisposition === undefined)
    } else {
      const disposition = oneOf(payload.zeroWriteDisposition, ZERO_WRITE_DISPOSITIONS, misfit)
      assertFits(canSettleUnclaimed(state, tool, disposition))
      // Kept for the report, which must later show this same disposition.
      tool.ownerZeroWrite = disposition
    }
    tool.ownerState = 'claimed'
    tool.ownerClaimKind = claimKind
    tool.ownerClaimedAt = record.occurredAt
  },
  'provider-process-tool-owner-reported'(state, record) {
    const payload = callOf(state, record, ['executionKey', 'intentDigest', 'result'])
    const tool = toolOf(state, payload)
    const { ownerPreparation: prepared, ownerZeroWrite } = ownerFieldsOf(tool)
    const result = cleanToolOwnerResult(payload.result)
    // The pair stands both in the payload and in the result inside it. Comparing only the payload
    // would let the result of another change be filed under this call.
    for (const named of [payload, result]) {
      assertFits(named.executionKey === prepared?.executionKey && named.intentDigest === prepared?.intentDigest)
    }
    // Unlike the receipt, a report does not ask for an open run, so a claim can still be reported
    // after the run has ended.
    assertFits(tool.ownerState === 'claimed')
    // After a claim as 'user-rejected', only a result that reads as 'user-rejected' fits. A
    // renderer claim left no disposition, so this line accepts whatever result passed cleaning.
    assertFits(ownerZeroWrite === undefined || zeroWriteDispositionOf(result) === ownerZeroWrite)
    tool.ownerState = 'reported'
    tool.ownerResult = result
    tool.ownerReportedAt = record.occurredAt
  },
  'provider-process-tool-receipt'(state, record) {
    const payload = callOf(state, record, ['status', 'receiptId', 'resultItemId', 'resultDigest'])
    const tool = toolOf(state, payload)
    const status = oneOf(payload.status, TOOL_RESULTS, misfit)
    const { ownerResult } = ownerFieldsOf(tool)
    assertFits(isOpen(state) && tool.executionState === 'executing' && tool.submissionState === 'not-ready')
    // A call with an owner waits for the report, and the two must agree: 'already-arranged' needs
    // a receipt with 'succeeded'. A call without an owner takes its status from the receipt alone.
    assertFits(tool.ownerState === 'none' || (ownerResult !== undefined && outcomeOf(ownerResult.status) === status))
    tool.executionState = status
    tool.receiptId = safeId(payload.receiptId, LOCAL_ID, 'tool receipt id')
    tool.resultItemId = safeId(payload.resultItemId, LOCAL_ID, 'tool result item id')
    tool.resultDigest = safeId(payload.resultDigest, DIGEST, 'tool result digest')
    tool.submissionState = 'ready'
    state.phase = 'waiting-tool'
  },
  'provider-process-tool-submitting': moveSubmission(['ready'], 'submitting'),
  'provider-process-tool-submitted': moveSubmission(['ready', 'submitting'], 'submitted'),
  'provider-process-tool-submission-retryable': moveSubmission(['submitting'], 'ready'),
}
