/*
 * Turns one table-editing call into a plan for updating a saved node, or throws a coded error. It
 * first proves that the captured node is a table whose facts still give the digest in the table
 * evidence, and binds the input to a canvas. The cleaned arguments then become an operation, which
 * the mutation facade plans against that canvas and the node's captured digest. The accepted
 * change, its ids and its effects are handed together to finishPlan.
 */
import { mutationFacade } from '#shared/assistant/facades/mutation.ts'
import { describeAssistantCanvasMutationV2 } from '#shared/assistant/plans/mutation-description.ts'
import { MUTATION_ID_PREFIX, mutationIdentity } from '#shared/assistant/plans/mutation-plan.ts'
import { DIGEST_PORTS, planIds } from '#shared/assistant/plans/plan-checks.ts'
import { cleanArguments, resolveOperation, TOOL } from '#shared/assistant/plans/table-arguments.ts'
import { preview, type MainTablePlan, SCHEMA, type TableEvidence } from '#shared/assistant/plans/table-plan.ts'
import { digest } from '#shared/kit/canonical-json.ts'
import { codedError } from '#shared/kit/errors.ts'
import { boundCanvas, capturedNode, finishPlan, plannedChange, plannedNode, type PlanningInput } from './planning.ts'

/** Plans a change of a table that is still as the model was shown it. */
export function createMainTablePlan(input: PlanningInput & { readonly tableEvidence: TableEvidence }): MainTablePlan {
  const { source, capture, tableEvidence } = input
  const { nodeId, factsDigest } = tableEvidence
  const target = capturedNode(capture, nodeId)
  // The order of these checks matters: a missing target fails at the kind, and missing facts fail
  // before digest would read their node.
  const isAsShown =
    source.toolName === TOOL &&
    target?.descriptor.kind === 'table' &&
    capture.nodeFacts !== undefined &&
    digest('assistant-main-table-observed-facts-v1', capture.nodeFacts.node) === factsDigest
  if (!isAsShown) throw codedError('MAIN_TABLE_TARGET_CHANGED')
  const { binding, canvas } = boundCanvas(input, 'MAIN_TABLE_CAPTURE_CHANGED')

  const args = cleanArguments(source.arguments)
  const operation = resolveOperation(args, tableEvidence)
  const { nodeRef, nodeDigest } = target.descriptor
  const planned = mutationFacade.planCanvasV3AssistantSavedNodeUpdateV2({ ...canvas, nodeRef, nodeDigest, operation })
  if (planned.status === 'rejected') {
    // A reason of 'no-change' is thrown as MAIN_TABLE_NO_CHANGE, and a missing or empty one as
    // MAIN_TABLE_UNAVAILABLE.
    const reason = planned.reason || 'unavailable'
    throw codedError(`MAIN_TABLE_${reason.toUpperCase().replaceAll('-', '_')}`)
  }
  // These counts go both into the plan and into its summary, so the two agree.
  const effects = {
    edgeCount: planned.affectedEdgeIds.length,
    referenceCount: planned.affectedCellReferenceTargets.length,
  }
  return finishPlan<MainTablePlan>({
    schema: SCHEMA,
    source,
    binding,
    ...plannedNode(source, target),
    operation,
    ...plannedChange(planned),
    ...planIds(MUTATION_ID_PREFIX, mutationIdentity(DIGEST_PORTS, source.sourceDigest, nodeId)),
    tableEvidence,
    effects,
    preview: preview(args, tableEvidence),
    safeProjection: { summary: describeAssistantCanvasMutationV2(TOOL, args, effects) },
  })
}
