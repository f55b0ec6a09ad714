/*
 * Turns a captured canvas state into the material for a safe archive. The capture's scope is
 * checked against the authority, the ledger is read, the image nodes trade their identities for
 * references, and the outcome is classified from ledger and nodes together. Nothing is written
 * here; the archive builder takes the result and validates it once more.
 */
import { diagnosticsFailure } from '#shared/diagnostics/failures.ts'
import { withoutAbsent } from '#shared/kit/values.ts'
import { classifySafeGenerationOutcome } from './classification.ts'
import type { SafeProjection } from './safe-archive.ts'
import type { SnapshotImageNode } from './safe-records.ts'
import type { RefFor, SafeGenerationDiagnostics } from '../ledger/types.ts'
import { classificationEvidence } from './evidence.ts'
import type { CapturedImageNode, SafeDiagnosticsCaptureCandidate } from '#shared/diagnostics/capture.ts'
import type { SafeDiagnosticsAuthority } from '../captures/types.ts'

/**
 * A project canvas goes by its workflow, so `workflowId` `w1` gives `project:w1`.
 */
export const expectedScopeKey = ({ storageKind, canvasId, workflowId }: SafeDiagnosticsAuthority): string =>
  storageKind === 'personal' ? `personal:${canvasId}` : `project:${workflowId}`

function referenced(refFor: RefFor, node: CapturedImageNode): SnapshotImageNode {
  // The raw ids are taken out by name so that spreading `facts` cannot carry them on. A further
  // identity in the captured node would have to be named here too.
  const { nodeId, generationAttemptId, taskId, assetId, ...facts } = node
  return withoutAbsent<SnapshotImageNode>({
    nodeRef: refFor('node', nodeId),
    attemptRef: generationAttemptId ? refFor('attempt', generationAttemptId) : undefined,
    taskRef: taskId ? refFor('task', taskId) : undefined,
    assetRef: assetId ? refFor('asset', assetId) : undefined,
    ...facts,
  })
}

/** Replaces every identity of a capture by its reference and says how its generation went. */
export function projectCandidate(
  authority: SafeDiagnosticsAuthority,
  candidate: SafeDiagnosticsCaptureCandidate,
  ledgers: Pick<SafeGenerationDiagnostics, 'readLedger' | 'withReferenceBatch'>,
  exportedAt: string,
): SafeProjection {
  if (candidate.scopeKey !== expectedScopeKey(authority)) {
    throw diagnosticsFailure('SAFE_DIAGNOSTICS_CAPTURE_INCONSISTENT')
  }
  const generationAttempts = ledgers.readLedger(authority)
  // The mapping is synchronous, so the references are all asked for while the batch is open.
  const imageNodes = ledgers.withReferenceBatch((refFor) =>
    candidate.imageNodes.map((node) => referenced(refFor, node)),
  )
  // `mountKey`, `scopeKey` and the before and after revisions stay behind.
  const { semanticRevision, captureBoundary, nodeCount, edgeCount } = candidate
  const evidence = classificationEvidence(generationAttempts, { exportedAt, imageNodes })
  return {
    generationAttempts,
    canvasSnapshot: { schemaVersion: 1, semanticRevision, captureBoundary, nodeCount, edgeCount, imageNodes },
    classification: withoutAbsent({
      schemaVersion: 1,
      outcome: classifySafeGenerationOutcome(evidence),
      assetReferenceChanged: evidence.assetReferenceChanged,
    }),
  }
}
