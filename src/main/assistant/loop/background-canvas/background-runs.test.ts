/*
 * Checks that a run whose first capture of a surface fails is captured again when the background
 * runs are next read, and gives its surface back once on removal.
 */
import { expect, it, vi } from 'vitest'
import type { MessageEvent } from '#desktop/host.ts'
import { canvasScopeOf } from '../../store/thread-of-run.ts'
import { SCOPE } from '../run-methods/testing.ts'
import { createBackgroundRuns } from './background-runs.ts'
import type { CanvasExecutionSurface } from './types.ts'

it('lets a task go on behind another canvas although it began in the middle of a save', async () => {
  const release = vi.fn()
  const captureSurface = vi
    .fn()
    .mockRejectedValueOnce(new Error('the files disagree'))
    .mockResolvedValue({ canvasKey: 'key', release } as Partial<CanvasExecutionSurface>)
  const runs = createBackgroundRuns(captureSurface)
  const run = { scope: SCOPE, registryRevision: 'main-canvas-tools-v60', isActive: async () => true }
  await runs.add({ ...run, page: {} as MessageEvent })
  expect(await runs.readBackgroundRuns(canvasScopeOf(SCOPE))).toEqual([{ scope: SCOPE, canvasKey: 'key' }])
  expect(await runs.hasBackgroundRuns()).toBe(true)
  // One failed call from add and one that succeeds while the runs are read; hasBackgroundRuns
  // makes no third, as the run then has its surface.
  expect(captureSurface).toHaveBeenCalledTimes(2)
  runs.remove(SCOPE)
  expect([release.mock.calls.length, await runs.hasBackgroundRuns()]).toEqual([1, false])
})
