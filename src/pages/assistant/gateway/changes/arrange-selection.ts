/*
 * Applies a planned layout to the selected nodes as one committed change. The request is first
 * checked for shape, then compared with a fresh capture of the canvas, and then its moves are
 * checked in one of two ways: against the canvas's own arrangement if a mode or gap is named, or
 * against tighter limits if not. Only then are the new positions worked out and handed to the
 * commit. A refusal on the way leaves the positions as they were, and an arrangement with nothing
 * to move is reported without a commit.
 */
import {
  ARRANGE_MODES,
  layoutMoves,
  type NodeMove,
  planSelectedLayout,
  SELECTED_LAYOUT_GAP,
} from '#shared/canvas/layout/selected-layout.ts'
import type { CanvasDraft } from '#shared/canvas/types.ts'
import { asList, asRecord, isFiniteNumber, isOneOf, trimmedText, type UnknownRecord } from '#shared/kit/values.ts'
import { buildCanvasBinding } from '../capture/canvas-binding.ts'
import type { CanvasCapture } from '../capture/canvas-capture.ts'
import type { AssistantCanvasHost, CanvasBinding, TransitionResult } from '../types.ts'
import { commitChange, refuseChange } from './commit-change.ts'

const INVALID = 'selected-layout-binding-invalid'
const ACTION_TYPES = ['v2_move_node'] as const
const MAX_SELECTED = 6
/**
 * Bounds each delta of any request. The smaller limit below holds only for moves sent without a
 * layout mode and gap.
 */
const MAX_DELTA = 1_000_000_000
/** A model may ask for no longer way. */
const MAX_PLANNED_DELTA = 10_000
/**
 * Compared only where the request gives them. The scene revision and the context digest are
 * required in every case.
 */
const COMPARED = ['contentRevision', 'geometryRevision', 'selectionRevision', 'scopeDigest'] as const

export interface AlreadyArranged {
  readonly status: 'already-arranged'
  readonly contextDigest: string
  readonly draft: CanvasDraft
  readonly executionKey: string
  readonly preservedSceneDigest: string
  readonly sceneRevision: number
  readonly selectedNodeIds: readonly string[]
  readonly transactionId: string
}

interface LayoutRequest {
  readonly actionId: string
  readonly executionKey: string
  readonly canvasTransactionId: string
  readonly selectedNodeIds: readonly string[]
  readonly moves: readonly NodeMove[]
}

/**
 * At least one delta must differ from zero: (0, -50) is a move, (0, 0) is not. The node must also
 * be among the selected ones.
 */
function isMove(value: unknown, selected: readonly unknown[]): value is NodeMove {
  const { deltaX, deltaY, node, type } = asRecord(value)
  const isDelta = (delta: unknown) => isFiniteNumber(delta) && Math.abs(delta) <= MAX_DELTA
  return (
    type === 'v2_move_node' && selected.includes(node) && isDelta(deltaX) && isDelta(deltaY) && !!(deltaX || deltaY)
  )
}

/**
 * Two to six distinct nodes and at most one move for each. An empty list of moves passes here,
 * because an arrangement may have nothing to do; the caller decides whether that is acceptable.
 * The ids are trimmed only for the test and are returned as they came.
 */
function readRequest(request: UnknownRecord): LayoutRequest | null {
  const ids = ['actionId', 'executionKey', 'canvasTransactionId'].every((key) => trimmedText(request[key]) !== '')
  const [selected, moves] = [asList(request.selectedNodeIds), asList(request.moves)]
  const isSound =
    ids &&
    selected.length >= 2 &&
    selected.length <= MAX_SELECTED &&
    new Set(selected).size === selected.length &&
    moves.every((move) => isMove(move, selected)) &&
    new Set(moves.map((move) => asRecord(move).node)).size === moves.length
  return isSound ? (request as unknown as LayoutRequest) : null
}

/** The very selection for which the moves were planned. */
function isCurrent(binding: CanvasBinding, request: UnknownRecord, { selectedNodeIds }: LayoutRequest): boolean {
  // Equal lengths plus inclusion amount to the same set, as readRequest has already ruled out
  // duplicates; the order does not matter. The count of nodes makes sure that each selected one
  // has a frame, since a missing frame would also hide whether the node is locked.
  return (
    binding.sceneRevision === request.sceneRevision &&
    binding.contextDigest === request.contextDigest &&
    binding.interactionKind === 'idle' &&
    binding.selectedEdgeIds.length + binding.selectedGroupIds.length === 0 &&
    binding.selectedNodeIds.length === selectedNodeIds.length &&
    selectedNodeIds.every((id) => binding.selectedNodeIds.includes(id)) &&
    binding.nodes.length === selectedNodeIds.length &&
    binding.nodes.every(({ locked }) => !locked) &&
    COMPARED.every((key) => request[key] === undefined || request[key] === binding[key])
  )
}

/** What the canvas's own arrangement would move; null for one that does not exist. */
function arrangementOf({ nodes }: CanvasBinding, { gapWorld, layoutMode }: UnknownRecord): readonly NodeMove[] | null {
  // Both the mode and the gap are needed. A request naming only one of them gets null here and is
  // refused as invalid.
  const isGap =
    Number.isSafeInteger(gapWorld) &&
    (gapWorld as number) >= SELECTED_LAYOUT_GAP.minimum &&
    (gapWorld as number) <= SELECTED_LAYOUT_GAP.maximum
  if (!isOneOf(layoutMode, ARRANGE_MODES) || !isGap) return null
  // Of what the user sees, as the summary shows it: only then are both sides' moves the same to the last digit.
  const members = nodes.map(({ height, id, width, x, y }) => ({
    id,
    logicalFrame: { x, y, width, height },
    value: id,
  }))
  const plan = planSelectedLayout({ mode: layoutMode, members, gapWorld: gapWorld as number })
  return plan && layoutMoves(plan)
}

/**
 * Exact equality without tolerance. The second move may be undefined, which simply compares as
 * different.
 */
const isSameMove = (a: NodeMove, b: NodeMove | undefined) =>
  a.node === b?.node && a.deltaX === b.deltaX && a.deltaY === b.deltaY

/** Moves the selected nodes as planned, while the user still has exactly them selected. */
export function runPreparedAssistantSelectedLayout(
  host: AssistantCanvasHost,
  capture: CanvasCapture,
  value: unknown,
): TransitionResult | AlreadyArranged {
  const given = asRecord(value)
  // Reads the transaction id from the raw value, so that even a request that fails the checks is
  // refused under its own id.
  const refuse = (reason: string) => refuseChange(trimmedText(given.canvasTransactionId), reason)
  const request = readRequest(given)
  const commit = host.commitAuthorizedSceneDraft
  if (!request || !commit) return refuse(INVALID)
  const { actionId, canvasTransactionId, executionKey, moves, selectedNodeIds } = request

  // Taken before the capture, so that the comparison below sees the canvas as it stands after the
  // draft has been prepared.
  const beforeDraft = host.prepareDraft?.() ?? host.getDraft()
  const captured = capture(host, host.getAssistantCanvasScope?.()?.workflowScopeKey ?? '')
  const binding = captured && buildCanvasBinding(captured, true)
  if (!binding || !isCurrent(binding, given, request)) return refuse('selected-layout-context-stale')

  if (given.layoutMode !== undefined || given.gapWorld !== undefined) {
    const arrangement = arrangementOf(binding, given)
    if (!arrangement) return refuse(INVALID)
    // The order counts as well: the same moves in another sequence are a mismatch.
    const isSame =
      arrangement.length === moves.length && arrangement.every((move, index) => isSameMove(move, moves[index]))
    if (!isSame) return refuse('selected-layout-plan-mismatch')
    // Reached only when the arrangement has no moves either, so the nodes already stand where it
    // would put them. The draft is returned as it is and commitChange is not called.
    if (moves.length === 0) {
      const { contextDigest, preservedSceneDigest = '', sceneRevision } = binding
      const facts = { contextDigest, preservedSceneDigest, sceneRevision, selectedNodeIds, executionKey }
      return Object.freeze({
        status: 'already-arranged',
        ...facts,
        draft: beforeDraft,
        transactionId: canvasTransactionId,
      })
    }
  } else {
    // Without an arrangement to compare with, each delta must be a whole number of at most 10,000
    // either way, and each selected node needs its own move. Two selected nodes with one move are
    // refused.
    const isPlanned = ({ deltaX, deltaY }: NodeMove) =>
      [deltaX, deltaY].every((delta) => Number.isSafeInteger(delta) && Math.abs(delta) <= MAX_PLANNED_DELTA)
    if (moves.length !== selectedNodeIds.length || !moves.every(isPlanned)) return refuse(INVALID)
  }

  const byNode = new Map(moves.map((move) => [move.node, move]))
  // Deltas are added to the draft's own positions: a node at (900, 50) moved by (0, -50) lands on
  // (900, 0). Nodes without a move stay the same objects, and beforeDraft is not altered, as the
  // commit needs both states.
  const nodes = beforeDraft.nodes.map((node) => {
    const move = byNode.get(node.id)
    const { x, y } = node.position
    return move ? { ...node, position: { x: x + move.deltaX, y: y + move.deltaY } } : node
  })
  return commitChange(commit, {
    actionId,
    executionKey,
    canvasTransactionId,
    actionTypes: ACTION_TYPES,
    beforeDraft,
    afterDraft: { ...beforeDraft, nodes },
    targets: moves.map(({ node }) => node),
    mutationCount: moves.length,
    summary: `已确定性排列当前选择，并移动 ${moves.length} 个节点完成画布读回。`,
    confirmationGranted: true,
    requiresConfirmation: true,
  })
}
