/*
 * Wires the canvas tools to storage, the run store and the pages. One broker, one readback owner
 * and one keeper of background runs are made at registration and shared by the runs, while
 * createRunTools enters a run's own tools in a map under the digest of its scope. The broker goes
 * through that map to get from a command back to its run, so it finds no source once the entry has
 * gone. Showing a canvas, retiring a page and saving before navigation go through the frozen
 * object that is returned.
 */
import type { DesktopSettings } from '#shared/settings/desktop-settings.ts'
import { codedError } from '#shared/kit/errors.ts'
import { orNull } from '#shared/kit/records.ts'
import { scopeDigest } from '#shared/kit/runtime-scopes.ts'
import type { Registrar } from '#main/platform/requests/trusted-ipc.ts'
import type { CanvasStorageRuntime } from '#main/storage/grants/runtime.ts'
import { allowsRecoveredFocus } from '../../records/presentation/recovered-focus.ts'
import type { ExecutionReference } from '../../records/runs/types.ts'
import type { OwnedRuntimeRouter } from '../../store/router-types.ts'
import { createBackgroundRuns } from '../background-canvas/background-runs.ts'
import {
  createHarnessCanvasExecutionSurfaceOwner,
  type SurfaceStorage,
} from '../background-canvas/execution-surface.ts'
import { createCanvasNavigationSave } from '../background-canvas/navigation-save.ts'
import { createHarnessGenerationDefaults } from '../generation/default-configuration.ts'
import type { GenerationApp } from '../generation/generation-app.ts'
import { createRunAccount } from '../generation/run-account.ts'
import { registerHarnessCanvasBroker } from './canvas-broker.ts'
import { createConfigurationReferences } from './configuration-references.ts'
import { type BuiltRunTools, createRunTools, type RunToolsNeeds } from './run-tools.ts'
import { createHarnessCanvasFileOwner } from './saved-canvas.ts'
import type { MainCanvasApp } from './types.ts'

export interface CanvasAppNeeds {
  readonly registrar: Registrar
  readonly runtimeStore: OwnedRuntimeRouter
  readonly storage: RunToolsNeeds['storage'] & SurfaceStorage & Pick<CanvasStorageRuntime, 'authority'>
  readonly guard: RunToolsNeeds['guard']
  readonly videoFrames: RunToolsNeeds['videoFrames']
  readonly generation: GenerationApp
  readonly readSettings: () => Pick<DesktopSettings, 'model' | 'cloud'>
  /** Lets the run store take a reference that was just proven. */
  readonly noteVerified: (reference: ExecutionReference) => void
}

/** Puts the canvas tools together: one broker for all pages, one set of tools for each run that somebody works on. */
export function registerHarnessCanvasApp(needs: CanvasAppNeeds): MainCanvasApp {
  const { registrar, runtimeStore, storage, guard, readSettings } = needs
  const runs = new Map<string, BuiltRunTools>()
  const captureReadback = createHarnessCanvasFileOwner(storage)
  const { projectRootAliases } = guard
  const holdsCanvas: MainCanvasApp['holdsCanvas'] = (sender, canvas) =>
    orNull(() => storage.resolveCurrentAssistantOwnedContext({ sender }, canvas)) !== null
  const backgroundRuns = createBackgroundRuns(
    createHarnessCanvasExecutionSurfaceOwner({ storage, captureReadback, projectRootAliases }),
  )
  const broker = registerHarnessCanvasBroker({
    registrar,
    hasSenderBinding: runtimeStore.hasSenderBinding,
    holdsCanvas,
    captureReadback,
    // A run that the store does not know gives false. The storage owner is captured before the
    // first wait and given back in the finally block, so a failing read does not keep it.
    async allowsRecoveredFocus(source, payload, recovery) {
      const { scope } = source
      const owner = runtimeStore.captureRunStorageOwner(scope)
      try {
        const run = await owner.run(() => runtimeStore.runStore.getRun({ scope }))
        return run !== null && allowsRecoveredFocus(source, run, payload, recovery)
      } finally {
        owner.release()
      }
    },
    // Looked up at the time of the call, because the broker exists before any run has been
    // entered.
    toolSourceOf(scope) {
      const run = runs.get(scopeDigest(scope))
      if (!run) throw codedError('HARNESS_CANVAS_BROKER_UNAVAILABLE')
      return run.sourceReader
    },
  })
  const account = createRunAccount({ runStore: runtimeStore.runStore, readSettings })
  const defaults = createHarnessGenerationDefaults({ readSettings, account })
  const references = createConfigurationReferences()
  const { actors } = broker
  const saves = createCanvasNavigationSave({
    registrar,
    // What the lookup returns is dropped, so a throw is the one way this check can object.
    validateCurrent: (page, canvas) => void storage.resolveCurrentAssistantOwnedContext(page, canvas),
  })

  return Object.freeze<MainCanvasApp>({
    async createRunTools(input) {
      const key = scopeDigest(input.scope)
      const run = createRunTools(
        { ...needs, broker, clock: Date.now, references, readDefaultConfiguration: defaults.read },
        input,
      )
      // Entered before the wait below, so the broker can already find this run while its
      // background entry is being added. A second set for the same scope takes the place of the
      // first.
      runs.set(key, run)
      await backgroundRuns.add(input)
      const release = () => {
        // An older set may be released after a newer one took its key. With sets A and then B
        // under one scope, A's release finds B in the map, leaves B and its background entry
        // alone, and frees just A's own tools.
        if (runs.get(key) === run) {
          runs.delete(key)
          backgroundRuns.remove(input.scope)
        }
        run.release()
      }
      // The new release has to follow the spread: it replaces the run's own, which does not touch
      // the map.
      return Object.freeze({ ...run, release })
    },
    holdsCanvas,
    readBackgroundRuns: backgroundRuns.readBackgroundRuns,
    hasBackgroundRuns: backgroundRuns.hasBackgroundRuns,
    prepareBackgroundSurface: backgroundRuns.prepareBackgroundSurface,
    attachVisible(page, canvas, bindingRevision) {
      actors.attach(page, canvas, bindingRevision)
      backgroundRuns.shown(page, canvas)
    },
    attachBackground: (page, canvas, bindingRevision) => actors.attach(page, canvas, bindingRevision, 'background'),
    retireSender: actors.retire,
    revokeSenderId: actors.revoke,
    bindBackgroundAcquirer: actors.bindBackgroundAcquirer,
    handoffOf: broker.handoffOf,
    withHandoff: broker.withHandoff,
    requestNavigationSave(page, canvas) {
      // The readback starts before the save is requested; the other way round, it could meet what
      // the page had just written.
      const readback = captureReadback(page, canvas)
      const { requestId, saved, settle } = saves.request(page, canvas)
      return Object.freeze({
        requestId,
        saved,
        settle,
        // Waits until the readback has settled, and gives null when the file turned out not to be
        // readable.
        async readOriginal() {
          await readback.settled()
          return readback.isReadable() ? readback.read() : null
        },
      })
    },
    dispose() {
      saves.dispose()
      broker.dispose()
    },
  })
}
