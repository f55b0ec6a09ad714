import type { DesktopSettings } from '#shared/settings/desktop-settings.ts'
import { codedError } from '#shared/kit/errors.ts'
import { scopeDigest } from '#shared/kit/runtime-scopes.ts'
import type { Registrar } from '#main/platform/requests/trusted-ipc.ts'
import type { CanvasStorageRuntime } from '#main/storage/grants/runtime.ts'
import type { ExecutionReference } from '../../records/runs/types.ts'
import type { OwnedRuntimeRouter } from '../../store/router-types.ts'
import { createHarnessGenerationDefaults } from '../generation/default-configuration.ts'
import type { GenerationApp } from '../generation/generation-app.ts'
import { createRunAccount } from '../generation/run-account.ts'
import { registerHarnessCanvasBroker } from './canvas-broker.ts'
import { createConfigurationReferences } from './configuration-references.ts'
import { type BuiltRunTools, createRunTools } from './run-tools.ts'
import type { ReadingStorage } from './reading/reading-tools.ts'
import { createHarnessCanvasFileOwner, type ReadbackStorage } from './saved-canvas.ts'
import type { MainCanvasApp } from './types.ts'

export interface CanvasAppNeeds {
  readonly registrar: Registrar
  readonly runtimeStore: OwnedRuntimeRouter
  readonly storage: ReadbackStorage & ReadingStorage & Pick<CanvasStorageRuntime, 'authority'>
  readonly generation: GenerationApp
  readonly readSettings: () => Pick<DesktopSettings, 'model' | 'cloud'>
  /** Lets the run store take a reference that was just proven. */
  readonly noteVerified: (reference: ExecutionReference) => void
}

/** Puts the canvas tools together: one broker for all pages, one set of tools for each run that somebody works on. */
export function registerHarnessCanvasApp(
  needs: CanvasAppNeeds,
): Pick<MainCanvasApp, 'createRunTools' | 'attachVisible' | 'dispose'> {
  const { registrar, runtimeStore, storage, generation, readSettings, noteVerified } = needs
  const runs = new Map<string, BuiltRunTools>()
  const broker = registerHarnessCanvasBroker({
    registrar,
    hasSenderBinding: runtimeStore.hasSenderBinding,
    captureReadback: createHarnessCanvasFileOwner(storage),
    isBeingWritten: (rootPath) => storage.authority.isBeingWritten(rootPath),
    toolSourceOf(scope) {
      const run = runs.get(scopeDigest(scope))
      if (!run) throw codedError('HARNESS_CANVAS_BROKER_UNAVAILABLE')
      return run.sourceReader
    },
  })
  const account = createRunAccount({ runStore: runtimeStore.runStore, readSettings })
  const defaults = createHarnessGenerationDefaults({ readSettings, account })
  const references = createConfigurationReferences()

  return Object.freeze({
    async createRunTools(input) {
      const key = scopeDigest(input.scope)
      const run = createRunTools(
        {
          runtimeStore,
          broker,
          storage,
          generation,
          clock: Date.now,
          references,
          readDefaultConfiguration: defaults.read,
          noteVerified,
        },
        input,
      )
      runs.set(key, run)
      const release = () => {
        if (runs.get(key) === run) runs.delete(key)
        run.release()
      }
      return Object.freeze({ ...run, release })
    },
    attachVisible: (page, canvas, bindingRevision) => broker.actors.attach(page, canvas, bindingRevision),
    dispose: broker.dispose,
  } satisfies Pick<MainCanvasApp, 'createRunTools' | 'attachVisible' | 'dispose'>)
}
