/*
 * Takes an untrusted plan value, rebuilds its change from the current canvas, and hands the result
 * on to be compared and committed. The value is copied and cleaned first, the canvas is captured
 * and matched next, and the plan then goes down the graph or the node path. Both paths return
 * either drafts to commit or a reason in words. Problems thrown while capturing or rebuilding
 * become refusals, so the commit is reached only with a complete rebuilt plan.
 */
import { copyBoundedPlainData } from '#shared/assistant/formats/bounded-copy.ts'
import { buildPrivateGraphPlan, type GraphBinding } from '#shared/assistant/planners/graph-change-plan.ts'
import {
  planPrivateNodeUpdate,
  RUNTIME_FRAMES,
  type PlannerSource,
} from '#shared/assistant/planners/node-update-plan.ts'
import type { MainGraphPlan } from '#shared/assistant/plans/graph-plan.ts'
import { isLayoutPlan, type MainLayoutPlan } from '#shared/assistant/plans/layout-plan.ts'
import { cleanMainPlan, type MainPlan } from '#shared/assistant/plans/main-plan.ts'
import { createAssistantCanvasMutationUndoV1 } from '#shared/assistant/plans/mutation-undo.ts'
import { DIGEST_PORTS } from '#shared/assistant/plans/plan-checks.ts'
import type { PlanBinding } from '#shared/assistant/plans/types.ts'
import { PRESERVE_UNSELECTED } from '#shared/canvas/connections/operations/operation.ts'
import { equalValues } from '#shared/canvas/scene/freeze.ts'
import type { CanvasDraft } from '#shared/canvas/types.ts'
import { orNull, refuseBare } from '#shared/kit/records.ts'
import { asRecord } from '#shared/kit/values.ts'
import { buildCanvasBinding } from '../capture/canvas-binding.ts'
import type { CanvasCapture } from '../capture/canvas-capture.ts'
import { matchCanvasPlaces } from '../capture/creation-context.ts'
import type { AssistantCanvasCapture, AssistantCanvasHost, TransitionResult } from '../types.ts'
import { refuseChange } from './commit-change.ts'
import { commitAuthorizedPlanDraft, type RebuiltPlan } from './commit-plan.ts'

// The main process has planned a change of the canvas that it read. The page works the change out again from the canvas
// as it is now, and carries it out only when it comes to the same.

type GraphPlan = MainGraphPlan | MainLayoutPlan
type NodePlan = Exclude<MainPlan, GraphPlan>
/** The plan to commit, or why there is none. */
type Rebuilt = RebuiltPlan | string

/**
 * One finds an object in a draft by kind and id, the other digests it. They come from the undo
 * code, so digests here are formed as they are for undo records.
 */
const { fact, hash } = createAssistantCanvasMutationUndoV1(DIGEST_PORTS)
/**
 * Throws rather than returns, so it can stand where a value is expected. The entry point below
 * catches it in both places where it may be raised.
 */
const fail = refuseBare('MAIN_MUTATION_INVALID')

/**
 * Gives the planner the draft and the runtime facts of one capture, so that they describe the same
 * moment.
 */
export const plannerSourceOf = ({
  draft,
  projection,
  runtime,
  source,
  workflowScopeKey,
}: AssistantCanvasCapture): PlannerSource => ({
  draft,
  snapshot: runtime,
  projection,
  runtimeKey: source?.runtimeKey ?? '',
  workflowScopeKey,
})

/**
 * The canvas of a plan, unless its nodes have been moved, added or removed since. What the user is typing just now stays
 * in its editor: the commit takes it over, and refuses only a change of that very node.
 */
function captureFor(
  host: AssistantCanvasHost,
  capture: CanvasCapture,
  { binding, source }: MainPlan,
): AssistantCanvasCapture | null {
  // The scope is the one named in the plan, not whichever the host shows at present.
  const captured = capture(host, source.scope.workflowScopeKey)
  // A missing capture compares as undefined and so counts as not current.
  const isCurrent =
    captured?.projection.interactionKind === 'idle' &&
    matchCanvasPlaces(buildCanvasBinding(captured).creationContext, binding)
  return isCurrent ? captured : null
}

/**
 * Looks the object up anew and accepts it only with the digest it had at planning. A missing or
 * changed object throws, which ends in the "unavailable" refusal of its family.
 */
function bind(draft: CanvasDraft, { beforeDigest, id, kind, queryDigest, queryRef }: PlanBinding): GraphBinding {
  const expected = fact(draft, kind, id)
  return expected && hash(kind, expected) === beforeDigest ? { kind, id, expected, queryRef, queryDigest } : fail()
}

function rebuildGraphPlan(plan: GraphPlan, captured: AssistantCanvasCapture): Rebuilt {
  const isLayout = isLayoutPlan(plan)
  const unavailable = isLayout ? 'main-layout-unavailable' : 'main-graph-unavailable'
  // Plans that carry no catalogue facts skip the comparison and are rebuilt without a
  // configuration bundle.
  const facts = 'configurationFacts' in plan ? plan.configurationFacts : null
  if (facts && !equalValues(facts, captured.mediaCatalogFacts)) return 'main-graph-catalog-changed'
  const rebuilt = buildPrivateGraphPlan({
    source: plannerSourceOf(captured),
    bindings: plan.bindings.map((binding) => bind(captured.draft, binding)),
    operation: plan.operation,
    ...(isLayout && { layoutPlacementPolicy: PRESERVE_UNSELECTED }),
    ...(facts && { configurationBundle: captured.mediaBundle }),
  })
  // Stricter than the later check of the plan: here the need for confirmation must be equal both
  // ways, so a change that has since stopped needing it is refused too.
  const isSame = rebuilt.status === 'ready' && rebuilt.requiresConfirmation === plan.requiresConfirmation
  return isSame ? rebuilt : unavailable
}

/**
 * Any one of these being set marks the node as busy, even if its run status does not say so.
 */
const BUSY = ['runAsyncTaskId', 'runExecutionKey', 'pendingGeneratedArtifact']

function rebuildNodePlan(plan: NodePlan, captured: AssistantCanvasCapture): Rebuilt {
  const { draft, mediaBundle, mediaCatalogFacts } = captured
  const node = draft.nodes.find(({ id }) => id === plan.nodeId)
  // The plan's own record of this node. If it has none, the digest is undefined and the comparison
  // below refuses the plan.
  const planned = plan.changes.find(({ id, kind }) => kind === 'node' && id === plan.nodeId)
  const replacement = 'replacement' in plan ? plan.replacement : undefined
  const data = asRecord(node?.data)
  if (!node || hash('node', node) !== planned?.beforeDigest) return 'main-mutation-target-changed'
  if (replacement && data.text !== replacement.originalText) return 'main-mutation-target-changed'
  // Asked after the digest, so "busy" is said of a node that is just as it was planned for but
  // still at work. It blocks media updates only; other operations go ahead.
  const isBusy = data.runStatus === 'running' || BUSY.some((field) => data[field])
  if (plan.operation.type === 'media-update' && isBusy) return 'main-mutation-target-busy'

  // Tests for the field, not its value: a settings plan with a null snapshot skips the catalogue
  // checks but still gets the frame policy of settings.
  const isSettings = 'configurationSnapshot' in plan
  if (isSettings && plan.configurationSnapshot) {
    if (!equalValues(plan.configurationFacts, mediaCatalogFacts)) return 'main-settings-catalog-changed'
    if (!equalValues(plan.configurationSnapshot, mediaBundle.snapshot)) return 'main-settings-snapshot-changed'
  }
  const { operation, queryNodeDigest, queryNodeRef } = plan
  const rebuilt = planPrivateNodeUpdate({
    updates: [{ nodeId: node.id, expectedNode: node, queryNodeRef, queryNodeDigest, operation }],
    source: plannerSourceOf(captured),
    configurationBundle: mediaBundle,
    ...(isSettings && { textTableFramePolicy: RUNTIME_FRAMES }),
  })
  // A planner that is not ready and a differing need for confirmation share one reason, so that
  // reason does not prove that confirmation was the cause.
  const isSame = rebuilt.status === 'ready' && rebuilt.requiresConfirmation === plan.requiresConfirmation
  return isSame ? rebuilt : 'main-mutation-confirmation-changed'
}

const isGraphPlan = (plan: MainPlan): plan is GraphPlan => 'bindings' in plan

export function runAssistantMainNodeMutation(
  host: AssistantCanvasHost,
  capture: CanvasCapture,
  value: unknown,
): TransitionResult {
  // From here on only the bounded, cleaned copy is used. A failure in either step gives null.
  const plan = orNull(() => cleanMainPlan(copyBoundedPlainData(value, fail)))
  // An invalid plan has no transaction id to rely on, so a fixed one stands in.
  if (!plan) return refuseChange('invalid-main-mutation', 'main-mutation-invalid')
  const refuse = (reason: string) => refuseChange(plan.canvasTransactionId, reason)
  // Layout is asked first, because layout plans have bindings too and would otherwise be reported
  // as graph plans.
  const family = isLayoutPlan(plan) ? 'main-layout' : isGraphPlan(plan) ? 'main-graph' : 'main-mutation'
  let rebuilt: Rebuilt
  // Covers the capture and the rebuilding, not the commit: an error thrown while committing goes
  // on to the caller and is not reported as a refusal.
  try {
    const captured = captureFor(host, capture, plan)
    if (!captured) return refuse(`${family}-stale`)
    rebuilt = isGraphPlan(plan) ? rebuildGraphPlan(plan, captured) : rebuildNodePlan(plan, captured)
  } catch {
    return refuse(`${family}-unavailable`)
  }
  // A string is the reason for a refusal; anything else is a plan, which still has to match the
  // agreed changes before it is written.
  return typeof rebuilt === 'string' ? refuse(rebuilt) : commitAuthorizedPlanDraft(host, rebuilt, plan)
}
