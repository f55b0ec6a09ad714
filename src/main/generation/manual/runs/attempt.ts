import { errorCode } from '#shared/kit/errors.ts'
import { asRecord, type UnknownRecord } from '#shared/kit/values.ts'
import type { ManualRecord } from '../../records/run-v2/manual-record.ts'
import type { PageEvent } from '#main/platform/requests/trusted-ipc.ts'
import { commitBindingOf, contentKindOf, identityTextsOf } from '../../delivery/runs/run-request.ts'
import type { ManualContext } from '../context.ts'
import { asManualRecord, type RecordAccess, storeRequestOf } from '../records/record-access.ts'
import type { GrantedCanvasView } from '../saved-node.ts'

/** One run request of a page, with the record of the attempt that it names. */
export interface Attempt {
  readonly event: PageEvent
  /** As the storage has cleaned it. */
  readonly request: UnknownRecord
  readonly view: GrantedCanvasView
  /** As it stood when the request arrived. */
  readonly record: ManualRecord
  readonly access: RecordAccess
}

function isRecordOf({ target, preview }: ManualRecord, { storageContext }: GrantedCanvasView, request: UnknownRecord) {
  const { workflowScopeKey, inputSignature } = commitBindingOf(request)
  return (
    preview !== undefined &&
    target.kind === storageContext.storageKind &&
    target.workflowId === storageContext.canvasId &&
    target.workflowFileName === storageContext.workflowFileName &&
    target.nodeId === asRecord(request.node).id &&
    target.nodeType === contentKindOf(request) &&
    target.workflowScopeKey === workflowScopeKey &&
    target.inputSignature === inputSignature
  )
}

/** Nothing when this root has no record of the attempt, or has it for another folder, canvas, node or input. */
export async function findRecord({ records }: ManualContext, view: GrantedCanvasView, request: UnknownRecord) {
  const { generationAttemptId } = identityTextsOf(request)
  const access = { request: storeRequestOf(view), generationAttemptId, guard: () => void view.current() }
  const row = await view
    .lease(() => records.findManualSubmission(access))
    .catch((failure: unknown) => {
      if (errorCode(failure) !== 'GENERATION_RUN_V2_MANUAL_ROOT_CHANGED') throw failure
    })
  const record = row && asManualRecord(row)
  return record && isRecordOf(record, view, request) ? record : undefined
}
