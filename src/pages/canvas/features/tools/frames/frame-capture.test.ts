/*
 * Runs the controller on a real scene session with one video clip, while a small client plays the
 * main process and keeps the operations in a map. `steps` records messages, saves and camera moves
 * in one list, so the tests can check their order across all three. Failures are staged through
 * `world`: queued answers for the saves, a switch for the current canvas, and a hook that runs in
 * the middle of an extraction.
 */
import { expect, it } from 'vitest'
import type { FrameAnswer, FrameCommand, LocalFrameOperation } from '#shared/bridge/video-frames.ts'
import { NODE_TYPES } from '#shared/canvas/constants.ts'
import { FRAME_RESULT_SCHEMA } from '#shared/canvas/derived/frame-result.ts'
import { selectOriginalVideo } from '#shared/canvas/derived/media-source.ts'
import { normalizeCanvasDraft } from '#shared/canvas/draft/canvas-draft.ts'
import { createCanvasSceneSession } from '#shared/canvas/scene/session/scene-session.ts'
import { createVideoFrameCaptureController } from './frame-capture-controller.ts'

const CLIP = { id: 'clip', type: NODE_TYPES.material, data: { kind: 'video', filePath: '/canvas/clip.mp4' } }
const DIGEST = 'a'.repeat(64)

/**
 * `source` goes into both the operation and its result, so the two agree on the node, the
 * selection and the digest. The file is named after the operation, which keeps the results of two
 * operations apart.
 */
function materialized(operationId: string, paused = false): LocalFrameOperation {
  const source = { operationId, sourceNodeId: 'clip', sourceSelection: selectOriginalVideo(CLIP), sourceSha256: DIGEST }
  const file = { width: 8, height: 6, sizeBytes: 90, contentSha256: DIGEST, filePath: `/canvas/${operationId}.png` }
  const frames = [{ kind: 'first', capturedAtSeconds: 0, durationSeconds: 5, ...file }] as const
  return {
    ...source,
    schema: 'local-frame-operation-v2',
    revision: 3,
    target: { storageIdentity: '1:2', storageKind: 'project', canvasId: 'a', workflowFileName: 'a' },
    mode: 'first',
    startedAt: 1,
    state: 'materialized',
    result: { ...source, schema: FRAME_RESULT_SCHEMA, completedAt: 2, frames },
    savedDigest: null,
    paused,
  }
}

/** `steps` notes what left the controller, in order; `during` runs while the main process extracts. */
function setUp(...known: LocalFrameOperation[]) {
  const session = createCanvasSceneSession({ draft: normalizeCanvasDraft({ nodes: [CLIP] }) })
  const records = new Map(known.map((record) => [record.operationId, record]))
  const steps: string[] = []
  const world = { isCurrent: true, saves: [] as boolean[], during: (): unknown => undefined }

  async function client(command: FrameCommand): Promise<FrameAnswer> {
    // Answered before anything is noted, so refreshing the list does not show up in `steps`.
    if (command.action === 'list') return { ok: true, operations: [...records.values()] }
    const { action, operationId } = command
    steps.push(action)
    const operation = materialized(operationId, action === 'pause')
    // Stored before `during` runs. In the other order a pause sent from there would be overwritten
    // by the unpaused record of 'start'.
    records.set(operationId, action === 'commit' ? { ...operation, state: 'committed' } : operation)
    if (action === 'start') await world.during()
    return { ok: true, operation }
  }

  const controller = createVideoFrameCaptureController({
    session,
    scopeKey: 'scope',
    getClient: () => client,
    isCurrent: () => world.isCurrent,
    canEditNode: () => true,
    // The number is the count of nodes at the time of saving: 'save 1' is the clip alone, 'save 2'
    // the clip and its frame. Once `saves` is used up, saving succeeds.
    persist: async () => (steps.push(`save ${session.flushDraft().nodes.length}`), world.saves.shift() ?? true),
    getTitle: () => '短片',
    getInteractionRevision: () => 0,
    untilGestureEnds: async () => {},
    onSceneChange() {},
    onActivity() {},
    focus: () => steps.push('focus'),
  })
  return { controller, steps, world }
}

it('saves the source, extracts, shows and saves the picture, and only then commits', async () => {
  const { controller, steps, world } = setUp()
  world.during = async () => {
    expect(controller.getSnapshot().busyNodeId).toBe('clip')
    // Refused at once because a turn is running; `steps` below holds a single 'start'.
    await controller.extract('clip', 'last')
  }
  await controller.extract('clip', 'first')
  expect(steps).toEqual(['save 1', 'start', 'focus', 'save 2', 'commit'])
  expect(controller.getSnapshot()).toEqual({ busyNodeId: null, pending: [], errorNodeId: null, error: '' })
})

it('keeps a result pending when its save fails, and takes it back without a second node', async () => {
  const { controller, steps, world } = setUp()
  // The first save, before the extraction, succeeds; the second, with the picture placed, fails.
  world.saves = [true, false]
  await controller.extract('clip', 'first')
  expect(controller.getSnapshot()).toMatchObject({ errorNodeId: 'clip', pending: [{ sourceNodeId: 'clip' }] })
  await controller.recoverNode('clip')
  // Index 3 is the failed save. The one after 'resume' still counts 2 nodes, so the picture was
  // not added again.
  expect(steps.slice(3)).toEqual(['save 2', 'resume', 'focus', 'save 2', 'commit'])
  expect(controller.getSnapshot()).toMatchObject({ error: '', pending: [] })
})

it('changes nothing after a stop, or on a canvas that has been left', async () => {
  const stopped = setUp()
  stopped.world.during = stopped.controller.stop
  const left = setUp()
  // The extraction itself still ends well; only the canvas is no longer the current one when its
  // answer arrives.
  left.world.during = () => (left.world.isCurrent = false)
  for (const { controller } of [stopped, left]) await controller.extract('clip', 'first')
  expect(stopped.steps).toEqual(['save 1', 'start', 'pause'])
  expect(stopped.controller.getSnapshot()).toMatchObject({ error: '', pending: [{ paused: true }] })
  // No 'save 2' and no 'commit': the picture was not placed, and the operation was left open.
  expect(left.steps).toEqual(['save 1', 'start'])
})

it('finishes interrupted work on opening without moving the camera, and leaves stopped work to the user', async () => {
  const { controller, steps } = setUp(materialized('stopped', true), materialized('interrupted'))
  await controller.recoverPending()
  // There is no 'focus', as nobody asked for this just now, and 'recover' appears once, for the
  // operation that was not paused.
  expect(steps).toEqual(['recover', 'save 2', 'commit'])
  expect(controller.getSnapshot().pending).toMatchObject([{ operationId: 'stopped' }])
})
