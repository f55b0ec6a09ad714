/*
 * Joins the lease broker, the lease files, the recovery routines and the leased-run runtime over
 * one set of needs and returns their combined interface. Broker and recovery share the same pair
 * of save functions, so a result is written the same way whichever of them finishes it. The only
 * state kept here is the access to personal canvases, which is bound later. It has to be bound
 * before a reconciliation that should cover those canvases, because until then they are left out
 * and a save to one answers recovery-required.
 */
import { join } from 'node:path'
import { setImmediate as nextTurn } from 'node:timers/promises'
import { behindStoreCalls } from '#main/platform/files/file-gate.ts'
import type { CanvasStorageRuntime } from '#main/storage/grants/runtime.ts'
import type { Sender } from '#main/storage/grants/types.ts'
import { saveProjectWorkflowPayload } from '#main/storage/projects/canvases/canvas-save.ts'
import type { SafePathGuard } from '#main/storage/projects/roots/safe-path-guard.ts'
import type { WithoutHiddenPage } from '#main/storage/projects/storage-needs.ts'
import { createBrokerHooks } from './broker/broker-hooks.ts'
import { createGenerationResultCommitBroker } from './broker/commit-broker.ts'
import { createLeaseFiles, underRootGate } from './broker/lease-files.ts'
import type { BrokerNeeds } from './broker/types.ts'
import type { DeliveryDiagnostics } from './diagnostics.ts'
import { reconcileGenerationRoot, type RecoveryNeeds } from './recovery/result-recovery.ts'
import type { PersonalCanvasRecord, RecoveryRoot } from './recovery/sealed-entry.ts'
import {
  finalizeHarnessSavedOutcome,
  readHarnessSealedOutcome,
  readSealedMediaOutcome,
} from './recovery/sealed-reads.ts'
import { addSummaries, NOTHING_PENDING } from './recovery/summary.ts'
import { createGenerationResultRuntime, PRESENTATION_UNAVAILABLE } from './runs/leased-runs.ts'
import type { GenerationFileJobs } from './worker/file-jobs.ts'
import { stagingCalls } from './worker/file-store.ts'

/** A run may queue for a day and be polled for another; its lease has to outlast both. */
const LEASE_TTL_MS = 2 * 86_400_000 + 2_100_000

/** Personal canvases build on this folder, so they bind themselves. */
export interface PersonalCanvasAccess extends Pick<RecoveryNeeds, 'saveCanvasIfDigest'> {
  /**
   * Called anew at each reconciliation, so the list may change after the binding.
   */
  readonly listCanvases: () => readonly PersonalCanvasRecord[]
}

export interface MainRuntimeNeeds {
  readonly storage: CanvasStorageRuntime
  readonly guard: Pick<SafePathGuard, 'assertVerifiedProjectRoot' | 'listApprovedProjectRoots'>
  readonly jobs: GenerationFileJobs
  readonly notifyResourcesChanged: (ownerId: number) => void
  readonly withoutHiddenPage?: WithoutHiddenPage
  readonly diagnostics?: DeliveryDiagnostics
  readonly timers?: Pick<BrokerNeeds, 'setTimer' | 'clearTimer'>
}

export type MainGenerationResultRuntime = ReturnType<typeof createMainGenerationResultRuntime>

/** Broker, result runtime and recovery, put together once for the process. */
export function createMainGenerationResultRuntime(needs: MainRuntimeNeeds) {
  const { storage, guard, jobs, diagnostics = {} } = needs
  // The functions below read this on each call, so a late binding takes effect in the broker and
  // recovery that were built before it.
  let personal: PersonalCanvasAccess | undefined

  const saves: Pick<RecoveryNeeds, 'saveProjectCanvas' | 'saveCanvasIfDigest'> = {
    saveProjectCanvas: (root, fileName, payload) =>
      storage.duringOwnWrite(root, () => saveProjectWorkflowPayload(root, fileName, payload)),
    // The save is ordered by the canvas's own folder, the personal parent path joined with its id.
    // The access is looked up inside the callback, when the save's turn has come, not when it was
    // requested.
    saveCanvasIfDigest: (canvasId, ...change) =>
      behindStoreCalls(
        [join(storage.personalParentPath(), canvasId)],
        () => personal?.saveCanvasIfDigest(canvasId, ...change) ?? { ok: false, status: 'recovery-required' },
      ),
  }
  const files = createLeaseFiles({ storage, jobs })
  // The longest lease comes to 2 × 86,400,000 + 2,100,000 = 174,900,000 ms, which is two days and
  // 35 minutes.
  const broker = createGenerationResultCommitBroker({
    ...createBrokerHooks({ ...needs, ...saves, files, diagnostics }),
    ...needs.timers,
    maxLeaseTtlMs: LEASE_TTL_MS,
  })
  // Made after the broker because it borrows ownsEntriesOf, through which recovery can ask about
  // entries the running broker owns.
  const recovery: RecoveryNeeds = {
    ...saves,
    assertVerifiedProjectRoot: guard.assertVerifiedProjectRoot,
    ownsEntriesOf: broker.ownsEntriesOf,
    diagnostics,
  }
  const runtime = createGenerationResultRuntime({
    broker,
    storage,
    materializeAssets: files.materializeAssets,
    // The staging calls are tied to one folder and to the storage identity expected there, so both
    // travel with the read.
    readPendingJournal: ({ rootPath, storageIdentity }) =>
      stagingCalls(jobs, { projectFolderPath: rootPath, expectedStorageIdentity: storageIdentity })(
        'readPendingEntries',
      ),
    readSealedMediaOutcome: readSealedMediaOutcome.bind(undefined, recovery),
    presentationDiagnostics: diagnostics.presentation,
    // One turn of the event loop, which lets waiting input and output callbacks run before a
    // submission begins.
    yieldToInput: () => nextTurn(),
  })

  /** Waits until nobody works in the folder, and makes nobody wait: what it has to do is done at once. */
  async function reportPresentation(sender: Sender, token: unknown, report: unknown) {
    // Being async, this turns a synchronous throw into a rejection, which the catch behind the
    // gate can then handle.
    const answer = async () => runtime.reportPresentation(sender, token, report)
    const binding = diagnostics.presentation?.bindingFor(sender, token)
    // Without a binding no root is known to wait for, so the report is answered at once and a
    // failure reaches the caller. Behind the gate, a busy root and a failed report both become the
    // unavailable receipt.
    if (!binding) return answer()
    return underRootGate(binding.rootPath, 'GENERATION_FILE_ROOT_BUSY', answer).catch(() => PRESENTATION_UNAVAILABLE)
  }

  async function reconcileGenerationPending() {
    const roots: RecoveryRoot[] = [
      ...guard.listApprovedProjectRoots().map((rootPath) => ({ kind: 'project', rootPath }) as const),
      ...(personal?.listCanvases() ?? []).map(
        (personalRecord) => ({ kind: 'personal', rootPath: personalRecord.rootPath, personalRecord }) as const,
      ),
    ]
    let summary = NOTHING_PENDING
    // Roots are taken one after another, approved projects before personal canvases. A root that
    // throws ends the pass, and no summary is returned.
    for (const root of roots) summary = addSummaries(summary, await reconcileGenerationRoot(recovery, root))
    return summary
  }

  // The gated reportPresentation follows the spread because it has to replace the runtime's
  // ungated one of the same name.
  return Object.freeze({
    ...runtime,
    reportPresentation,
    reconcileGenerationRoot: reconcileGenerationRoot.bind(undefined, recovery),
    reconcileGenerationPending,
    readHarnessSealedOutcome: readHarnessSealedOutcome.bind(undefined, recovery),
    finalizeHarnessSavedOutcome: finalizeHarnessSavedOutcome.bind(undefined, recovery),
    bindPersonalCanvases: (access: PersonalCanvasAccess) => void (personal = access),
    dispose: broker.dispose,
  })
}
