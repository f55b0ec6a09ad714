import { canonicalForm } from '#shared/assistant/plans/canonical-form.ts'
import { undoTargetIds } from '#shared/assistant/undo/net-changes.ts'
import type { UndoAction } from '#shared/assistant/undo/types.ts'
import { findExecutionReceipt } from '#shared/canvas/assistant/execution-receipt.ts'
import type { CanvasDraft } from '#shared/canvas/types.ts'
import { digest } from '#shared/kit/canonical-json.ts'
import { refuseBare } from '#shared/kit/records.ts'
import { type SaveContext, saveWhile } from '../requests/save-steps.ts'
import type { CanvasRuntimeGateway } from '../types.ts'

/** "verified" means that the canvas file holds the canvas as it was before. */
export interface UndoOutcome {
  readonly status: 'verified' | 'failed' | 'recovery-required'
  readonly mutationCount: number
  readonly summary: string
  readonly executionKey?: string
  readonly readbackDigest?: string
}

export interface UndoRunnerNeeds extends SaveContext {
  readonly gateway: Pick<CanvasRuntimeGateway, 'undoAuthorizedTransition' | 'workflowScopeKey'>
  /** Waits until the user is through with a gesture. */
  readonly settleBeforeWrite: () => Promise<unknown>
}

const fail = refuseBare('CANVAS_UNDO_INVALID')

const failed = (summary: string): UndoOutcome => ({ status: 'failed', mutationCount: 0, summary })
const CHANGED = '助手改过的内容后来又有变化，没有撤销任何修改。'
const BUSY = '画布一直在操作中，没有撤销任何修改。'
const UNSAVED = '画布上的修改已经撤销，但画布没有保存成功，请检查画布。'

/** A task can be taken back once, so a long gesture must not use that up. */
const MAX_ATTEMPTS = 8

/** Takes back on the shown canvas what the assistant has done there, as the main process asks for it. */
export function createUndoRunner(needs: UndoRunnerNeeds): (action: UndoAction) => Promise<UndoOutcome> {
  const { gateway, settleBeforeWrite } = needs
  return async ({ canvasTransactionId, executionKey, recovery, undoTransactionId }) => {
    const { workflowScopeKey } = gateway
    const request = { canvasTransactionId, executionKey, undoTransactionId, workflowScopeKey, recovery }
    await settleBeforeWrite()
    let result = gateway.undoAuthorizedTransition(request)
    for (let attempts = 1; result.status === 'busy' && attempts < MAX_ATTEMPTS; attempts += 1) {
      await settleBeforeWrite()
      result = gateway.undoAuthorizedTransition(request)
    }
    const steps = recovery.schema === 'assistant-task-canvas-recovery-v1' ? recovery.steps : [{ recovery }]
    const mutationCount = undoTargetIds(steps.map((step) => step.recovery)).length
    if (result.status === 'busy') return failed(BUSY)
    if (result.status === 'rejected' && result.nextRevision !== undefined) {
      return { status: 'recovery-required', mutationCount, summary: UNSAVED }
    }
    if (result.status !== 'undone' && result.status !== 'undo-readback') return failed(CHANGED)

    const receiptOf = ({ assistantTaskLedger }: CanvasDraft) =>
      findExecutionReceipt(assistantTaskLedger, result.receiptExecutionKey ?? '')
    const saved = await saveWhile(needs, (draft) => receiptOf(draft)?.id === result.receiptId)
    if (saved !== 'saved') return { status: 'recovery-required', mutationCount, summary: UNSAVED }
    const receipt = canonicalForm(receiptOf(needs.readDraft()) ?? null, fail)
    return {
      status: 'verified',
      mutationCount,
      summary: '已撤销助手对画布的修改。',
      executionKey,
      readbackDigest: digest('assistant-canvas-undo-readback-v1', { undoTransactionId, receipt }),
    }
  }
}
