import type { ExecutionObservation } from '#shared/models/protocols/run-v2/replies.ts'
import type { ManualRecord } from './run-v2/manual-record.ts'
import * as referenceRecord from './references/reference-record.ts'
import { cleanList, hasExpired, type ReferencePreparation } from './references/reference-record.ts'
import { canStartNewAttempt } from './run-v2/outcomes.ts'
import type { ReferenceRecordRules } from './results/section-types.ts'

/** Approved or sent, and neither closed without a task nor saved. */
export function isOpen({ approval, notSubmitted, state }: ManualRecord): boolean {
  const isClosed = notSubmitted || state.createRejection || state.stop?.ack?.stopState === 'no_task'
  return !isClosed && !state.savedOutcomeDigest && (!!approval || state.dispatched)
}

/** Whether points may still be spent, or a paid result still be waiting to be read, under this record. */
export function isUnresolved(record: ManualRecord, observation?: ExecutionObservation | null): boolean {
  const { state } = record
  const hasResultInHand = state.status?.state === 'succeeded' && state.result !== null
  return isOpen(record) && !canStartNewAttempt(state, observation) && !hasResultInHand
}

function isUsedByUnfinishedRun({ entries }: ReferencePreparation, submissions: readonly unknown[]): boolean {
  const isOwnUpload = ({ assetId }: { assetId: string }) => entries.some((entry) => entry.assetId === assetId)
  // The journal has been checked as a whole by the time it is asked this.
  return (submissions as readonly ManualRecord[]).some(
    (record) => isUnresolved(record) && record.state.prepared.body.input.references.some(isOwnUpload),
  )
}

export const REFERENCE_RECORD_RULES: ReferenceRecordRules<ReferencePreparation> = Object.freeze({
  initial: referenceRecord.initial,
  advance: referenceRecord.advance,
  cleanList,
  hasExpired,
  isUsedByUnfinishedRun,
})
