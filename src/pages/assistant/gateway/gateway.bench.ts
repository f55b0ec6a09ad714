/*
 * Times two tasks of the page and reports their medians against the same bound: summarising a
 * canvas of 2,000 nodes after an edit, and planning and committing one text on 1,000 nodes. The
 * second canvas first goes through a run of untimed commits, so its ledger already has entries
 * when the timing starts. Every round makes a change of its own, so no round repeats finished
 * work.
 */
import { planPrivateNodeUpdate } from '#shared/assistant/planners/node-update-plan.ts'
import { createAssistantCanvasMutationUndoV1 } from '#shared/assistant/plans/mutation-undo.ts'
import { diffMutationObjects } from '#shared/assistant/plans/object-changes.ts'
import { HEX, PORTS } from '#shared/assistant/plans/testing.ts'
import { PROJECT_UNDO_POLICY, type MutationIntent } from '#shared/assistant/plans/types.ts'
import { testEdge, testNode } from '#shared/canvas/testing.ts'
import type { CanvasDraft } from '#shared/canvas/types.ts'
import { type Benchmark, medianTime } from '#shared/kit/benchmark.ts'
import { buildAssistantCanvasContext } from './capture/canvas-binding.ts'
import { buildSafeCanvasSummary } from './capture/safe-summary.ts'
import { commitAuthorizedPlanDraft } from './changes/commit-plan.ts'
import { testCanvasHost } from './testing.ts'

const ROUNDS = 21
/**
 * Counts the untimed commits and is also the offset for the numbers of the timed ones.
 */
const LEDGER_LENGTH = 129
/** A longer task in the page is felt as a halt. */
const LONGEST_TASK_MS = 50

const undo = createAssistantCanvasMutationUndoV1(PORTS)

function largeCanvas(count: number): Partial<CanvasDraft> {
  const nodes = Array.from({ length: count }, (_, index) => {
    // Fifty nodes make a row: index 120 lands in column 20 of row 2, at x 18000 and y 1400.
    const place = { x: (index % 50) * 900, y: Math.floor(index / 50) * 700 }
    const text = `第 ${index} 场：${'雨夜的港口，'.repeat(20)}`
    // Indexes 0, 3, 6 and so on become images. Index 1 is a text, which both measurements rely on.
    return index % 3 === 0
      ? testNode('image', `node-${index}`, { ...place, data: { prompt: text } })
      : testNode('text', `node-${index}`, { ...place, data: { text } })
  })
  // `slice(1)` shifts the index by one, so `node-${index}` is the node before `id`: the first edge
  // joins node-0 and node-1. The result is one chain with an edge less than there are nodes.
  return { nodes, edges: nodes.slice(1).map(({ id }, index) => testEdge(`node-${index}`, id)) }
}

type Page = ReturnType<typeof testCanvasHost>

/** One text of the assistant, from the plan of the page to the draft that will be saved. */
function changeText(page: Page, round: number): void {
  const { draft, projection, runtime } = page.take()!
  const source = { draft, projection, snapshot: runtime, runtimeKey: 'runtime', workflowScopeKey: 'scope' }
  const expectedNode = draft.nodes[1]!
  // The round number makes the text differ each time, so a replacement is never an empty change.
  const operation = { type: 'text-replace', text: `第 ${round} 稿` }
  const target = { nodeId: expectedNode.id, expectedNode, queryNodeRef: 'ref', queryNodeDigest: HEX, operation }
  const plan = planPrivateNodeUpdate({ updates: [target], source })
  if (plan.status === 'rejected') throw new Error(plan.reason)
  const { actionTypes, afterDraft, beforeDraft, requiresConfirmation } = plan
  const changes = diffMutationObjects(beforeDraft, afterDraft)
  // All four ids carry the round, so two rounds share neither a transaction nor an execution key.
  const intent: MutationIntent = {
    actionId: `action-${round}`,
    executionKey: `key-${round}`,
    canvasTransactionId: `transaction-${round}`,
    undoTransactionId: `undo-${round}`,
    intentDigest: HEX,
    binding: { sceneRevision: projection.sceneRevision },
    actionTypes,
    changes,
    requiresConfirmation,
    undoPolicy: PROJECT_UNDO_POLICY,
    undoSnapshotDigest: undo.snapshotDigest(beforeDraft, afterDraft, changes),
    safeProjection: { summary: '已替换节点文字并保存。' },
  }
  const { status } = commitAuthorizedPlanDraft(page.host, plan, intent)
  // A refused commit would otherwise be timed as a fast one.
  if (status !== 'committed') throw new Error(status)
}

const benchmark: Benchmark = async () => {
  const large = testCanvasHost(largeCanvas(2000))
  const capture = await medianTime(ROUNDS, (round) => {
    // The edit is part of the measured time and ensures that the canvas differs from the one
    // captured in the round before.
    large.session.patchNodeContents(new Map([['node-1', { text: `第 ${round} 稿` }]]))
    return buildSafeCanvasSummary(buildAssistantCanvasContext(large.take()!))
  })
  const page = testCanvasHost(largeCanvas(1000))
  for (let round = 0; round < LEDGER_LENGTH; round += 1) changeText(page, round)
  // Starts numbering after the untimed rounds 0 to 128, so the ids stay distinct.
  const commit = await medianTime(ROUNDS, (round) => changeText(page, LEDGER_LENGTH + round))
  const limits = { baseline: LONGEST_TASK_MS, limit: 1 }
  return [
    { name: 'a canvas of 2,000 nodes for a message, after an edit', value: capture, ...limits },
    { name: 'a text changed by the assistant on 1,000 nodes, full ledger', value: commit, ...limits },
  ]
}

export default benchmark
