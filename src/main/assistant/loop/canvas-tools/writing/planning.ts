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
import { orNull } from '#shared/kit/records.ts'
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

/** A record of how to take a change back lists the canvas's objects in their order, and holds no more than 1,024. */
const WITHOUT_UNDO =
  '画布上的节点超过1024个，或这次改动太大，无法记下怎样撤销，所以没有修改画布。请告诉用户把相关节点放到较小的画布里，或由用户自己修改。'

/** The part of a plan by which its change is proven and taken back. */
export function plannedChange(
  planned: SavedNodeUpdatePlan | SavedGraphPlan,
): Pick<PlanFrame, 'changes' | 'actionTypes' | 'requiresConfirmation' | 'undoPolicy' | 'undoSnapshotDigest'> {
  const { actionTypes, afterDraft, beforeDraft, changes, requiresConfirmation } = planned
  const committed = draftAsCommitted(beforeDraft, afterDraft)
  const undoSnapshotDigest = orNull(() => undo.snapshotDigest(beforeDraft, committed, changes))
  if (!undoSnapshotDigest) throw Object.assign(codedError('MAIN_MUTATION_UNDO_LIMIT'), { publicMessage: WITHOUT_UNDO })
  return {
    changes,
    actionTypes,
    requiresConfirmation,
    undoPolicy: PROJECT_UNDO_POLICY,
    undoSnapshotDigest,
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
