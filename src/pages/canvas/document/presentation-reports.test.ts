/*
 * Exercises both reporters through their public methods, with callbacks that record what would be
 * sent. The tracker tests hold the runtime report open by hand to check order and capacity; the
 * observer test draws a video at chosen offsets and lets the first reports fail to see the
 * retries.
 */
import { describe, expect, it } from 'vitest'
import { NODE_TYPES } from '#shared/canvas/constants.ts'
import { normalizeCanvasDraft } from '#shared/canvas/draft/canvas-draft.ts'
import { projectVideoPresentation } from '#shared/canvas/presentation/generation-presentations.ts'
import { sceneFromDraft } from '#shared/canvas/scene/adapter/from-draft.ts'
import { createPresentationConfirmationTracker } from './presentation-confirmation.ts'
import { createPresentationFrameObserver } from './presentation-frame-observer.ts'

describe('the confirmation tracker', () => {
  const applied = { attemptId: 'one', nodeId: 'n', presentationToken: 'token', sourceIdentity: 'source' }
  const ready = { kind: 'image-texture', status: 'ready', nodeId: 'n', sourceIdentity: 'source' }

  function setUp() {
    const state = { stages: [] as string[], isCurrent: true, failReport: () => {} }
    // The Promise constructor runs its function at once, so failReport is already the real
    // rejecting function when setUp returns.
    const runtimeReport = new Promise((_, reject) => (state.failReport = () => reject(new Error('lost'))))
    const tracker = createPresentationConfirmationTracker({
      maxPending: 1,
      isCurrentPresentation: () => state.isCurrent,
      reportPresentation(_, { stage }) {
        state.stages.push(stage)
        return runtimeReport
      },
    })
    return { state, tracker }
  }

  it.each([
    [true, ['runtime-applied', 'presentation-confirmed']],
    [false, ['runtime-applied']],
  ])('confirms once, after the runtime report, while the node still shows it (%s)', async (isCurrent, stages) => {
    const { state, tracker } = setUp()
    tracker.trackRuntimeApplied(applied)
    expect(tracker.handleTextureStatus(ready)).toEqual({ matched: true, queued: true })
    // The first event has settled the entry, so the same event no longer matches.
    expect(tracker.handleTextureStatus(ready).matched).toBe(false)
    // Gives a confirmation that did not wait a chance to show up before the stages are compared.
    await Promise.resolve()
    expect(state.stages).toEqual(['runtime-applied'])
    // Changed only after the event was matched, so this reaches the second check, the one made
    // after the runtime report.
    state.isCurrent = isCurrent
    // A lost runtime report must not hold back the confirmation.
    state.failReport()
    await tracker.flush()
    expect(state.stages).toEqual(stages)
  })

  it('refuses an outdated attempt, and a new one until there is room', () => {
    const { tracker } = setUp()
    tracker.beginAttempt('n', 'one')
    expect(tracker.isNodeAwaitingRuntime('n')).toBe(true)
    expect(tracker.trackRuntimeApplied({ ...applied, attemptId: 'older' })).toBe(false)
    expect(tracker.trackRuntimeApplied(applied)).toBe(true)
    const other = { ...applied, nodeId: 'm', attemptId: 'two' }
    // The single place is taken by an entry without a texture status, so nothing can be evicted.
    expect(tracker.trackRuntimeApplied(other)).toBe(false)
    // Settling the first entry makes it evictable, although its reports are still in flight.
    tracker.handleTextureStatus(ready)
    expect(tracker.trackRuntimeApplied(other)).toBe(true)
  })
})

it('observes a video when it is ready and when it comes on screen, with three tries, and asks for one frame', async () => {
  const generatedAsset = { path: '/v.mp4', generationAttemptId: 'a', asyncTaskId: 't', contentSha256: 'a'.repeat(64) }
  const scene = sceneFromDraft(
    normalizeCanvasDraft({ nodes: [{ id: 'v', type: NODE_TYPES.video, data: { generatedAsset } }] }),
  )
  const node = scene.nodesById.get('v')!
  const log: unknown[] = []
  let frames = 0
  const observer = createPresentationFrameObserver({
    snapshot: () => scene,
    scopeKey: 'k',
    // push returns the new length, so a report is ok only from the sixth log item on. Three
    // reports and two waits fill the first five, and all three attempts fail.
    report: async (_nodeId, _digest, stage) => ({ ok: log.push(stage) > 5 }),
    wait: async (milliseconds) => void log.push(milliseconds),
    requestFrame: () => void (frames += 1),
  })
  const drawAt = (x: number) => {
    const view = { x, y: 0, zoom: 0.5, width: 800, height: 600 }
    observer.frame(
      view,
      () => ['v'],
      () => node.frame,
    )
    return observer.flush()
  }
  // The node exists but shows another source, so the event is not taken.
  expect(observer.status({ nodeId: 'v', sourceIdentity: 'other', status: 'ready' })).toBe(false)
  const { sourceResultIdentity: sourceIdentity } = projectVideoPresentation(node)!
  const tellReady = () => observer.status({ nodeId: 'v', sourceIdentity, status: 'ready' })
  tellReady()
  // The offsets -240 and -239 stand on either side of the screen edge: the first draw logs no
  // frame stage, while one pixel further right the node counts as visible.
  await drawAt(-240)
  expect(log).toEqual(['media-source-ready', 500, 'media-source-ready', 1000, 'media-source-ready'])
  // The node is still waiting, so this neither repeats the ready report nor requests a frame.
  tellReady()
  await drawAt(-239)
  // The frame stage is issued by now, so the next draw adds nothing and the frame count stays 1.
  tellReady()
  await drawAt(0)
  expect([log.slice(5), frames]).toEqual([['media-render-frame'], 1])
})
