/*
 * A batch of actions is applied in memory, once as a trial and once for real, and the outcome is
 * handed back as a candidate that the caller may commit. Both runs start from the same draft and
 * share the time, the insertion point and the generated ids, so that the second gives what the
 * first has proven. Requests for effects outside the draft are only noted on the way. The caller
 * has to call performEffects itself, after its own commit or checks.
 */
import { draftAsCommitted } from '#shared/assistant/plans/object-changes.ts'
import type { AssistantCanvasAction } from '#shared/canvas/assistant/types.ts'
import { normalizeDraftNode } from '#shared/canvas/draft/draft-nodes.ts'
import type { CanvasResourceItem } from '#shared/canvas/resources/resource-item.ts'
import type { CanvasDraft, CanvasDraftNode } from '#shared/canvas/types.ts'
import type { AssistantCanvasHost } from '../../gateway/types.ts'
import { actionAppliers } from '../appliers/action-appliers.ts'
import { syncDraftSelection } from '../targets/action-context.ts'
import { appendActionLogEntry } from '../targets/action-results.ts'
import type {
  ActionAppliers,
  ActionApplier,
  ActionApplyResult,
  ActionContext,
  ActionDraftState,
  ActionEffects,
  ActionVerification,
} from '../types.ts'
import { runActionBatchWithDryRun } from './batch-runner.ts'

export interface ActionNeeds {
  readonly host: AssistantCanvasHost
  readonly appliers?: ActionAppliers
  readonly effects?: ActionEffects
  readonly getResources?: () => readonly CanvasResourceItem[]
}

/** A batch that was applied to a copy of the draft. Nothing outside that copy has changed yet. */
export interface BatchCandidate {
  readonly result: ActionApplyResult
  /** As it will be stored. */
  readonly draft: CanvasDraft
  /** Carries out what the actions ask for outside the draft. False as soon as one of them fails. */
  readonly performEffects: () => boolean
}

/** Notes what is to be done, for the time after the change of the canvas. */
function noteEffects(effects: ActionEffects, noted: (() => boolean)[]): ActionEffects {
  // The applier is told true as soon as the effect is noted, since push returns the new length, at
  // least 1. The real answer is known only when performEffects runs.
  const later = <Args extends readonly unknown[]>(effect: ((...args: Args) => boolean) | undefined) =>
    effect && ((...args: Args) => noted.push(() => effect(...args)) > 0)
  const { selectNode, setResourceFavorite, startGeneration, updateResourceMetadata } = effects
  return {
    ...(selectNode && { selectNode: later(selectNode)! }),
    ...(startGeneration && { startGeneration: later(startGeneration)! }),
    ...(setResourceFavorite && { setResourceFavorite: later(setResourceFavorite)! }),
    ...(updateResourceMetadata && { updateResourceMetadata: later(updateResourceMetadata)! }),
  }
}

/** The new nodes as they will be read back from the file: the proof of a change is taken from them. */
function asStored(nodes: readonly CanvasDraftNode[], before: CanvasDraft): readonly CanvasDraftNode[] {
  const known = new Map(before.nodes.map((node) => [node.id, node]))
  return nodes.map((node) => {
    const old = known.get(node.id)
    // A node that is still the same object was not touched and needs no normalizing. Others get
    // back their old selected mark, because appliers work with a draft that carries the scene's
    // selection.
    if (node === old) return node
    const stored = normalizeDraftNode({ ...node, selected: old?.selected })
    // The batch runner catches this and refuses the whole batch, so no part of it reaches the
    // candidate.
    if (!stored) throw new Error('an action has made a node that cannot be stored')
    return stored
  })
}

function stateOf({ activeEditor, assistantActionLog, edges, groups, nodes, viewport }: CanvasDraft): ActionDraftState {
  return { activeEditor, assistantActionLog, edges, groups, nodes, viewport, createdNodes: [] }
}

const withState = (draft: CanvasDraft, state: ActionDraftState): CanvasDraft => ({
  ...draft,
  nodes: state.nodes,
  edges: state.edges,
  groups: state.groups,
  viewport: state.viewport ?? draft.viewport,
  activeEditor: state.activeEditor ?? null,
  assistantActionLog: state.assistantActionLog ?? draft.assistantActionLog,
})

/** Applies a batch, first as a dry run, to a copy of the draft. */
export function applyToCandidate(
  { appliers = actionAppliers, effects = {}, getResources, host }: ActionNeeds,
  before: CanvasDraft,
  actions: readonly AssistantCanvasAction[],
  userMessage: string,
): BatchCandidate {
  // These three are shared by both runs: the list and the counter are reset at the start of each,
  // the ids are kept.
  const noted: (() => boolean)[] = []
  const ids: string[] = []
  let usedIds = 0
  const now = Date.now()
  // The selection of the scene: the marks in the draft are old.
  const marked = (draft: CanvasDraft) => syncDraftSelection(draft, undefined, host.getCurrentCanvasTargetIds)
  const insertionPoint = host.getInsertionPoint?.()
  const context: ActionContext = {
    draft: marked(before),
    isDryRun: false,
    userMessage,
    resources: getResources?.() ?? [],
    ...(insertionPoint && { insertionPoint }),
    models: { audio: host.audioModelOptions, image: host.imageModelOptions, video: host.videoModelOptions },
    effects: noteEffects(effects, noted),
    now,
    // The nth call of a run gets the nth id, and the prefix counts only when that id is first
    // made. In the trial the first call stores ids[0]; the real run starts at 0 again and finds
    // it. An applier therefore has to ask for its ids in the same order in both runs.
    createId: (prefix) => (ids[usedIds++] ??= `${prefix}-${crypto.randomUUID()}`),
  }

  function applyOne(action: AssistantCanvasAction, state: ActionDraftState, run: ActionContext): ActionApplyResult {
    const applier = appliers[action.type] as ActionApplier
    // The context's draft is rebuilt for each action, so that the second action finds the nodes
    // the first has made.
    const result = applier(action, state, { ...run, draft: marked(withState(before, state)) })
    // An applier that has written to the log itself is left alone; otherwise its action would be
    // logged twice.
    if (result.assistantActionLog !== state.assistantActionLog) return result
    const log = result.verifications.reduce(
      (entries: ActionDraftState['assistantActionLog'], { actionType, status, summary, targetIds }) =>
        status === 'verified' ? appendActionLogEntry(entries, actionType, summary, result.nodes, targetIds) : entries,
      state.assistantActionLog,
    )
    return { ...result, ...(log && { assistantActionLog: log }) }
  }

  const result = runActionBatchWithDryRun(actions, context, (batch, run) => {
    // Without this reset the effects noted by the dry run would be carried out along with those of
    // the real run.
    noted.length = 0
    usedIds = 0
    let state = stateOf(before)
    let updated = false
    const summaries: string[] = []
    const verifications: ActionVerification[] = []
    const createdNodes: CanvasDraftNode[] = []
    for (const action of batch) {
      const applied = applyOne(action, state, run)
      // A question ends the run at once, and its result stands for the batch; the summaries of
      // earlier actions are left out.
      if (applied.needsClarification) return applied
      state = applied
      updated ||= applied.updated
      summaries.push(...applied.summaries)
      verifications.push(...applied.verifications)
      // A later action may report a node that an earlier one has already listed; the first entry
      // stays.
      createdNodes.push(...applied.createdNodes.filter((node) => !createdNodes.some(({ id }) => id === node.id)))
    }
    const nodes = asStored(state.nodes, before)
    return { ...state, nodes, createdNodes, handled: true, summaries, updated, verifications }
  })
  return {
    result,
    draft: result.updated ? draftAsCommitted(before, withState(before, result)) : before,
    // All noted effects are called before the answers are combined, so an effect that answers
    // false does not hold back the next. With nothing noted the answer is true.
    performEffects: () => noted.map((effect) => effect()).every(Boolean),
  }
}
