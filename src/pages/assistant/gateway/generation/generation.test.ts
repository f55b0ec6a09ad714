/*
 * Plays whole assistant runs against a real test session and compares the resulting draft with
 * what the outcome facade expects. `openRun` builds the canvas, the plan, the result and the
 * expectation from the same values, and returns short calls for each phase. `openPlayer` adds a
 * video controller on the same session, which settles the pending video that an install waits for.
 * Time is faked, so waits end only by a canvas change or when a test moves the clock.
 */
import { beforeEach, describe, expect, it, vi } from 'vitest'
import { materializedOutcomeDigest } from '#shared/assistant/generation/delivery.ts'
import type { AssistantRunResult } from '#shared/assistant/generation/types.ts'
import { outcomeFacade } from '#shared/assistant/facades/outcome.ts'
import type { GenerationActionPlan } from '#shared/assistant/facades/types.ts'
import type { CanvasSceneSession } from '#shared/canvas/scene/session/scene-session.ts'
import { testAsset, testEdge, testNode, testSession } from '#shared/canvas/testing.ts'
import type { CanvasDraft, GenerationNodeData, MediaKind, ResultPolicy } from '#shared/canvas/types.ts'
import { readCanvasV3GenerationInputSignatureFromSaved } from '#shared/generation/requests/from-saved.ts'
import { generationNode } from '#shared/generation/requests/testing.ts'
import type { NodeControllerNeeds } from '#pages/canvas/features/generation/controllers/node-controller.ts'
import { createVideoNodeController } from '#pages/canvas/features/generation/controllers/video-controller.ts'
import { createGenerationDeliveryRunner } from './delivery-runner.ts'

beforeEach(() => void vi.useFakeTimers())

/**
 * As long as a SHA-256 digest in hex; it serves as both the plan digest and the content hash of
 * the made asset.
 */
const HEX = 'a'.repeat(64)
const identity = { executionRequestId: 'request', generationAttemptId: 'attempt' }

/** A canvas with one node to generate into, and the main process's records about its run. */
function openRun(kind: MediaKind, resultPolicy?: ResultPolicy, fields: Partial<CanvasDraft> = {}) {
  const node = generationNode('n', kind, { modelId: 'model', specId: 'spec', prompt: '山' })
  const { session } = testSession({ nodes: [node], ...fields })
  // A detached copy from before the reserve. The input signature and the expectation are built on
  // it, so later changes to the live draft must not reach it.
  const originalDraft = JSON.parse(JSON.stringify(session.readDraft())) as CanvasDraft
  const inputSignature = readCanvasV3GenerationInputSignatureFromSaved(originalDraft, 'n')
  const generationCommitBinding = {
    inputSignature,
    nodeId: 'n',
    nodeType: kind,
    workflowScopeKey: 'scope',
    resultPolicy,
  }
  // The plan places the node where it already stands.
  const { x, y } = session.readDraft().nodes[0]!.position
  const actionPlan: GenerationActionPlan = {
    primitiveIntent: {
      inputSignature,
      workflowScopeKey: 'scope',
      generationPlan: {
        planDigest: HEX,
        nodeId: 'n',
        kind,
        executionIdentity: identity,
        request: { generationCommitBinding },
        workflowPlacement: { schema: 'assistant-workflow-placement-v1', x, y },
      },
    },
  }
  const reservation = outcomeFacade.canvasV3GenerationReservationFromPlanV2(actionPlan, 7)
  const head = { reservation, generationPlanDigest: HEX }
  const isText = resultPolicy === 'text-result-v1'
  // Spreading `false` adds nothing, so the optional keys are absent rather than undefined. The
  // text output has a space before and a newline after it, so the text case would show an install
  // and an expectation that treat the ends differently.
  const result: AssistantRunResult = {
    ok: true,
    taskId: 'task',
    executionIdentity: identity,
    assets: isText ? [] : [testAsset('made', kind, { contentSha256: HEX })],
    output: isText ? ' 你好\n' : '',
    completedAt: 9,
    ...(kind === 'image' && { generationPresentationToken: 'report' }),
    ...(resultPolicy && { generationResultPolicy: resultPolicy }),
  }
  // Computed from the same plan digest, task id and result that `install` later sends; changing
  // one of them alone would break the match.
  const outcomeDigest = materializedOutcomeDigest(HEX, 'task', result)
  const outcome = { originalDraft, actionPlan, result, taskId: 'task', outcomeDigest }
  const expected = outcomeFacade.buildCanvasV3AssistantGenerationSavedExpectationV2(outcome)
  // Both callbacks write into this one list, so a test can check their order as well as their
  // content.
  const reports: unknown[] = []
  const runner = createGenerationDeliveryRunner({
    bridge: session,
    flushCurrentDraft: () => {},
    workflowScopeKey: 'scope',
    onImageAttempt: (...attempt) => reports.push(attempt),
    onImageRuntimeApplied: (applied) => reports.push(applied),
  })
  // Goes through JSON, so the facade checks a plain copy as it would be after saving, not the live
  // draft.
  const saved = () => JSON.parse(JSON.stringify(session.readDraft())) as CanvasDraft
  return {
    session,
    runner,
    reports,
    reservation,
    reserve: () => runner.run({ ...head, phase: 'reserve' }),
    install: () => runner.run({ ...head, phase: 'install', taskId: 'task', result, outcomeDigest, expected }),
    release: (failureMessage?: string) =>
      runner.run({ ...head, phase: 'release', terminal: 'failed-terminal', ...(failureMessage && { failureMessage }) }),
    isReserved: () => outcomeFacade.verifyCanvasV3AssistantGenerationReservedSavedV2({ draft: saved(), actionPlan }),
    isInstalled: () => outcomeFacade.verifyCanvasV3AssistantGenerationSavedOutcomeV2({ draft: saved(), expected }),
    data: () => session.readDraft().nodes.find(({ id }) => id === 'n')!.data as GenerationNodeData,
  }
}

function openPlayer(session: CanvasSceneSession) {
  // Holds only the members these tests need. The cast hides the rest from the type check, so a
  // controller method that reaches for another one finds undefined.
  const needs: Partial<NodeControllerNeeds> = {
    session,
    bridge: { onNodeExecutionProgress: () => () => {} } as unknown as NodeControllerNeeds['bridge'],
    isCanvasShown: () => true,
    getModels: () => [],
    getWorkflowTitle: () => '',
    persist: async () => true,
  }
  return createVideoNodeController(needs as NodeControllerNeeds)
}

describe('a paid run of the assistant', () => {
  it.each<[MediaKind, ResultPolicy?]>([
    ['image'],
    ['audio'],
    ['audio', 'media-result-v1'],
    ['audio', 'text-result-v1'],
  ])('holds its %s node, and leaves there just what the main process looks for (%s)', async (kind, policy) => {
    const run = openRun(kind, policy)
    // Array elements are evaluated from left to right, so `isReserved` reads the draft after the
    // reserve has ended.
    expect([await run.reserve(), run.isReserved()]).toEqual(['reserved', true])
    // The first task id binds the node: the same reservation with another task is refused. The
    // pause then sets the status to `error`, and the install below still has to succeed.
    expect(run.runner.acceptTask({ reservation: run.reservation, taskId: 'task' })).toBe(true)
    expect(run.runner.acceptTask({ reservation: run.reservation, taskId: 'other' })).toBe(false)
    expect([run.runner.pauseTask(run.reservation), run.data().runStatus]).toEqual([true, 'error'])

    expect([await run.install(), run.isInstalled(), run.isReserved()]).toEqual(['installed', true, false])
    // Taken after the first install. The second one must answer `installed` again without raising
    // the revision, which shows that a repeated delivery changes nothing.
    const { sceneRevision } = run.session.sceneStore.getSnapshot()
    expect([await run.install(), run.session.sceneStore.getSnapshot().sceneRevision]).toEqual([
      'installed',
      sceneRevision,
    ])
    // The key itself must be gone; a `runOwner` set to undefined would fail here.
    expect(run.data()).not.toHaveProperty('runOwner')
    const applied = { nodeId: 'n', attemptId: 'attempt', presentationToken: 'report', contentChanged: true }
    // Exactly two entries for an image, although the install ran twice: the attempt from the
    // reserve, then one applied report. Other kinds report nothing.
    expect(run.reports).toEqual(kind === 'image' ? [['n', 'attempt'], expect.objectContaining(applied)] : [])
  })

  it('ends for a video once it plays, also after the player has noted its size', async () => {
    const run = openRun('video', 'media-result-v1')
    const player = openPlayer(run.session)
    await run.reserve()
    // Not awaited: the promise stays open until the player below has promoted the video.
    const installing = run.install()
    // Lets pending work run without moving the clock, so the 20 second install limit stays far
    // off.
    await vi.advanceTimersByTimeAsync(0)
    const pending = () => (run.data() as { pendingGeneratedArtifact?: { token: string } }).pendingGeneratedArtifact
    // The token joins the attempt id and `completedAt`: `attempt` and 9 give `attempt:9`. While
    // the video is pending, the saved outcome must not yet count as installed.
    expect([pending()?.token, run.isInstalled()]).toEqual(['attempt:9', false])
    player.recordVideoIntrinsicSize('n', '/media/made.mp4', 640, 360)
    expect(player.promotePendingVideo('n', 'attempt:9')).toBe(true)
    // Noted again after the promotion, so the expectation must still match a node that carries the
    // measured size.
    player.recordVideoIntrinsicSize('n', '/media/made.mp4', 640, 360)
    expect([await installing, run.isInstalled()]).toEqual(['installed', true])
  })

  it('keeps a node whose video does not play until the main process lets it go', async () => {
    const run = openRun('video')
    const player = openPlayer(run.session)
    await run.reserve()
    const installing = run.install()
    await vi.advanceTimersByTimeAsync(0)
    player.rejectPendingVideo('n', 'attempt:9')
    // The failed preview ends the wait at once, without the time limit, yet the assistant still
    // owns the node.
    expect([await installing, run.data().runOwner]).toEqual(['recovery-required', 'assistant'])
    // The cleaning refuses this message, so the delivery throws before the node is looked at. The
    // valid release after it still finds an owner to remove, and the third call meets a node
    // without one.
    await expect(run.release('forged')).rejects.toThrow('ASSISTANT_GENERATION_DELIVERY_INVALID')
    expect([await run.release(), run.data().runOwner, await run.release()]).toEqual(['released', undefined, 'released'])
  })

  it('leaves a node alone that the user has changed, or that another run holds', async () => {
    const changed = openRun('image')
    // The reservation carries the signature of the old prompt, so the changed node no longer fits
    // it.
    changed.session.patchNodeContent('n', { prompt: '海' })
    expect(await changed.reserve()).toBe('rejected')

    const replaced = openRun('image')
    await replaced.reserve()
    // The user's own asset arrives between reserve and install; the install must be refused and
    // leave `mine` in place.
    replaced.session.patchNodeContent('n', { generatedAsset: testAsset('mine') })
    expect([await replaced.install(), replaced.data().generatedAsset?.id]).toEqual(['rejected', 'mine'])

    const busy = openRun('image')
    // Another run's key on a running node blocks the reserve, although the inputs are unchanged.
    busy.session.patchNodeContent('n', { runStatus: 'running', runExecutionKey: 'manual-v2-1' })
    expect(await busy.reserve()).toBe('rejected')
  })

  it('moves a node that its result makes too large for its place, and nothing else', async () => {
    const node = generationNode('n', 'image', { modelId: 'model', specId: 'spec', prompt: '山' })
    const source = testNode('text', 'source', { x: -430 })
    const run = openRun('image', undefined, { nodes: [node, source], edges: [testEdge('source', 'n')] })
    await run.reserve()
    expect(await run.install()).toBe('installed')
    // Relies on the draft keeping the order in which the nodes were given: the generated node
    // first, its source second.
    const [moved, fixed] = run.session.readDraft().nodes
    expect(moved!.position).not.toEqual(node.position)
    expect(fixed!.position).toEqual(source.position)
  })
})

it('waits for the end of a gesture, but not for ever', async () => {
  const { runner, session } = openRun('image')
  const gesture = { gestureId: 'drag', changedIds: ['n'] }
  expect(await runner.waitForIdle()).toEqual({ ready: true, waited: false })
  session.sceneStore.beginGesture(gesture)
  // One wait and 15 others fill all 16 places, so the next call is refused at once. It can be
  // awaited directly, as the clock stands still and a real wait would hang.
  const [short, others] = [runner.waitForIdle(), Array.from({ length: 15 }, () => runner.waitForIdle())]
  expect(await runner.waitForIdle()).toEqual({ ready: false, waited: true })
  session.sceneStore.cancelGesture('drag')
  // Longer than one 25 ms poll, so every open wait has looked again since the gesture was
  // cancelled.
  await vi.advanceTimersByTimeAsync(30)
  expect([await short, (await Promise.all(others)).length]).toEqual([{ ready: true, waited: true }, 15])
  session.sceneStore.beginGesture(gesture)
  const long = runner.waitForIdle()
  // Just past the limit of 8000 ms while the gesture is still active.
  await vi.advanceTimersByTimeAsync(8001)
  expect(await long).toEqual({ ready: false, waited: true })
})
