/*
 * Plans moving or arranging nodes on a canvas. The requested nodes are looked up in the capture,
 * the layout operation is tried by the mutation facade, and the result is a finished plan or an
 * observation that nothing needs to move. Everything else ends in a coded error.
 */
import { mutationFacade } from '#shared/assistant/facades/mutation.ts'
import { AUTO_SCHEMA, layoutOperation, type MainLayoutPlan, SCHEMA } from '#shared/assistant/plans/layout-plan.ts'
import { DIGEST_PORTS, planIds } from '#shared/assistant/plans/plan-checks.ts'
import { PRESERVE_UNSELECTED } from '#shared/canvas/connections/operations/operation.ts'
import { codedError } from '#shared/kit/errors.ts'
import {
  createLayoutObservation,
  type LayoutObservation,
} from '#main/assistant/records/observations/layout-observation.ts'
import { harnessRegistryPolicy } from '#main/assistant/records/registry/revisions.ts'
import {
  boundCanvas,
  capturedNode,
  finishPlan,
  plannedBindings,
  plannedChange,
  type PlanningInput,
} from './planning.ts'

type Reason = 'AUTO_NOT_AVAILABLE' | 'TARGET_INVALID' | 'NOT_AVAILABLE'

/**
 * Returning never lets this stand after "??", where it also removes null and undefined from the
 * type.
 */
function fail(reason: Reason): never {
  throw codedError(`MAIN_LAYOUT_${reason}`)
}

/** Plans new places for nodes, or notes that they stand there already. */
export function createMainLayoutPlan(
  input: PlanningInput & { readonly nodeIds: readonly string[] },
): MainLayoutPlan | LayoutObservation {
  const { source, capture, nodeIds } = input
  const { arguments: args, registryRevision, sourceDigest } = source
  const isAuto = args.layout === 'auto'
  // Automatic layout depends on the run's registry revision, so a run on a revision without it is
  // refused before any planning.
  if (isAuto && !harnessRegistryPolicy(registryRevision).automaticLayout) fail('AUTO_NOT_AVAILABLE')
  // One node missing from the capture fails the whole call; no partial layout is planned.
  const targets = nodeIds.map((id) => capturedNode(capture, id) ?? fail('TARGET_INVALID'))
  const { binding, canvas } = boundCanvas(input, 'MAIN_LAYOUT_CAPTURE_CHANGED')

  const operation = layoutOperation(args, nodeIds, isAuto)
  const planned = mutationFacade.planCanvasV3AssistantSavedGraphMutationV2({
    ...canvas,
    targetKeys: nodeIds.map((id) => `node:${id}`),
    operation: { ...operation },
    layoutPlacementPolicy: PRESERVE_UNSELECTED,
  })
  // An arrangement that is already in place counts as done. An explicit move without effect does
  // not, and falls through to the error below.
  if (planned.status === 'rejected' && planned.reason === 'no-change' && args.layout !== 'move') {
    return createLayoutObservation({ source, capture, nodeIds, targets })
  }
  // A layout has no way to ask the user here, so a change that would need confirmation is refused
  // like a rejected one.
  if (planned.status === 'rejected' || planned.requiresConfirmation) return fail('NOT_AVAILABLE')

  // Derived from the call's source and its nodes, so planning the same call again gives the same
  // identity.
  const identity = DIGEST_PORTS.digest('assistant-main-layout-identity-v1', { sourceDigest, nodeIds })
  return finishPlan<MainLayoutPlan>({
    schema: isAuto ? AUTO_SCHEMA : SCHEMA,
    source,
    binding,
    nodeIds,
    nodeTitles: targets.map(({ descriptor }) => descriptor.title),
    bindings: plannedBindings(planned),
    operation,
    ...plannedChange(planned),
    ...planIds('main-layout', identity),
    safeProjection: { summary: '已整理节点位置并保存。' },
  })
}
