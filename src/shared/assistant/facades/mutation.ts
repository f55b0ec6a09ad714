/*
 * Plans changes to a saved canvas without applying them. Both planners bind their targets to the
 * capture, build a planner source from the draft, and return either a rejection or a ready plan
 * with the drafts before and after and the differences between them. The node planner takes one
 * node by reference and digest; the graph planner takes object keys and may widen its scope once.
 */
import { verifyReceiptCurrent } from '#shared/canvas/assistant/receipt-check.ts'
import type { PrivateGraphOperation } from '#shared/canvas/connections/operations/operation.ts'
import { sceneFromDraft } from '#shared/canvas/scene/adapter/from-draft.ts'
import { unique } from '#shared/kit/values.ts'
import { rebuildCanvasV3AssistantConfigurationBundleV2 } from '../catalogue/bundle.ts'
import {
  canvasV3AssistantNodeConfigurationDigestFromNodeV1,
  resolveCanvasV3AssistantNodeConfigurationV1,
} from '../catalogue/node-configuration.ts'
import { buildPrivateGraphPlan } from '../planners/graph-change-plan.ts'
import { planPrivateNodeUpdate, RUNTIME_FRAMES, type PlannerSource } from '../planners/node-update-plan.ts'
import { canvasV3AssistantCreatedNodeDigestV1 } from '../plans/created-node-digest.ts'
import { diffMutationObjects } from '../plans/object-changes.ts'
import { bindingOf, bindingOfNode } from './captured-objects.ts'
import type { CapturedCanvas, MutationFacade, PlanRejection } from './types.ts'

// The page plans every change anew before it carries it out, so the planners here are the page's own, over the saved
// canvas instead of the live one.

const rejected = (reason: string, affectedIds: readonly string[] = []): PlanRejection => ({
  status: 'rejected',
  reason,
  affectedIds,
})

/**
 * A saved draft has no gesture in progress, so the projection is idle, and it takes its revision
 * from the very snapshot passed beside it.
 */
function sourceOf({ draft, runtimeKey, workflowScopeKey }: CapturedCanvas): PlannerSource {
  const snapshot = sceneFromDraft(draft)
  const projection = { interactionKind: 'idle', sceneRevision: snapshot.sceneRevision }
  return { draft, snapshot, projection, runtimeKey, workflowScopeKey }
}

/**
 * Gives an empty object when the facts or the descriptor's media configuration is missing, so
 * spreading it adds no configurationBundle key at all.
 */
const bundleOf = ({ descriptor, mediaCatalogFacts }: CapturedCanvas) =>
  mediaCatalogFacts && descriptor.mediaConfiguration
    ? {
        configurationBundle: rebuildCanvasV3AssistantConfigurationBundleV2(
          mediaCatalogFacts,
          descriptor.mediaConfiguration,
        ),
      }
    : {}

export const mutationFacade: MutationFacade = Object.freeze<MutationFacade>({
  rebuildCanvasV3AssistantConfigurationBundleV2,
  resolveCanvasV3AssistantNodeConfigurationV1,
  canvasV3AssistantNodeConfigurationDigestFromNodeV1,
  canvasV3AssistantCreatedNodeDigestV1,
  resolveAssistantExecutionReceiptEvidence: ({ draft, receipt }) => verifyReceiptCurrent(draft, receipt),

  planCanvasV3AssistantSavedNodeUpdateV2(input) {
    const { operation } = input
    const binding = bindingOfNode(input)
    if (!binding) return rejected('target-binding-invalid')
    // expected is the object in the draft, while queryRef and queryDigest come from the capture's
    // query source.
    const { expected, id, queryDigest, queryRef } = binding
    const plan = planPrivateNodeUpdate({
      updates: [
        {
          nodeId: id,
          expectedNode: expected as never,
          queryNodeRef: queryRef,
          queryNodeDigest: queryDigest,
          operation,
        },
      ],
      source: sourceOf(input),
      textTableFramePolicy: RUNTIME_FRAMES,
      ...bundleOf(input),
    })
    // Here affectedIds carries edge ids, since the node planner reports edges.
    if (plan.status === 'rejected') return rejected(plan.reason, plan.affectedEdgeIds)
    const { actionTypes, affectedCellReferenceTargets, affectedEdgeIds, afterDraft, beforeDraft } = plan
    return {
      status: 'ready',
      requiresConfirmation: plan.requiresConfirmation,
      changes: diffMutationObjects(beforeDraft, afterDraft),
      actionTypes,
      beforeDraft,
      afterDraft,
      affectedEdgeIds,
      affectedCellReferenceTargets,
    }
  },

  planCanvasV3AssistantSavedGraphMutationV2(input) {
    const { layoutPlacementPolicy, targetKeys } = input
    const source = sourceOf(input)
    const operation = input.operation as unknown as PrivateGraphOperation
    // One key that cannot be bound rejects the whole set with no affected ids, so the planner is
    // not given a partial list. For node:a and node:b with b gone, the answer is
    // target-binding-invalid.
    const planWith = (keys: readonly string[]) => {
      const bindings = keys.map((key) => bindingOf(input, key))
      if (!bindings.every((binding) => binding !== null)) return rejected('target-binding-invalid')
      const policy = layoutPlacementPolicy && { layoutPlacementPolicy }
      return buildPrivateGraphPlan({ source, bindings, operation, ...policy, ...bundleOf(input) })
    }
    const first = planWith(targetKeys)
    // The caller names what it wants changed; whatever hangs on that is bound here.
    const needsMore = first.status === 'rejected' && first.reason === 'scope-incomplete'
    // The reported ids are joined to the target keys, so they must have the same kind:id form.
    // There is one retry: a second scope-incomplete is returned as the rejection. first must stay
    // a const, or needsMore no longer narrows its type.
    const plan = needsMore ? planWith(unique([...targetKeys, ...first.affectedIds])) : first
    if (plan.status === 'rejected') return rejected(plan.reason, plan.affectedIds)
    const { actionTypes, afterDraft, beforeDraft, bindings, requiresConfirmation } = plan
    const changes = diffMutationObjects(beforeDraft, afterDraft)
    return {
      status: 'ready',
      requiresConfirmation,
      changes,
      actionTypes,
      beforeDraft,
      afterDraft,
      bindings,
      operation: input.operation,
    }
  },
})
