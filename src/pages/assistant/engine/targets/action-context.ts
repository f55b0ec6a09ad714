/*
 * Derives what an action has to know of its surroundings from the draft, the ledger and the host.
 * One function marks the selection on a copy, one gathers revisions and targets into a small
 * binding, one finds the receipt of an action, and one compares two runs by a few facts. They do
 * not call one another, keep no state and write to nothing that they are given.
 */
import { findExecutionReceipt } from '#shared/canvas/assistant/execution-receipt.ts'
import type { AssistantTaskLedger, ExecutionReceipt } from '#shared/canvas/assistant/types.ts'
import type { ThreadKernelRun } from '#shared/canvas/assistant/thread-runs/types.ts'
import type { CanvasDraft, Point } from '#shared/canvas/types.ts'
import { scopeDigest, type CanvasScope } from '#shared/kit/runtime-scopes.ts'
import { finiteOr, trimmedText, withoutAbsent } from '#shared/kit/values.ts'
import type { AssistantCanvasHost } from '../../gateway/types.ts'

/**
 * Marks the targets of a run as selected. Selectors are resolved on such a copy, since a draft's own marks are old; its
 * marks must never be committed.
 */
export function syncDraftSelection(
  draft: CanvasDraft,
  targetIds?: readonly string[],
  currentTargetIds?: () => readonly string[],
): CanvasDraft {
  const run = draft.assistantTaskLedger?.harnessRun
  // The end statuses are listed, so any other status, even a new one, counts as running.
  const isRunning = run && !['succeeded', 'failed', 'canceled'].includes(run.status)
  // Given ids win, and an empty list is also an answer: it selects nothing. A run that has not
  // ended shuts out the selection of the page, which is not asked for in that case.
  const wanted = targetIds ?? (isRunning ? run.context.selectedTargetIds : currentTargetIds?.())
  if (!wanted) return draft
  // Blank ids are dropped and duplicates fall together, so ['a', '', 'a'] marks one node.
  const selectedIds = new Set(wanted.map(trimmedText).filter(Boolean))
  let isChanged = false
  const nodes = draft.nodes.map((node) => {
    const selected = selectedIds.has(node.id)
    if (node.selected === selected) return node
    isChanged = true
    return withoutAbsent({ ...node, selected: selected || undefined })
  })
  // The same object is returned when no node had to be rebuilt, so callers can test for that by
  // identity.
  return isChanged ? { ...draft, nodes } : draft
}

export interface ActionCanvasBinding {
  readonly status: 'current'
  readonly workflowScopeKey: string
  readonly scopeDigest: string
  readonly contextDigest: string
  readonly contentRevision: number
  readonly geometryRevision: number
  readonly selectionRevision: number
  readonly sceneRevision: number
  readonly interactionKind: string
  readonly selectedNodeIds: readonly string[]
  readonly selectedEdgeIds: readonly string[]
  readonly selectedGroupIds: readonly string[]
  readonly nodes: readonly (Point & { readonly id: string; readonly locked: false; readonly type: string })[]
}

/** The little that an action needs to know of the canvas when it takes no full binding. */
export function buildActionCanvasBinding(
  host: Pick<AssistantCanvasHost, 'getAssistantContextProjection' | 'getCurrentCanvasTargetIds' | 'getDraft'>,
  scope: CanvasScope,
  { action }: { readonly action?: { readonly targetNodeId?: string } },
): ActionCanvasBinding | null {
  const projection = host.getAssistantContextProjection?.()
  // A host may lack the function, and then the defaults below hold. If it has one that returns
  // nothing, the state of the canvas is unknown, and zeros would pass for real revisions.
  if (host.getAssistantContextProjection && !projection) return null
  // Serves as both digests of the binding. It comes from the scope alone, so a change on the
  // canvas shows in the revisions and not here.
  const digest = scopeDigest(scope)
  const targetNodeId = action?.targetNodeId
  // An id that is not in the draft gives an empty list and not null, so the caller has to check
  // that its target is there. Without an id the draft is not read.
  const targets = targetNodeId ? host.getDraft().nodes.filter(({ id }) => id === targetNodeId) : []
  return {
    status: 'current',
    workflowScopeKey: scope.workflowScopeKey,
    scopeDigest: digest,
    contextDigest: digest,
    contentRevision: projection?.contentRevision ?? 0,
    geometryRevision: projection?.geometryRevision ?? 0,
    selectionRevision: projection?.selection.selectionRevision ?? 0,
    sceneRevision: finiteOr(projection?.sceneRevision, 0),
    interactionKind: projection?.interactionKind ?? 'idle',
    selectedNodeIds: projection?.selection.nodeIds ?? host.getCurrentCanvasTargetIds?.() ?? [],
    selectedEdgeIds: projection?.selection.edgeIds ?? [],
    selectedGroupIds: projection?.selection.groupIds ?? [],
    nodes: targets.map(({ id, position: { x, y }, type }) => ({ id, locked: false, type, x, y })),
  }
}

export interface ActionReceiptEvidence extends ExecutionReceipt {
  readonly baseRevision?: number
  readonly canvasTransactionId?: string
  readonly nextRevision?: number
}

export function readActionReceiptEvidence(
  { assistantTaskLedger }: { readonly assistantTaskLedger?: AssistantTaskLedger | null },
  { action }: { readonly action?: { readonly executionKey?: string } },
): ActionReceiptEvidence | null {
  // A missing or empty key is never looked up, so it cannot match a receipt.
  const receipt = action?.executionKey && findExecutionReceipt(assistantTaskLedger, action.executionKey)
  if (!receipt) return null
  // A receipt need not have a transaction. The three values are then undefined, but the receipt
  // itself is still returned.
  const { baseRevision, nextRevision, transactionId } = receipt.canvasTransaction ?? {}
  return withoutAbsent({ ...receipt, baseRevision, canvasTransactionId: transactionId, nextRevision })
}

/** Whether a run that has just been committed is the one that was written. */
export function runsEquivalent(committed: ThreadKernelRun | null | undefined, expected: ThreadKernelRun): boolean {
  // Both runs are reduced to the same list and compared place by place with `===`, so each entry
  // has to be a plain value. An object put here would make two equal copies differ.
  const factsOf = ({ events, status, stopIntent, terminal, updatedAt }: ThreadKernelRun) => [
    status,
    updatedAt,
    events.length,
    events.at(-1)?.eventId,
    stopIntent?.stopId,
    terminal?.status,
    terminal?.reasonCode,
  ]
  if (!committed) return false
  const facts = factsOf(expected)
  return factsOf(committed).every((fact, index) => fact === facts[index])
}
