/*
 * Runs the real stage and shown canvases against a bridge that only records its calls, so each
 * test can compare the order of saves, grant steps and messages. The shared setup opens canvas
 * "a", marks it changed and empties the list, so what follows starts with a pending save. The
 * tests then switch, fetch again or leave, and check which canvas is still shown.
 */
import { beforeEach, expect, it, vi } from 'vitest'
import type { Result } from '#shared/bridge/channel.ts'
import { succeeded } from '../state/succeeded.ts'
import type { CanvasFileNeeds } from './canvas-file.ts'
import { createShownCanvas, type HandedCanvas } from './shown-canvas.ts'
import { createStage, type StageNeeds } from './stage.ts'

// Pending timers run only when a test advances them, so no delayed save slips into the expected
// steps.
beforeEach(() => void vi.useFakeTimers())

function handed(id: string, extra: Partial<HandedCanvas> = {}): HandedCanvas {
  const fileName = `${id}.kelpflow.json`
  return {
    identity: {
      storageKind: 'project',
      canvasId: id,
      rootPath: '/project',
      workflowId: id,
      workflowFileName: fileName,
    },
    payload: {
      version: 1,
      workflow: { id, title: id, fileName, updatedAt: 1 },
      draft: { nodes: [], edges: [], v2Canvas: {} },
    },
    storageActivationId: id,
    ...extra,
  }
}

/** A stage that shows canvas "a" with an unsaved change; `steps` lists what reached the main process since. */
async function stageWithUnsavedCanvas(refused = '') {
  const steps: string[] = []
  let refusing = ''
  // The name is compared when the call is made, so a refusal set after the setup still takes
  // effect.
  const step = (name: string) => async () => {
    steps.push(name)
    return { ok: name !== refusing, switchId: 'switch', error: '没有完成。' }
  }
  // The first letter of the file name tells whose save it was: "a.kelpflow.json" gives "save a".
  const saveProjectCanvas = async ({ workflowFileName }: { workflowFileName: string }) =>
    (await step(`save ${workflowFileName[0]}`)()).ok
  const stage = createStage({
    bridge: {
      activateCanvasStorageContext: step('activate'),
      commitCanvasStorageContext: step('commit'),
      finalizeManagedCanvasSwitch: step('finalize'),
      completeManagedCanvasSwitch: step('complete'),
      rollbackCanvasStorageContext: step('rollback'),
      keepCanvasOriginal: step('keep original'),
      // The stage expects a rejection here rather than an answer with ok false, so the refusal is
      // turned into one.
      leaveCanvas: async () => succeeded((await step('leave')()) as Result),
    } as unknown as StageNeeds['bridge'],
    toasts: { show: () => steps.push('tell'), during: (_text, work) => work },
    createCanvas: (canvas) =>
      createShownCanvas(canvas, {
        bridge: { saveProjectCanvas, holdsCanvasGrant: async () => true } as unknown as CanvasFileNeeds['bridge'],
        places: {} as CanvasFileNeeds['places'],
        onProjectCanvasSaved() {},
        onPersonalCanvasSaved() {},
      }),
    // The first canvas waits for its surface; with fake timers the time limit would not end that
    // wait.
    onEntered: (canvas) => canvas.registerSurface(Promise.resolve()),
  })
  await stage.enter('a', async () => handed('a'))
  const first = stage.getSnapshot().shown!
  first.autosave.markChanged()
  steps.length = 0
  // Set only now, so that opening "a" itself is not refused.
  refusing = refused
  return { stage, steps, first }
}

/**
 * With a receipt the switch is finalized instead of committed, and completed once the canvas is
 * shown.
 */
const AWAITED = { awaited: { transactionId: 't', primaryDigest: 'd' } }

// Only a failure after activation is rolled back: a refused "activate" has no switch to undo, a
// refused "commit" has.
it.each([
  { refused: '', next: handed('b'), shown: 'b', steps: ['save a', 'activate', 'commit'] },
  { refused: '', next: handed('b', AWAITED), shown: 'b', steps: ['save a', 'activate', 'finalize', 'complete'] },
  { refused: 'save a', next: handed('b'), shown: 'a', steps: ['save a', 'tell'] },
  { refused: 'activate', next: handed('b'), shown: 'a', steps: ['save a', 'activate', 'tell'] },
  { refused: 'commit', next: handed('b'), shown: 'a', steps: ['save a', 'activate', 'commit', 'rollback', 'tell'] },
])('switching with "$refused" refused shows $shown after $steps', async ({ refused, next, shown, steps: expected }) => {
  const { stage, steps } = await stageWithUnsavedCanvas(refused)
  await stage.enter('b', async () => next)
  expect(steps).toEqual(expected)
  expect(stage.getSnapshot()).toMatchObject({ shown: { identity: { canvasId: shown } }, entering: null })
})

it('saves what arrives while the next canvas is fetched, and never writes the left one under the new grant', async () => {
  const { stage, steps, first } = await stageWithUnsavedCanvas()
  await stage.enter('b', async () => {
    first.autosave.markChanged()
    return handed('b')
  })
  // The switch has retired this autosave, so the change is not written, neither on request nor
  // when the timers run.
  first.autosave.markChanged()
  expect(await first.autosave.save()).toBe(false)
  await vi.runAllTimersAsync()
  expect(steps).toEqual(['save a', 'save a', 'activate', 'commit'])
})

it('fetches the shown canvas again when it was changed while it was fetched from its new place', async () => {
  const { stage, steps, first } = await stageWithUnsavedCanvas()
  const results = ['result']
  await stage.enter('a', async () => {
    steps.push('fetch')
    // The list holds one entry, so only the first fetch meets a change. The second fetch is then
    // current and the switch goes on.
    if (results.pop()) first.autosave.markChanged()
    return handed('a')
  })
  expect(steps).toEqual(['save a', 'fetch', 'save a', 'fetch', 'activate', 'commit'])
})

it('stays on a canvas whose task does not let go of it', async () => {
  const { stage, steps } = await stageWithUnsavedCanvas('leave')
  expect(await stage.leave()).toBe(false)
  expect([steps, stage.getSnapshot().shown?.identity.canvasId]).toEqual([['save a', 'leave', 'tell'], 'a'])
})

it('keeps a canvas on the screen until work on it can go on without it, and opens the next one only then', async () => {
  const { stage, steps } = await stageWithUnsavedCanvas()
  stage.subscribe(() => steps.push(stage.getSnapshot().shown?.identity.canvasId ?? 'welcome'))
  // Not awaited, so that the call to enter arrives while leaving is under way and has to wait for
  // it.
  const left = stage.leave()
  await stage.enter('b', async () => handed('b'))
  expect(await left).toBe(true)
  // The first "a" comes from noting what is being entered; the last two "b" come from showing it
  // and from clearing that note.
  expect(steps).toEqual(['a', 'save a', 'leave', 'welcome', 'activate', 'commit', 'b', 'b'])
})
