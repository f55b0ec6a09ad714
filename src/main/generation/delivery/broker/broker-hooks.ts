/*
 * Builds the frozen table of hooks through which the commit broker reaches storage, the staging
 * journal, the canvas files and diagnostics. Authority checks and reads go to the lease files,
 * saves to the injected save functions, and a confirmed save refreshes the generation root before
 * its answer goes back. The journal steps seal, finalize, discard or release an entry, each
 * through a separate stageForLease call. Resource notices and target-change notes are side work,
 * kept apart so that their failure does not stop the step they accompany.
 */
import { setImmediate as nextTurn } from 'node:timers/promises'
import { readStoredCanvasDraft } from '#shared/canvas/draft/canvas-draft.ts'
import { readCanvasV3GenerationInputSignatureFromSaved } from '#shared/generation/requests/from-saved.ts'
import { isOneOf } from '#shared/kit/values.ts'
import type { CanvasStorageRuntime } from '#main/storage/grants/runtime.ts'
import { ignoringFailure } from '#main/platform/files/failures.ts'
import { type WithoutHiddenPage, writeAtOnce } from '#main/storage/projects/storage-needs.ts'
import { runExclusiveProjectFileOperation } from '#main/platform/files/file-gate.ts'
import { type DeliveryDiagnostics, type LifecycleEvent, recordGenerationEvents } from '../diagnostics.ts'
import type { RecoveryNeeds } from '../recovery/result-recovery.ts'
import { assertTrustedContext } from '../../records/results/lease-checks.ts'
import { findCanvas, findNode } from '../results/saved-canvas.ts'
import type { LeaseFiles } from './lease-files.ts'
import { journaledLeaseId } from './lease-ledger.ts'
import type { BrokerHooks, GenerationCommitLease as Lease } from './types.ts'

const STAGES_THAT_CHANGE_RESOURCES = ['sealed', 'released', 'durable-committed']

export interface BrokerHookNeeds extends Pick<RecoveryNeeds, 'saveProjectCanvas' | 'saveCanvasIfDigest'> {
  readonly storage: Pick<CanvasStorageRuntime, 'resolveGenerationLeaseContext' | 'refreshGenerationRootAfterSave'>
  readonly files: LeaseFiles
  readonly diagnostics: DeliveryDiagnostics
  readonly notifyResourcesChanged: (ownerId: number) => void
  readonly withoutHiddenPage?: WithoutHiddenPage
}

/** Connects the broker to storage, journal and canvas files. */
export function createBrokerHooks(needs: BrokerHookNeeds): BrokerHooks {
  const { storage, files, diagnostics, withoutHiddenPage = writeAtOnce } = needs

  function recordEvents(lease: Lease, events: readonly LifecycleEvent[]) {
    // One notice covers the whole batch, however many of its events match, and it goes out before
    // the recording starts, so it does not depend on the recording's success.
    if (events.some(({ stage }) => isOneOf(stage, STAGES_THAT_CHANGE_RESOURCES))) {
      ignoringFailure(() => needs.notifyResourcesChanged(lease.senderId))
    }
    return recordGenerationEvents(diagnostics, lease, events)
  }

  // Compares the saved file with what the lease was issued for. A node that is gone is reported as
  // node-deleted and ends the check; a node whose saved inputs now give another signature is
  // reported as input-changed. Equal signatures report nothing, and without a listener the file is
  // not even read.
  function noteTargetChange(lease: Lease): void {
    const { targetChange } = diagnostics
    if (!targetChange) return
    const canvas = findCanvas(files.read(lease).payload)
    if (!findNode(canvas, lease.nodeId)) return targetChange(lease, 'node-deleted')
    const signature = readCanvasV3GenerationInputSignatureFromSaved(readStoredCanvasDraft(canvas).draft, lease.nodeId)
    if (signature !== lease.inputSignature) targetChange(lease, 'input-changed')
  }

  return Object.freeze<BrokerHooks>({
    getSenderId: (sender) => sender.id,
    resolveLeaseContext: storage.resolveGenerationLeaseContext,
    isLeaseCurrent: files.inspect,
    runExclusiveProjectFileOperation: (lease, operation, options) =>
      runExclusiveProjectFileOperation(lease.rootPath, operation, options),
    withoutHiddenPage({ kind, rootPath, workflowIdentity }, write, whenBusy) {
      const place = { storageKind: kind, canvasId: workflowIdentity.workflowId, rootPath }
      return withoutHiddenPage(place, write, whenBusy)
    },
    strictReadProject: files.read,
    strictReadPersonal: files.read,
    readCommitState: files.observeCommitState,
    // Resolves on a later turn of the event loop, so other work can run in between. Callers must
    // therefore check again afterwards that the lease is still live.
    yieldToInput: () => nextTurn(),
    recordDiagnostic: diagnostics.recordDiagnostic,

    async durableSaveProject(lease, payload, { expectedPrimaryDigest }) {
      // saveProjectCanvas takes no expected digest, so the comparison happens here. It is one step
      // with the write only while the caller holds the project gate, as the settlement's
      // commitDetached does. On a conflict nothing is written.
      if (files.read(lease).digest !== expectedPrimaryDigest) return { status: 'conflict' }
      // Anything but exactly true counts as unconfirmed. The settlement catches the throw and
      // rereads the file to learn what was really written.
      if ((await needs.saveProjectCanvas(lease.rootPath, lease.workflowIdentity.fileName, payload)) !== true) {
        throw new Error('project canvas save is unconfirmed.')
      }
      storage.refreshGenerationRootAfterSave(lease)
      return { status: 'saved' }
    },

    async savePersonalCanvas(lease, payload, { expectedPrimaryDigest }) {
      const answer = await needs.saveCanvasIfDigest(lease.canvasIdentity, expectedPrimaryDigest, payload)
      if (answer.status === 'saved') storage.refreshGenerationRootAfterSave(lease)
      return answer
    },

    async persistSealedOutcome(lease, outcome, outcomeDigest) {
      // A failure has no files, and nothing that a later process could finish.
      if (outcome.status !== 'succeeded') return
      const { commitLeaseId } = lease
      const { assets: materializedAssets, completedAt, modelTitle, output } = outcome
      const seal = { completedAt, materializedAssets, modelTitle, outcomeDigest, output }
      // The commit lease id is laid over the checked context, so the journal entry carries the id
      // it is filed under.
      const recoveryLease = { ...assertTrustedContext(lease), commitLeaseId }
      await files.stageForLease(lease)('sealPendingForLease', commitLeaseId, { ...seal, lease: recoveryLease })
    },

    // Finalize and release name the entry by journaledLeaseId, which prefers a
    // pendingCommitLeaseId over the lease's own id. Discard uses the own id, since the broker's
    // revoke calls it for a lease that never tried to seal.
    finalizePendingAssets: (lease) => files.stageForLease(lease)('finalizePendingForLease', journaledLeaseId(lease)),
    discardPendingAssets: (lease) => files.stageForLease(lease)('discardPendingForLease', lease.commitLeaseId),
    releasePendingOutcome(lease) {
      // Noted before the release and with its failure ignored: a canvas file that cannot be read
      // must not keep the lease from being released.
      ignoringFailure(() => noteTargetChange(lease))
      return files.stageForLease(lease)('releasePendingForLease', journaledLeaseId(lease))
    },

    generationDiagnostics: {
      issuePresentation: diagnostics.presentation?.issuePresentation,
      // A single event takes the batch path too, so that it can trigger the resource notice.
      recordEvent: (lease, event) => recordEvents(lease, [event]),
      recordEvents,
    },
  })
}
