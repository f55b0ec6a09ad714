/*
 * Times opening, dragging, undoing, reading and prompt editing on large generated drafts. The
 * results for 5,000 nodes are set against fixed budgets, while two more set 20,000 nodes against
 * 1,000 and so show how the cost grows with size. The samples for one size share a session, so
 * edits pile up from one measure to the next.
 */
import { median, medianTime, type Benchmark } from '#shared/kit/benchmark.ts'
import { normalizeCanvasDraft } from '../draft/canvas-draft.ts'
import { withNodeFrames } from '../layout/node-frames.ts'
import { moveFrame } from '../layout/frames.ts'
import { testAsset, testDraft, testEdge, testNode } from '../testing.ts'
import type { CanvasDraft } from '../types.ts'
import { createDeltaCommand } from './commands.ts'
import { createCanvasSceneSession } from './session/scene-session.ts'

const ROUNDS = 400

/** Materials, texts and image nodes with a result, in turn, with as many links as nodes. */
function largeDraft(size: number): CanvasDraft {
  const nodes = Array.from({ length: size }, (_, index) => {
    // Nodes stand in rows of 100, 600 units apart: index 250 lands at x 30,000 and y 1,200.
    const [id, place] = [`n${index}`, { x: (index % 100) * 600, y: Math.floor(index / 100) * 600 }]
    if (index % 3 === 0) return testNode('material', id, place)
    if (index % 3 === 1) return testNode('text', id, { ...place, data: { text: '雨夜的街道。'.repeat(20) } })
    return testNode('image', id, { ...place, data: { prompt: id, generatedAsset: testAsset(id) } })
  })
  // Links end at image nodes, because the modulus is a multiple of 3 and the remainder stays 2.
  // For 5,000 nodes it is 4,998: index 0 links to n5, and index 4,995 wraps from 5,000 to n2.
  const edges = nodes.map(({ id }, index) =>
    testEdge(id, `n${((Math.floor(index / 3) + 1) * 3 + 2) % (size - (size % 3))}`),
  )
  return normalizeCanvasDraft(testDraft({ nodes, edges }))
}

/**
 * Milliseconds for one synchronous call; a returned promise would not be awaited.
 */
function timed(work: () => unknown): number {
  const start = performance.now()
  work()
  return performance.now() - start
}

function measureEdits(size: number) {
  const session = createCanvasSceneSession({ draft: largeDraft(size) })
  const { sceneStore, nextTransactionId } = session
  function drag(id: string): void {
    const scene = sceneStore.getSnapshot()
    // The frame is moved from where it is now, so dragging the same node again is still a real
    // change.
    const delta = {
      nodeUpserts: withNodeFrames(scene, [id], new Map([[id, moveFrame(scene.nodesById.get(id)!.frame, 8, 8)]])),
    }
    const command = createDeltaCommand({
      id,
      family: 'geometry',
      persistence: 'persistent-user',
      changedIds: [id],
      geometryChanged: true,
      delta,
    })
    sceneStore.dispatchTransaction({
      transactionId: nextTransactionId('drag'),
      baseRevision: scene.sceneRevision,
      source: 'user',
      commands: [command],
    })
  }
  const undo = () => sceneStore.undo({ transactionId: nextTransactionId('undo') })
  // Rounds step by three: round 0 takes n2, round 1 takes n5. The runs of 40 rounds end at n119
  // and so stay on image nodes, which have a prompt to edit.
  const sample = (measure: (id: string, round: number) => number, rounds = ROUNDS) =>
    median(Array.from({ length: rounds }, (_, round) => measure(`n${(round * 3 + 2) % size}`, round)))

  // The drag before an undo or a read is left out of the timing, as is the sync before that drag.
  // Typing is timed as the edit and the read together.
  return {
    drag: sample((id) => timed(() => drag(id))),
    undo: sample((id) => (drag(id), timed(undo))),
    read: sample((id) => (session.syncDraft(), drag(id), timed(session.readDraft)), 40),
    typing: sample(
      (id, round) => timed(() => (session.patchNodeContent(id, { prompt: `${round}` }), session.readDraft())),
      40,
    ),
  }
}

const benchmark: Benchmark = async () => {
  // Kept as text so that each load also pays for parsing and starts from fresh objects.
  const stored = JSON.stringify(largeDraft(5000))
  const load = await medianTime(5, () => createCanvasSceneSession({ draft: normalizeCanvasDraft(JSON.parse(stored)) }))
  const [medium, small, large] = [measureEdits(5000), measureEdits(1000), measureEdits(20_000)]
  const againstBudget = (name: string, value: number, baseline: number) => ({
    name: `5,000 nodes and links: ${name} / budget`,
    value,
    baseline,
    limit: 1,
  })
  return [
    againstBudget('parse, normalise and open', load, 300),
    againstBudget('one drag transaction', medium.drag, 2),
    againstBudget('undo', medium.undo, 5),
    againstBudget('readDraft after a drag', medium.read, 10),
    againstBudget('prompt edit, sync and readDraft', medium.typing, 10),
    { name: 'drag transaction at 20,000 nodes / at 1,000', value: large.drag, baseline: small.drag, limit: 2 },
    { name: 'undo at 20,000 nodes / at 1,000', value: large.undo, baseline: small.undo, limit: 2 },
  ]
}

export default benchmark
