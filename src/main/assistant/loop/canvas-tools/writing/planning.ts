import {
  cleanAssistantProviderCanvasCreationContextRecordV1,
  type CreationContext,
  REVISIONS,
} from '#shared/assistant/formats/creation-context.ts'
import type { ToolSource } from '#shared/assistant/formats/tool-source.ts'
import type { MediaCatalogFacts } from '#shared/assistant/catalogue/types.ts'
import type { CapturedCanvas, SavedGraphPlan, SavedNodeUpdatePlan } from '#shared/assistant/facades/types.ts'
import { cleanMainPlan, type MainPlan } from '#shared/assistant/plans/main-plan.ts'
import { createAssistantCanvasMutationUndoV1 } from '#shared/assistant/plans/mutation-undo.ts'
import { draftAsCommitted } from '#shared/assistant/plans/object-changes.ts'
import { DIGEST_PORTS, sealPlan } from '#shared/assistant/plans/plan-checks.ts'
import { type PlanBinding, type PlanFrame, PROJECT_UNDO_POLICY } from '#shared/assistant/plans/types.ts'
import type { QueryNodeEntry } from '#shared/assistant/query/types.ts'
import type { CanvasDraft } from '#shared/canvas/types.ts'
import { frozenJsonClone } from '#shared/kit/canonical-json.ts'
import { codedError } from '#shared/kit/errors.ts'
import { restoreAssistantCanvasQueryReferencesV2 } from '#main/assistant/context/query-references.ts'
import type { HarnessQueryCapture } from '../reading/types.ts'

// What all planners of the writing tools do: they work on the saved canvas, and bind what they plan to the canvas as
// its page has just shown it.

export interface PlanningInput {
  readonly source: ToolSource
  readonly capture: HarnessQueryCapture
  /** As saved. */
  readonly draft: CanvasDraft
  readonly workflowScopeKey: string
}

const undo = createAssistantCanvasMutationUndoV1(DIGEST_PORTS)
export const factDigest = undo.hash

export function boundCanvas(
  { source, capture, draft, workflowScopeKey }: PlanningInput,
  changedCode: string,
  mediaCatalogFacts?: MediaCatalogFacts | null,
): { readonly binding: CreationContext; readonly canvas: CapturedCanvas } {
  const { inventory, references, descriptor, mutationBinding } = capture
  const { captureId, binding: shown } = inventory
  const referenceOwner = restoreAssistantCanvasQueryReferencesV2(references, {
    scope: source.scope,
    captureId,
    recordDigest: references.recordDigest,
  })
  const binding = cleanAssistantProviderCanvasCreationContextRecordV1(mutationBinding)
  if (REVISIONS.some((revision) => binding[revision] !== shown.canvasRevision[revision])) throw codedError(changedCode)
  const canvas: CapturedCanvas = {
    draft,
    querySource: capture.source,
    descriptor,
    referenceOwner,
    runtimeKey: shown.runtimeKey,
    workflowScopeKey,
    ...(mediaCatalogFacts && { mediaCatalogFacts }),
  }
  return { binding, canvas }
}

export const capturedNode = ({ source }: HarnessQueryCapture, nodeId: string): QueryNodeEntry | undefined =>
  source.nodes.find(({ privateId }) => privateId === nodeId)

/** One node in the three names that a plan has for it. */
export const plannedNode = ({ arguments: args }: ToolSource, { privateId, descriptor }: QueryNodeEntry) => ({
  nodeId: privateId,
  nodeTitle: descriptor.title,
  nodeRef: args.nodeRef as string,
  queryNodeRef: descriptor.nodeRef,
  queryNodeDigest: descriptor.nodeDigest,
})

/** The part of a plan by which its change is proven and taken back. */
export function plannedChange(
  planned: SavedNodeUpdatePlan | SavedGraphPlan,
): Pick<PlanFrame, 'changes' | 'actionTypes' | 'requiresConfirmation' | 'undoPolicy' | 'undoSnapshotDigest'> {
  const { actionTypes, afterDraft, beforeDraft, changes, requiresConfirmation } = planned
  const committed = draftAsCommitted(beforeDraft, afterDraft)
  return {
    changes,
    actionTypes,
    requiresConfirmation,
    undoPolicy: PROJECT_UNDO_POLICY,
    undoSnapshotDigest: undo.snapshotDigest(beforeDraft, committed, changes),
  }
}

/** Nothing leaves a planner that the page would refuse as malformed. */
export const finishPlan = <Plan extends MainPlan>(body: Omit<Plan, 'intentDigest'>): Plan =>
  frozenJsonClone(
    cleanMainPlan(frozenJsonClone(sealPlan(DIGEST_PORTS, body as Omit<MainPlan, 'intentDigest'>))),
  ) as Plan

export const plannedBindings = ({ bindings }: SavedGraphPlan): readonly PlanBinding[] =>
  bindings.map(({ kind, id, expected, queryRef, queryDigest }) => ({
    kind,
    id,
    beforeDigest: factDigest(kind, expected)!,
    queryRef,
    queryDigest,
  }))
