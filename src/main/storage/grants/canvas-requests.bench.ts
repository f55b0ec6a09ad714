/*
 * Measures the longest stretch for which loading, renaming or deleting a 20 MB canvas keeps the
 * event loop busy. It builds a temporary project, registers the storage and project requests on a
 * test bridge and sends them as a page would. Each round writes the canvas again and runs the
 * requests in a fixed order, and the worst hold of each request goes into the result.
 */
import { mkdirSync, mkdtempSync, realpathSync, rmSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setImmediate as nextTurn } from 'node:timers/promises'
import { wire } from '#desktop/browser/document-link.ts'
import { PROJECT_CHANNELS as CHANNELS } from '#shared/bridge/projects.ts'
import { CANVAS_STORAGE_CHANNELS } from '#shared/bridge/canvas-storage.ts'
import type { Benchmark } from '#shared/kit/benchmark.ts'
import { createTestBridge } from '#main/application/shell/testing/test-bridge.ts'
import { BUILT_WORKER_PATH, createCanvasWorker } from '../projects/canvases/canvas-worker.ts'
import { canvasOf20Megabytes, HOLD_BUDGET_MS, measure } from '../projects/canvases/save-measurement.ts'
import { updateProjectFile } from '../projects/metadata-folder.ts'
import { registerProjects } from '../projects/register.ts'
import { identityKeyForPath } from '../projects/roots/folder-identity.ts'
import { createSafePathGuard } from '../projects/roots/safe-path-guard.ts'
import { putFile } from '../projects/testing.ts'
import { registerCanvasStorage } from './register.ts'

const ROUNDS = 5
const FILE = 'a.kelpflow.json'

/** What a page asks of a large canvas besides saving it: for how long the main process can do nothing else. */
const benchmark: Benchmark = async () => {
  // The real path is used because the system's temporary folder can itself be a link.
  const base = realpathSync.native(mkdtempSync(join(tmpdir(), 'tessary-bench-')))
  const worker = createCanvasWorker({ workerPath: BUILT_WORKER_PATH })
  try {
    const [root, userDataPath] = [join(base, 'film'), join(base, 'user-data')]
    for (const folder of [root, userDataPath]) mkdirSync(folder)
    // Parsed once, outside the rounds, so that preparing the canvas is not part of a measured
    // hold.
    const canvas: unknown = JSON.parse(canvasOf20Megabytes().join(''))
    const guard = createSafePathGuard({ userDataPath, homePath: base })
    const { registrar, page } = createTestBridge()
    const storage = registerCanvasStorage({ registrar, ...guard })
    const recycle = (path: string) => rm(path, { recursive: true })
    registerProjects({
      registrar,
      host: { application: { folder: () => base }, dialogs: { openFolder: async () => root }, system: { recycle } },
      activeWindowForEvent: () => null,
      guard,
      storage: { ...storage, readPersonalCanvasId: () => '', personalParentPath: () => '' },
      worker,
      isPerformanceMode: false,
    })
    updateProjectFile(root)
    // The guard has to know the root before the first request, which names that folder by its
    // path.
    guard.addVerifiedProjectRoot(identityKeyForPath(root))

    async function load(): Promise<void> {
      const loaded = await page.request(CHANNELS.loadProjectCanvas, root, FILE, { prepareActivation: true })
      // The answer is encoded piece by piece with a turn of the loop after each, so a hold covers
      // single pieces and not their sum.
      for (const _piece of wire.encode(loaded)) await nextTurn()
      const activationId = loaded?.storageActivationId
      const activated = await page.request(CANVAS_STORAGE_CHANNELS.activate, { activationId })
      if (!activated.ok) throw new Error(activated.error)
      // Without the commit the switch stays open, and the load of the next round would be refused.
      await page.request(CANVAS_STORAGE_CHANNELS.commit, { switchId: activated.switchId })
    }
    // The order matters: the requests run as listed, and delete comes last because it removes the
    // file that the other two need.
    const requests = {
      load,
      rename: () =>
        page.request(CHANNELS.renameProjectCanvas, {
          folderPath: root,
          workflowFileName: FILE,
          workflowId: 'a',
          title: 'Rain',
        }),
      delete: () => page.request(CHANNELS.deleteProjectCanvas, root, FILE),
    }
    const holds = new Map(Object.keys(requests).map((name) => [name, 0]))
    for (let round = 0; round < ROUNDS; round += 1) {
      // Each round needs a new file, since the round before it ended with the delete.
      putFile(join(root, FILE), canvas)
      for (const [name, ask] of Object.entries(requests)) {
        let answer: unknown
        const { hold } = await measure(async () => void (answer = await ask()))
        // A failed load throws by itself, while the other two report failure in their answer. A
        // refused request must not count as a fast one.
        if (name !== 'load' && (answer as { ok: boolean }).ok !== true) throw new Error(`${name} failed.`)
        // Holds of 12, 30 and 18 ms in three rounds would leave 30.
        holds.set(name, Math.max(holds.get(name)!, hold))
      }
    }
    return [...holds].map(([name, value]) => ({
      name: `${name} of a 20 MB canvas: longest hold of the loop, against budget`,
      value,
      baseline: HOLD_BUDGET_MS,
      limit: 1,
    }))
  } finally {
    // The worker goes first, so that it is no longer at work when its folder is removed.
    worker.dispose()
    rmSync(base, { recursive: true })
  }
}

export default benchmark
