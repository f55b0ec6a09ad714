/*
 * Works out which canvas nodes the page should mark while a run is active. Tool calls that have
 * started but have no result, and media that are being read, are turned into node ids; the phase
 * of the matching activity row decides the kind of mark. Marks are gathered in one map by node id,
 * so a node carries a single mark, and the list is capped before it is cleaned.
 */
import { isAssistantReceiptTargetId } from '#shared/canvas/assistant/receipt-targets.ts'
import { activityKind, type CanvasAttentionTarget, clean } from '#shared/assistant/formats/canvas-attention.ts'
import type { MainActivity } from '#shared/assistant/presentation/main-activities.ts'
import { MAIN_HARNESS_PROTOCOL } from '#shared/assistant/runtime/run-terms.ts'
import { asList, asRecord } from '#shared/kit/values.ts'
import type { MainGenerationState } from '../generation/types.ts'
import type { HarnessJournalState, HarnessToolCallState } from '../journal/types.ts'
import type { AssistantRun } from '../runs/types.ts'
import type { HarnessToolCall } from '../tools/types.ts'
import { activityId, mediaActivityId } from './activity-ids.ts'
import { isOver } from './streamed-text.ts'
import type { MediaPresentationSource } from './types.ts'

const MAX_MARKS = 32

export interface AttentionInput {
  readonly run: AssistantRun
  readonly state: HarnessJournalState
  readonly activities: readonly MainActivity[]
  readonly generations: Pick<MainGenerationState, 'operations'>
  readonly sources?: readonly MediaPresentationSource[]
}

interface Targets {
  readonly nodeIds: readonly unknown[]
  /** What the page had counted when the nodes were read. */
  readonly revision?: unknown
}

function targetsOf(
  { id, name }: HarnessToolCall,
  { prepared }: HarnessToolCallState,
  { operations }: AttentionInput['generations'],
): Targets {
  const { plan: anyPlan, framePlan: anyFrames, nativeReadReceipt, readSnapshot } = asRecord(prepared)
  const [plan, frames, receipt, snapshot] = [anyPlan, anyFrames, nativeReadReceipt, readSnapshot].map(asRecord)
  switch (name) {
    case 'canvas_read_node': {
      // The native receipt is preferred, and the snapshot's page fills in when the receipt names
      // no node.
      const nodeId = asRecord(receipt!.node).nodeId ?? asRecord(snapshot!.page).nodeId
      const { userInteractionRevision } = asRecord(receipt!.capture ?? snapshot!.capture)
      return { nodeIds: [nodeId], revision: userInteractionRevision }
    }
    case 'canvas_generate':
      // A generation is looked up by call id and brings no revision, which `mark` turns into null.
      return { nodeIds: [operations[id]?.plan.nodeId] }
    case 'canvas_extract_frames':
      return { nodeIds: [frames!.nodeId], revision: frames!.userInteractionRevision }
    case 'canvas_create_draft':
      return { nodeIds: [asRecord(plan!.command).nodeIdentity] }
    default:
      // Other tools keep their targets in the plan, either as a list or as one node. A plan with
      // neither yields undefined, which the id filter in `mark` is there to sift out.
      return { nodeIds: Array.isArray(plan!.nodeIds) ? asList(plan!.nodeIds) : [plan!.nodeId] }
  }
}

/** The nodes that the run is reading, writing or generating right now. The page marks them; nothing else reads this. */
export function projectMainCanvasAttention(input: AttentionInput): readonly CanvasAttentionTarget[] | undefined {
  const { run, state, activities, generations, sources = [] } = input
  // Undefined means that this protocol has no attention to report, while the empty list below
  // means that nothing is being worked on.
  if (run.runtimeProtocol !== MAIN_HARNESS_PROTOCOL) return undefined
  if (isOver(run) || state.stopped || state.terminal) return []
  const phases = new Map(activities.map(({ id, phase }) => [id, phase]))
  const marks = new Map<string, CanvasAttentionTarget>()

  function mark(id: string, { nodeIds, revision = null }: Targets): void {
    const kind = activityKind(phases.get(id))
    // The kind comes from the row's phase, so a call whose row is missing from `activities` has no
    // phase to go by.
    if (!kind) return
    for (const nodeId of nodeIds.filter(isAssistantReceiptTargetId).slice(0, MAX_MARKS)) {
      // A later mark on the same node replaces the earlier one but keeps its place in the map's
      // order. Media sources are marked last and so win over tool calls.
      marks.set(nodeId, { activityId: id, nodeId, kind, userInteractionRevision: revision as number | null })
    }
  }

  for (const call of state.turns.flatMap(({ response }) => response?.toolCalls ?? [])) {
    const known = state.toolCalls[call.id]
    // The preparation must be ready as well, since the targets are read from what it holds.
    const isAtWork = known?.started && !known.result && known.prepared?.status === 'ready'
    if (isAtWork) mark(activityId(run.scope, call.id), targetsOf(call, known, generations))
  }
  for (const { sourceId, nodeId, userInteractionRevision } of sources) {
    const id = mediaActivityId(run.scope, sourceId)
    if (phases.get(id) === 'media-reading') mark(id, { nodeIds: [nodeId], revision: userInteractionRevision })
  }
  return clean([...marks.values()].slice(0, MAX_MARKS), activities)
}
