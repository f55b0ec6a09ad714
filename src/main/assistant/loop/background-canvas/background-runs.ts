/*
 * Keeps the runs of this process by the digest of their scope and tries to get them a surface,
 * through which their canvas can be prepared for another page. A capture is tried when a run is
 * added, when a page shows its canvas and when the run is looked at by a reading, so a failed one
 * can be made up for later. Reading reports only runs that have a surface and still say that they
 * are active. Removing a run releases its surface.
 */
import { codedError } from '#shared/kit/errors.ts'
import { type CanvasScope, type RunScope, scopeDigest } from '#shared/kit/runtime-scopes.ts'
import type { MessageEvent } from '#desktop/host.ts'
import { harnessUsesBackgroundCanvas } from '../../records/registry/revisions.ts'
import { canvasScopeOf } from '../../store/thread-of-run.ts'
import type { BackgroundRun, MainCanvasApp, RunToolsInput } from '../canvas-tools/types.ts'
import type { CaptureSurface } from './execution-surface.ts'
import type { CanvasExecutionSurface } from './types.ts'

interface KnownRun extends Pick<RunToolsInput, 'scope' | 'registryRevision' | 'isActive' | 'page'> {
  surface?: CanvasExecutionSurface
}

export interface BackgroundRuns extends Pick<
  MainCanvasApp,
  'readBackgroundRuns' | 'hasBackgroundRuns' | 'prepareBackgroundSurface'
> {
  readonly add: (run: RunToolsInput) => Promise<void>
  readonly remove: (scope: RunScope) => void
  /** After a restart a run knows no page of its own: the next one that shows its canvas will do. */
  readonly shown: (page: MessageEvent, canvas: CanvasScope) => void
}

/** The runs of this process that can go on while nobody looks at their canvas. */
export function createBackgroundRuns(captureSurface: CaptureSurface): BackgroundRuns {
  const runs = new Map<string, KnownRun>()
  const shownPages = new Map<string, MessageEvent>()
  const canvasKeyOf = (scope: RunScope) => scopeDigest(canvasScopeOf(scope))

  /** Without a surface a run simply waits for its canvas to be shown. */
  async function capture(run: KnownRun): Promise<void> {
    // The page that showed the canvas last wins over the one the run began on, which may be gone
    // by now or, after a restart, was never there.
    const page = shownPages.get(canvasKeyOf(run.scope)) ?? run.page
    if (run.surface || !page || !harnessUsesBackgroundCanvas(run.registryRevision)) return
    const surface = await captureSurface(page, run.scope, run).catch(() => undefined)
    // Captures of one run can overlap, for example from add and shown. The first to finish is
    // kept; a later one, or one whose run was removed or replaced meanwhile, is released at once.
    if (surface && !run.surface && runs.get(scopeDigest(run.scope)) === run) run.surface = surface
    else surface?.release()
  }

  async function live(candidates: readonly KnownRun[]): Promise<readonly BackgroundRun[]> {
    const found: BackgroundRun[] = []
    for (const run of candidates) {
      // It may have begun in the middle of a save.
      await capture(run)
      const { isActive, scope, surface } = run
      // A run whose isActive rejects counts as inactive for this reading but stays in the map
      // until remove is called.
      if (surface && (await isActive().catch(() => false))) found.push({ scope, canvasKey: surface.canvasKey })
    }
    return found
  }

  return Object.freeze<BackgroundRuns>({
    async add({ scope, registryRevision, isActive, page }) {
      const run: KnownRun = { scope, registryRevision, isActive, page }
      runs.set(scopeDigest(scope), run)
      await capture(run)
    },
    remove(scope) {
      runs.get(scopeDigest(scope))?.surface?.release()
      runs.delete(scopeDigest(scope))
    },
    shown(page, canvas) {
      const key = scopeDigest(canvas)
      shownPages.set(key, page)
      for (const run of runs.values()) if (canvasKeyOf(run.scope) === key) void capture(run)
    },
    readBackgroundRuns: (canvas) =>
      live([...runs.values()].filter(({ scope }) => canvasKeyOf(scope) === scopeDigest(canvas))),
    hasBackgroundRuns: async () => (await live([...runs.values()])).length > 0,
    async prepareBackgroundSurface(scope, destination) {
      const surface = runs.get(scopeDigest(scope))?.surface
      if (!surface) throw codedError('CANVAS_EXECUTION_SURFACE_INACTIVE')
      return surface.prepare(destination)
    },
  })
}
