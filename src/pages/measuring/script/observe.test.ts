/*
 * Runs the frame observer and the real input sender against a hand-built canvas, with node events
 * fired straight into a hook hub. The first test owns the clock: a frame passes only when it calls
 * for one, so the lengths and stall counts can be reckoned by hand. The second holds the timeline
 * still and lets a pretend main process decide from which send on the viewport moves, which
 * exercises the retry and the summing over attempts.
 */
import { expect, it, vi } from 'vitest'
import { NODE_TYPES } from '#shared/canvas/constants.ts'
import type { SceneSnapshot } from '#shared/canvas/scene/types.ts'
import { createStore, type Store } from '#shared/kit/store.ts'
import { defer } from '#shared/kit/waiting.ts'
import { createHookHub } from '#shared/measuring/hook-hub.ts'
import type { InputSegmentRequest } from '#shared/measuring/spatial-evidence.ts'
import { testViewport } from '#pages/canvas/testing.ts'
import type { MeasuredCanvas } from '../measured-canvas.ts'
import { createObserver } from './observe.ts'
import { sendRealInput } from './real-input.ts'

/** Frames come when the test says so, each after so many milliseconds. */
function driveFrames() {
  const waiting = new Map<number, FrameRequestCallback>()
  let [now, requests] = [1000, 0]
  vi.stubGlobal('requestAnimationFrame', (callback: FrameRequestCallback) => {
    waiting.set((requests += 1), callback)
    return requests
  })
  vi.stubGlobal('cancelAnimationFrame', (request: number) => waiting.delete(request))
  vi.spyOn(document, 'timeline', 'get').mockImplementation(() => ({ currentTime: now }) as DocumentTimeline)
  return async (length: number) => {
    now += length
    // Taken out before any of them runs, so a callback that asks again waits for the next call. A
    // walk over the live map would reach the new entry as well and might never end.
    const due = [...waiting.values()]
    waiting.clear()
    for (const callback of due) callback(now)
    await Promise.resolve()
  }
}

function shownCanvas(hub: ReturnType<typeof createHookHub>) {
  const text = { id: 'a', definitionId: NODE_TYPES.text, content: { kind: 'text' } }
  // The scene knows the node `a` alone; an id such as `removed` is not found and counts as
  // `other`.
  const scene = { viewport: testViewport(), interaction: { kind: 'idle' }, nodesById: new Map([['a', text]]) }
  const sceneStore = createStore(scene)
  const media = {
    idleLease: { isHeldBack: () => false },
    sessionStore: { getResidencyState: () => ({ playingSessionKeys: new Set() }) },
  }
  const workspace = {
    sceneStore,
    media,
    engine: createStore(null),
    openEditors: createStore({ table: '' }),
    getController: () => null,
    focusCanvas() {},
    camera: { measureFreeRegion: () => ({ visibleRect: { x: 0, y: 0, width: 1, height: 1 } }) },
  }
  const canvas = {
    context: { request: {} },
    root: document.createElement('div'),
    listen: hub.listen,
    getCommits: () => ({ workspace: 0 }),
    mountedNodeIds: new Set(['a']),
    session: { sceneStore },
    workspace,
  }
  return canvas as unknown as MeasuredCanvas
}

/**
 * A timer comes after the promise steps already queued, so `during` has got as far as asking for
 * its last frame when this resolves.
 */
const settled = () => new Promise((resolve) => setTimeout(resolve))

it('tells how long each frame took, and of a slow one what the canvas did in it', async () => {
  const frame = driveFrames()
  const hub = createHookHub()
  const act = defer()
  const { during, read } = createObserver(shownCanvas(hub))
  const first = during(() => {
    // Both fall into the frame that began at 1000 and ends at 1120, so both belong to the one of
    // 120 ms.
    hub.hooks.onNodeDisplay('paint', 'a')
    hub.hooks.onNodeDisplay('evict', 'removed')
    return act.promise
  })
  await frame(120)
  // This frame begins at 1120 and takes 16 ms, so the paint is in the totals but in no slow frame.
  hub.hooks.onNodeDisplay('paint', 'a')
  await frame(16)
  act.resolve()
  await settled()
  await frame(16)
  await first
  // Between two turns nothing is measured.
  hub.hooks.onNodeDisplay('paint', 'a')
  await frame(900)
  const second = during(async () => hub.hooks.onNodeDisplay('build', 'a'))
  await settled()
  await frame(70)
  await second

  const { metric, diagnostics, slowFrameAttributions } = read()
  // The lengths are 120, 16, 16 and 70: two above 50, one above 100. The 900 ms and the paint
  // between the turns are missing.
  expect(metric).toMatchObject({
    frameCount: 4,
    nodeRenders: 2,
    frames: { p50Ms: 16, p95Ms: 120, maxMs: 120, stalls: { over50Ms: 2, over100Ms: 1, over500Ms: 0 } },
  })
  expect(diagnostics.nodeRenderKinds.textNode).toBe(2)
  expect(slowFrameAttributions).toMatchObject([
    { frameMs: 120, diagnostics: { nodeRenderKinds: { textNode: 1 }, residentUnmountKinds: { other: 1 } } },
    { frameMs: 70, diagnostics: { residentMountKinds: { textNode: 1 } } },
  ])
})

it('sends real input again when nothing of it was drawn, and keeps the figures of both times', async () => {
  vi.spyOn(document, 'timeline', 'get').mockImplementation(() => ({ currentTime: 0 }) as DocumentTimeline)
  const hub = createHookHub()
  const canvas = shownCanvas(hub)
  const store = canvas.session.sceneStore as unknown as Store<SceneSnapshot>
  const sent: string[] = []
  const main = {
    async runCanvasPerformanceInputSegment({ inputStage }: InputSegmentRequest) {
      sent.push(inputStage)
      hub.hooks.onNodeDisplay('paint', 'a')
      const { viewport, ...scene } = store.getSnapshot()
      // Sends 1 and 2 leave the viewport alone, so the first attempt does not count; sends 3 and 4
      // set x to 3 and 4, and both stages have moved.
      if (sent.length > 2) store.set({ ...scene, viewport: { ...viewport, x: sent.length } })
      return { stage: inputStage, interStageGapMs: sent.length }
    },
  }
  const { evidence, segments } = await sendRealInput({ ...canvas, main } as unknown as MeasuredCanvas)
  expect(sent).toEqual(['pan', 'zoom', 'pan', 'zoom'])
  expect(evidence).toMatchObject({ realInputViewportChanged: true, realInputDispatch: { interStageGapMs: 4 } })
  // One paint for each send and two sends for each stage: the observers outlive an attempt.
  expect(segments).toMatchObject([
    { segment: 'pan', nodeRenders: 2 },
    { segment: 'zoom', nodeRenders: 2 },
  ])
})
