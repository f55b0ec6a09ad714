/*
 * Joins the parts that prepare, confirm, report, route and undo canvas actions into one frozen
 * object.
 */
import { type ActionNeeds, createActionContext } from './action-context.ts'
import { createActionDecisions } from './action-decisions.ts'
import { createActionResults } from './action-results.ts'
import { createPreparedActions } from './prepared-actions.ts'
import { createProviderToolRouting, type ProviderCanvasNeeds } from './provider-canvas.ts'
import { createAssistantRuntimeProductUndoV1 } from './undo-actions.ts'
import { createUndoEvidence, type UndoEvidenceNeeds } from './undo-evidence.ts'
import type { VerifiedExecutions } from './verified-executions.ts'

export interface ProductCoordinatorNeeds
  extends ActionNeeds, ProviderCanvasNeeds, Pick<UndoEvidenceNeeds, 'readHarnessUndo'> {
  readonly executions: Pick<VerifiedExecutions, 'note'>
}

/** Owns the canvas changes that the page carries out itself, and the undo of every task's changes. */
export function createAssistantRuntimeProductCoordinatorV1(needs: ProductCoordinatorNeeds) {
  // Shared by four of the parts, so they use the same stores, clock and id source.
  const context = createActionContext(needs)
  // One reader serves both the undo request and `readUndo`, so what is shown as undoable and what
  // is granted rest on the same evidence.
  const evidence = createUndoEvidence(needs)
  // A method name used by two parts would silently resolve to the later spread, so names must stay
  // distinct across them.
  return Object.freeze({
    ...createPreparedActions(context),
    ...createActionDecisions(context, needs.providerCanvas, needs.versionedCanvas),
    ...createActionResults(context, needs.executions),
    ...createAssistantRuntimeProductUndoV1(context, evidence),
    ...createProviderToolRouting(needs),
    readUndo: evidence.readUndo,
  })
}

export type AssistantRuntimeProductCoordinator = ReturnType<typeof createAssistantRuntimeProductCoordinatorV1>
