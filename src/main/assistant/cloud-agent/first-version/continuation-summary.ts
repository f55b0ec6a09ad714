/*
 * Works out the canvas summary that the next call of a run is planned on, from the previous
 * summary, the prepared execution and its result. The exported function checks that all three
 * belong to the same action and canvas, then returns the summary unchanged for a result without
 * writes or passes a verified one to the branch for creation or for moves. Each branch compares
 * receipt, undo proof and revisions with the intent before it builds anything. A contradiction
 * throws, so a caller never gets a summary that is only partly advanced.
 */
import { cleanAssistantSafeCanvasSummaryV1 } from '#shared/assistant/capabilities/safe-summary.ts'
import { advanceAssistantNodeCapabilityTransportAfterVerifiedMutationV2 } from '#shared/assistant/capabilities/transport.ts'
import {
  cleanAssistantProviderCanvasCreationContextRecordV1,
  type CreationContext,
  isNextCreationContext,
  REVISIONS,
  SELECTED_LAYOUT_CONTEXT_SCHEMA,
} from '#shared/assistant/formats/creation-context.ts'
import type { SafeCanvasSummary } from '#shared/assistant/formats/safe-canvas-summary.ts'
import type { MovedNode } from '#shared/assistant/undo/types.ts'
import { NODE_TYPES } from '#shared/canvas/constants.ts'
import type { NodeMove } from '#shared/canvas/layout/selected-layout.ts'
import { digest } from '#shared/kit/canonical-json.ts'
import { codedError } from '#shared/kit/errors.ts'
import { HEX64_PATTERN, isPlainObject, matches } from '#shared/kit/records.ts'
import { type RunScope, runScope } from '#shared/kit/runtime-scopes.ts'
import { asList, asRecord, isOneOf, pickMembers, type UnknownRecord } from '#shared/kit/values.ts'
import {
  type CanvasScopeBinding,
  cleanAssistantProviderCanvasContextV2,
  createAssistantProviderCanvasCreationBindingV1,
  createAssistantProviderCanvasScopeBindingV1,
} from '../catalogue/canvas-context.ts'
import {
  ARRANGE_INTENT_SCHEMA,
  type ArrangeIntent,
  changingMoves,
  CREATE_INTENT_SCHEMA,
  type CreateNodeIntent,
  MOVE_INTENT_SCHEMA,
  type MoveIntent,
  type ProviderCanvasExecutionIntent,
} from '../plans/canvas-tool-intent.ts'
import { projectAssistantVerifiedCreatedSummary } from '../plans/created-summary.ts'
import { sameCanonical } from '../schema/fields.ts'
import type { ToolOwnerPreparation, ToolOwnerResult } from '../schema/tool-owner.ts'

// What the canvas is like after a verified change, worked out from that change alone: the page is never asked for it.

const FAMILY = 'ASSISTANT_PROVIDER_CANVAS_CONTINUATION_'
/**
 * These statuses give back the summary they were given, but only together with a mutation count of
 * 0.
 */
const ZERO_WRITES = ['already-arranged', 'failed', 'rejected', 'cancelled'] as const

type Fault = 'INVALID' | 'FACT_INVALID' | 'BINDING_CHANGED' | 'RECOVERY_REQUIRED' | 'REVISION_INVALID'

function fail(fault: Fault, text: string): never {
  throw codedError(`${FAMILY}${fault}`, text)
}
/**
 * Returns never, so it can stand as the last arm of a conditional expression without changing its
 * type.
 */
const failFact = (text: string): never => fail('FACT_INVALID', text)

export interface CanvasContinuation {
  readonly scope: RunScope
  /** As the action was bound to it. */
  readonly safeCanvasSummary: unknown
  readonly execution: Pick<
    ToolOwnerPreparation,
    'intent' | 'binding' | 'executionKey' | 'intentDigest' | 'expectedMutationCount'
  >
  readonly result: ToolOwnerResult
}

/**
 * What the branches work on once the shared checks are through: the scope and summary are the
 * cleaned ones, and the intent is narrowed to the branch's own kind.
 */
interface Change<Intent> extends Pick<CanvasContinuation, 'execution' | 'result'> {
  readonly scope: RunScope
  readonly summary: SafeCanvasSummary
  readonly intent: Intent
}

function readIntent({ execution, result }: CanvasContinuation): ProviderCanvasExecutionIntent {
  const intent = asRecord(execution).intent as ProviderCanvasExecutionIntent | undefined
  const isKnown = isOneOf(intent?.schema, [MOVE_INTENT_SCHEMA, ARRANGE_INTENT_SCHEMA, CREATE_INTENT_SCHEMA])
  // The schema is checked first, since the later terms read members of the intent. The execution
  // and the result must both name the intent's key and digest; otherwise a genuine result of
  // another action could advance this canvas.
  const isBound =
    isKnown &&
    sameCanonical(execution.binding, intent!.binding) &&
    [execution, asRecord(result)].every(
      (each) => each.executionKey === intent!.executionKey && each.intentDigest === intent!.intentDigest,
    )
  return isBound ? intent! : failFact('Canvas continuation owner identity is invalid')
}

/** The facts that every verified change has to bring. */
function isReceipt(
  { execution, intent, result }: Change<ProviderCanvasExecutionIntent>,
  mutationCount: number,
): boolean {
  // The count comes from the intent, 1 for a creation and the number of changing moves otherwise,
  // and must equal both what was expected and what was reported. The undo record has to name the
  // same receipt and action.
  const { receiptId, undoRecovery } = result
  return (
    result.status === 'verified' &&
    execution.expectedMutationCount === mutationCount &&
    result.mutationCount === mutationCount &&
    result.transactionId === intent.canvasTransactionId &&
    Boolean(receiptId && result.readbackDigest) &&
    result.undoAvailable === true &&
    undoRecovery?.actionId === intent.actionId &&
    undoRecovery.receiptId === receiptId
  )
}

function afterCreation(change: Change<CreateNodeIntent>): SafeCanvasSummary {
  const { intent, result, scope, summary } = change
  const context = cleanAssistantProviderCanvasCreationContextRecordV1(result.continuationContext)
  const { binding } = intent
  const { kind } = intent.arguments
  // `kind` is used as a key of NODE_TYPES below, so it must be an own member there as well as one
  // of the four kinds handled here.
  if (!Object.hasOwn(NODE_TYPES, kind) || !isOneOf(kind, ['text', 'image', 'video', 'audio'])) {
    failFact('Canvas create continuation has an unsupported node kind')
  }
  const proof = asRecord(result.undoRecovery)
  // The creation must raise the scene by exactly one step: with a base of 7 the proof and the new
  // context must both say 8. The base may not lie before the revision that the action was bound
  // to. One content step is expected, where moves expect none.
  const isProven =
    isReceipt(change, 1) &&
    proof.schema === 'assistant-create-node-recovery-v1' &&
    proof.actionType === 'v2_create_node' &&
    matches(proof.postStateDigest, HEX64_PATTERN) &&
    proof.targetNodeId === intent.nodeIdentity &&
    proof.targetNodeType === NODE_TYPES[kind] &&
    (proof.baseRevision as number) >= binding.sceneRevision &&
    proof.nextRevision === (proof.baseRevision as number) + 1 &&
    context.sceneRevision === proof.nextRevision &&
    isNextCreationContext(binding, context, { contentSteps: 1 })
  if (!isProven) failFact('Canvas create continuation lacks one exact verified receipt and post-state')
  const next = projectAssistantVerifiedCreatedSummary(summary, context, kind)
  // Called for its checks alone; the binding it returns is not used.
  createAssistantProviderCanvasCreationBindingV1({ scope, safeCanvasSummary: next })
  return next
}

function readMoves({ moves }: MoveIntent | ArrangeIntent): readonly NodeMove[] {
  if (!Array.isArray(moves)) return failFact('Canvas continuation intent has no moves')
  const isMove = ({ deltaX, deltaY, node, type }: NodeMove): boolean =>
    type === 'v2_move_node' &&
    typeof node === 'string' &&
    node !== '' &&
    Number.isFinite(deltaX) &&
    Number.isFinite(deltaY)
  // A node may appear once only. afterMoves takes the first move it finds for a node, so a second
  // one would be lost without notice.
  const areSound = moves.every(isMove) && new Set(moves.map(({ node }: NodeMove) => node)).size === moves.length
  // Callers count the moves that changingMoves leaves, not the whole list of the intent.
  return areSound ? changingMoves(moves) : failFact('Canvas continuation move fact is invalid')
}

const isMoved = (proof: Partial<MovedNode>, { deltaX, deltaY, node }: NodeMove): boolean =>
  proof.targetNodeId === node && proof.deltaX === deltaX && proof.deltaY === deltaY

function assertUndo({ schema }: MoveIntent | ArrangeIntent, proof: UnknownRecord, moves: readonly NodeMove[]): void {
  // The proof of a single move is one flat record without a schema; that of an arrangement is a
  // list of nodes under its own schema.
  if (schema === MOVE_INTENT_SCHEMA) {
    const isSame = moves.length === 1 && proof.schema === undefined && isMoved(proof, moves[0]!)
    if (!isSame) failFact('Canvas move continuation proof differs from its verified move')
    return
  }
  const nodes = asList(proof.nodes) as readonly MovedNode[]
  // The order of the nodes does not matter. As the moves name different nodes, equal lengths and a
  // match for each move leave no node in the proof unaccounted for.
  const isSame =
    proof.schema === 'assistant-selected-layout-recovery-v1' &&
    nodes.length === moves.length &&
    moves.every((move) => nodes.some((node) => isMoved(node, move)))
  if (!isSame) failFact('Canvas arrange continuation proof differs from its verified moves')
}

function placeAfter(
  summary: SafeCanvasSummary,
  binding: CanvasScopeBinding,
  result: ToolOwnerResult,
): CreationContext | undefined {
  // A summary without a creation context stays without one; afterMoves then leaves the member out.
  if (summary.creationContext === undefined) return undefined
  const before = cleanAssistantProviderCanvasCreationContextRecordV1(summary.creationContext)
  const after = cleanAssistantProviderCanvasCreationContextRecordV1(result.continuationContext)
  // The old context must be the one the action was bound to, by digests, workflow and every
  // revision, and the new one must lie exactly one scene revision later with no content step.
  const isProven =
    before.scopeDigest === binding.canvasScopeDigest &&
    before.contextDigest === binding.creationContextDigest &&
    before.workflowScopeKey === binding.workflowScopeKey &&
    before.interactionKind === 'idle' &&
    REVISIONS.every((key) => before[key] === binding[key]) &&
    after.sceneRevision === before.sceneRevision + 1 &&
    isNextCreationContext(before, after, { contentSteps: 0 })
  return isProven ? after : failFact('Canvas geometry continuation lacks its exact creation post-state')
}

function advanced(value: number, move: number): number {
  const next = value + move
  // A large coordinate can swallow a small move: 1e16 + 1 is still 1e16 in floating point. The
  // node would then count as moved while its position stayed the same, so this is refused. A move
  // of 0 may leave the value as it is.
  const isSafe = Number.isFinite(next) && (move === 0 || next !== value)
  return isSafe ? next : failFact('Canvas continuation coordinate cannot advance safely')
}

function raised(revision: number, name: string): number {
  // The largest safe integer is refused as well, because one more could no longer be told apart
  // from its neighbours.
  const canAdvance = Number.isSafeInteger(revision) && revision >= 0 && revision < Number.MAX_SAFE_INTEGER
  return canAdvance ? revision + 1 : fail('REVISION_INVALID', `${name} cannot advance safely`)
}

function afterMoves(change: Change<MoveIntent | ArrangeIntent>): SafeCanvasSummary {
  const { intent, result, scope, summary } = change
  const context = cleanAssistantProviderCanvasContextV2(summary)
  const moves = readMoves(intent)
  const { binding } = intent
  const proof = asRecord(result.undoRecovery)
  // A verified result needs at least one changing move, since an arrangement that changed nothing
  // has its own status. The base must equal the bound scene revision: bound at 7, the proof has to
  // say 7 and 8.
  const isProven =
    moves.length > 0 &&
    isReceipt(change, moves.length) &&
    proof.baseRevision === binding.sceneRevision &&
    proof.nextRevision === binding.sceneRevision + 1
  if (!isProven) failFact('Canvas continuation lacks one exact verified receipt')
  assertUndo(intent, proof, moves)
  const creationContext = placeAfter(summary, binding, result)
  // Only nodes that were selected when the action was bound may move.
  if (!moves.every(({ node }) => context.selectedNodeRefs.includes(node))) {
    failFact('Canvas continuation move leaves the frozen selected set')
  }
  const nodes = context.nodes.map((node) => {
    // Nodes without a move go through the same sum with 0, so a coordinate that is not finite is
    // refused for them too.
    const { deltaX, deltaY } = moves.find((move) => move.node === node.nodeRef) ?? { deltaX: 0, deltaY: 0 }
    return { ...node, x: advanced(node.x, deltaX), y: advanced(node.y, deltaY) }
  })
  // Moving nodes raises the geometry and the scene by one each; the other revisions are carried
  // over.
  const revisions = {
    ...context.revisions,
    geometryRevision: raised(context.revisions.geometryRevision, 'geometryRevision'),
    sceneRevision: raised(context.revisions.sceneRevision, 'sceneRevision'),
  }
  // The old digest cannot be part of the new one, and the viewport is not covered by it.
  const { contextDigest: _digest, viewport: _viewport, ...facts } = context
  // The order of the spreads counts: revisions, nodes and digest must replace those of the old
  // summary. The digest is taken over the same new revisions and nodes, or the summary would
  // contradict itself.
  const next = cleanAssistantSafeCanvasSummaryV1(
    advanceAssistantNodeCapabilityTransportAfterVerifiedMutationV2(summary, {
      ...summary,
      ...pickMembers(revisions, REVISIONS),
      nodes,
      contextDigest: digest(SELECTED_LAYOUT_CONTEXT_SCHEMA, { ...facts, revisions, nodes }),
      ...(creationContext && { creationContext }),
    }),
  )
  // The finished summary is read back as a context to check it; the result is not used.
  cleanAssistantProviderCanvasContextV2(next)
  if (creationContext) createAssistantProviderCanvasCreationBindingV1({ scope, safeCanvasSummary: next })
  return next
}

/** The summary for the next call of a run. It advances only from the very canvas that the action was bound to. */
export function advanceAssistantProviderCanvasContinuationSummaryV1(given: CanvasContinuation): SafeCanvasSummary {
  if (!isPlainObject(given)) return fail('INVALID', 'Canvas continuation input is invalid')
  const { execution, result } = given
  const scope = runScope(given.scope)
  const summary = cleanAssistantSafeCanvasSummaryV1(given.safeCanvasSummary)
  const intent = readIntent(given)
  const input = { scope, safeCanvasSummary: summary }
  const bind =
    intent.schema === CREATE_INTENT_SCHEMA
      ? createAssistantProviderCanvasCreationBindingV1
      : createAssistantProviderCanvasScopeBindingV1
  // The binding is computed anew from the given summary. If the canvas of that summary is not the
  // one in the intent, for example because another change has been applied since, the result must
  // not be laid on top of it.
  if (!sameCanonical(bind(input), intent.binding)) {
    fail('BINDING_CHANGED', 'Canvas continuation does not follow the previous verified generation')
  }
  const { mutationCount, status } = result
  // Whether the canvas was written is unknown here, so neither the old summary nor an advanced one
  // would be right.
  if (status === 'recovery-required') {
    fail('RECOVERY_REQUIRED', 'Canvas continuation cannot advance an uncertain side effect')
  }
  if (isOneOf(status, ZERO_WRITES)) {
    return mutationCount === 0 ? summary : failFact('zero-write Canvas continuation reports a mutation')
  }
  // A status that none of the checks above caught still has to be 'verified'; isReceipt refuses
  // the rest in both branches.
  const change = { scope, summary, execution, result }
  return intent.schema === CREATE_INTENT_SCHEMA
    ? afterCreation({ ...change, intent })
    : afterMoves({ ...change, intent })
}
