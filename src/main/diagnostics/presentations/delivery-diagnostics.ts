import type { CanvasStorageRuntime } from '#main/storage/grants/runtime.ts'
import {
  type DeliveryDiagnostics,
  type EventLease,
  generationEventInput,
} from '#main/generation/delivery/diagnostics.ts'
import type { OpenSafeLedger } from '../ledger/safe-ledger.ts'
import type { createGenerationDiagnostics } from '../writes/code-ring.ts'
import type { WriteTurns } from '../writes/write-turns.ts'
import { createGenerationPresentationDiagnostics, type PresentationIssue } from './capabilities.ts'

export interface DeliveryDiagnosticsNeeds {
  readonly storage: Pick<CanvasStorageRuntime, 'currentContextForSender'>
  readonly openLedger: OpenSafeLedger
  readonly turns: WriteTurns
  readonly notes: Pick<ReturnType<typeof createGenerationDiagnostics>, 'record'>
}

function diagnosticBinding(lease: EventLease, primaryAssetDigest: string): PresentationIssue {
  const { workflowId, fileName } = lease.workflowIdentity
  return {
    authorityEpochAtIssue: lease.authorityEpochAtIssue,
    canvasIdentity: lease.canvasIdentity,
    commitLeaseId: lease.commitLeaseId,
    executionRequestId: lease.executionRequestId ?? '',
    generationAttemptId: lease.generationAttemptId,
    kind: lease.kind,
    locatorKey: lease.locatorKey,
    nodeId: lease.nodeId,
    ownerId: lease.ownerId,
    primaryAssetDigest,
    rootIdentity: lease.rootIdentity,
    rootPath: lease.rootPath,
    storageIdentity: lease.storageIdentity,
    taskId: lease.taskId,
    workflowIdentity: { fileName, workflowId },
    workflowScopeKey: lease.workflowScopeKey,
  }
}

/** Keeps what the delivery of results tells, and hands out the tokens of the pages' reports. */
export function createDeliveryDiagnostics(needs: DeliveryDiagnosticsNeeds) {
  const { storage, openLedger, turns, notes } = needs
  const capabilities = createGenerationPresentationDiagnostics({
    /** Reads no file: whoever works under the grant proves them, and ends it when they have changed. */
    isAuthorityCurrent({ ownerId, authorityEpochAtIssue, locatorKey }) {
      const context = storage.currentContextForSender({ id: Number(ownerId) })
      return context?.epoch === authorityEpochAtIssue && context.locatorKey === locatorKey
    },
    recordGenerationEvent(binding, event) {
      // The attempt knows its request and lease, and a restored result is delivered under new ones.
      const place = { ...binding, commitLeaseId: '', executionRequestId: '' }
      openLedger(binding.rootPath, binding.storageIdentity).recordGenerationEvent(generationEventInput(place, event))
    },
  })

  return Object.freeze({
    /** The ring's codes are upper-case; the state of a commit is not. */
    recordDiagnostic: (record) =>
      void notes.record({ ...record, code: record.code.toUpperCase().replaceAll('-', '_') }),
    recordGenerationEvents({ nodeType, rootPath, storageIdentity }, inputs) {
      // The ledgers are for pictures.
      if (nodeType !== 'image') return undefined
      return turns.run(() => void openLedger(rootPath, storageIdentity).recordGenerationEvents(inputs))
    },
    presentation: {
      issuePresentation(sender, lease, contentSha256) {
        try {
          return capabilities.issue(sender, diagnosticBinding(lease, contentSha256)).presentationToken
        } catch {
          // The picture is paid for, and is delivered without a token.
          notes.record({ code: 'PRESENTATION_TOKEN_UNAVAILABLE', digestPrefix: '', stage: 'safe-event' })
          return undefined
        }
      },
      bindingFor: capabilities.bindingFor,
      report: capabilities.report,
      revokeSender: (sender) => void capabilities.revokeSender(sender),
    },
  } satisfies DeliveryDiagnostics)
}
