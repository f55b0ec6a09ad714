/*
 * Checks the capture against a real test session with one photo and two image nodes, one finished
 * and one failed. The first test compares whole rows strictly, so a leaked prompt or an extra key
 * with an undefined value would fail it. The table then breaks one condition for each row and
 * expects the matching error code.
 */
import { expect, it } from 'vitest'
import { testAsset, testDraft, testNode, testSession } from '#shared/canvas/testing.ts'
import { createSafeDiagnosticsCapture, type SafeCaptureNeeds } from './safe-capture.ts'

const generatedAsset = testAsset('asset', 'image', { asyncTaskId: 'task-1' })
const NODES = [
  testNode('material', 'photo'),
  testNode('image', 'done', {
    data: { prompt: '秘密', runStatus: 'done', runOutcomeCode: 'same-content', generatedAsset },
  }),
  testNode('image', 'failed', {
    data: {
      runStatus: 'error',
      runExecutionKey: 'attempt',
      runAsyncTaskId: 'task-2',
      runInputSignature: 'older',
      generatedAsset,
    },
  }),
]

/**
 * `change` is spread last, so what it returns replaces the working defaults. The padded `mountKey`
 * shows that keys are compared after trimming.
 */
function capture(
  change: (session: ReturnType<typeof testSession>['session']) => Partial<SafeCaptureNeeds>,
  boundary = 'boundary_1',
) {
  const { session, scene } = testSession({ nodes: NODES })
  const keys = {
    mountKey: ' mount ',
    scopeKey: 'project:one',
    getMountKey: () => 'mount',
    getScopeKey: () => 'project:one',
  }
  return createSafeDiagnosticsCapture({
    ...keys,
    flushDraft: session.flushDraft,
    getSnapshot: scene,
    ...change(session),
  })(boundary)
}

it('tells identifiers and run facts of image generations, and nothing else', () => {
  // The photo counts among the three nodes but gets no row. The failed node carries an old asset,
  // yet its row names 'task-2' and no `assetId`.
  const { imageNodes, ...counts } = capture(() => ({
    getPresentationExact: (id) => (id === 'done' ? true : undefined),
  }))
  expect(counts).toMatchObject({ mountKey: 'mount', nodeCount: 3, edgeCount: 0 })
  expect(imageNodes).toStrictEqual([
    {
      nodeId: 'done',
      assetId: 'asset',
      taskId: 'task-1',
      runStatus: 'success',
      runOutcomeCode: 'same-content',
      inputChanged: false,
      contentChanged: false,
      presentationExact: true,
    },
    { nodeId: 'failed', generationAttemptId: 'attempt', taskId: 'task-2', runStatus: 'error', inputChanged: true },
  ])
})

it.each<[string, ...Parameters<typeof capture>]>([
  ['BOUNDARY_INVALID', () => ({}), '1-boundary'],
  ['SCOPE_CHANGED', () => ({ getScopeKey: () => 'project:two' })],
  [
    'REVISION_CHANGED',
    (session) => ({
      // Commits an edit between the two readings of the revision, as a draft with unsaved input
      // might.
      flushDraft() {
        session.commitNodeEdit('done', { prompt: '新' })
        return session.flushDraft()
      },
    }),
  ],
  ['DRAFT_INCONSISTENT', () => ({ flushDraft: testDraft })],
  ['PRESENTATION_INVALID', () => ({ getPresentationExact: () => 'yes' })],
])('fails with %s', (reason, ...request) => {
  expect(() => capture(...request)).toThrow(`SAFE_DIAGNOSTICS_CAPTURE_${reason}`)
})
