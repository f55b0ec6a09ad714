import { verifyReceiptCurrent } from '#shared/canvas/assistant/receipt-check.ts'
import type { PrivateGraphOperation } from '#shared/canvas/connections/operations/operation.ts'
import { sceneFromDraft } from '#shared/canvas/scene/adapter/from-draft.ts'
import { asRecord, asText, isOneOf, unique } from '#shared/kit/values.ts'
import { rebuildCanvasV3AssistantConfigurationBundleV2 } from '../catalogue/bundle.ts'
import {
  canvasV3AssistantNodeConfigurationDigestFromNodeV1,
  resolveCanvasV3AssistantNodeConfigurationV1,
} from '../catalogue/node-configuration.ts'
import { buildPrivateGraphPlan, type GraphBinding } from '../planners/graph-change-plan.ts'
import { planPrivateNodeUpdate, RUNTIME_FRAMES, type PlannerSource } from '../planners/node-update-plan.ts'
import { canvasV3AssistantCreatedNodeDigestV1 } from '../plans/created-node-digest.ts'
import { objectsOf } from '../plans/mutation-undo.ts'
import { diffMutationObjects } from '../plans/object-changes.ts'
import { MUTATION_KINDS } from '../plans/plan-checks.ts'
import type { CapturedCanvas, MutationFacade, PlanRejection } from './types.ts'

// The page plans every change anew before it carries it out, so the planners here are the page's own, over the saved
// canvas instead of the live one.

const rejected = (reason: string, affectedIds: readonly string[] = []): PlanRejection => ({
  status: 'rejected',
  reason,
  affectedIds,
})

function sourceOf({ draft, runtimeKey, workflowScopeKey }: CapturedCanvas): PlannerSource {
  const snapshot = sceneFromDraft(draft)
  const projection = { interactionKind: 'idle', sceneRevision: snapshot.sceneRevision }
  return { draft, snapshot, projection, runtimeKey, workflowScopeKey }
}

const bundleOf = ({ descriptor, mediaCatalogFacts }: CapturedCanvas) =>
  mediaCatalogFacts && descriptor.mediaConfiguration
    ? {
        configurationBundle: rebuildCanvasV3AssistantConfigurationBundleV2(
          mediaCatalogFacts,
          descriptor.mediaConfiguration,
        ),
      }
    : {}

/** The object of a key such as "node:" and its id, as the capture named it and as the file holds it. */
function bindingOf({ draft, querySource, referenceOwner }: CapturedCanvas, key: string): GraphBinding | null {
  const kind = key.slice(0, key.indexOf(':'))
  const id = key.slice(kind.length + 1)
  if (!isOneOf(kind, MUTATION_KINDS)) return null
  const entries: readonly { readonly privateId: string; readonly descriptor: object }[] = querySource[`${kind}s`]
  const descriptor = asRecord(entries.find(({ privateId }) => privateId === id)?.descriptor)
  const [queryRef, queryDigest] = [asText(descriptor[`${kind}Ref`]), asText(descriptor[`${kind}Digest`])]
  const expected = objectsOf(draft, kind).find((object) => object.id === id)
  if (!expected || !queryRef || referenceOwner.ref(kind, id) !== queryRef) return null
  return { kind, id, expected, queryRef, queryDigest }
}

export const mutationFacade: MutationFacade = Object.freeze<MutationFacade>({
  rebuildCanvasV3AssistantConfigurationBundleV2,
  resolveCanvasV3AssistantNodeConfigurationV1,
  canvasV3AssistantNodeConfigurationDigestFromNodeV1,
  canvasV3AssistantCreatedNodeDigestV1,
  resolveAssistantExecutionReceiptEvidence: ({ draft, receipt }) => verifyReceiptCurrent(draft, receipt),

  planCanvasV3AssistantSavedNodeUpdateV2(input) {
    const { nodeDigest, nodeRef, operation, querySource } = input
    const entry = querySource.nodes.find(({ descriptor }) => descriptor.nodeRef === nodeRef)
    const binding = entry?.descriptor.nodeDigest === nodeDigest ? bindingOf(input, `node:${entry.privateId}`) : null
    if (!binding) return rejected('target-binding-invalid')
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
    const planWith = (keys: readonly string[]) => {
      const bindings = keys.map((key) => bindingOf(input, key))
      if (!bindings.every((binding) => binding !== null)) return rejected('target-binding-invalid')
      const policy = layoutPlacementPolicy && { layoutPlacementPolicy }
      return buildPrivateGraphPlan({ source, bindings, operation, ...policy, ...bundleOf(input) })
    }
    const first = planWith(targetKeys)
    // The caller names what it wants changed; whatever hangs on that is bound here.
    const needsMore = first.status === 'rejected' && first.reason === 'scope-incomplete'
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
