import { isAbsolute } from 'node:path'
import { orNull } from '#shared/kit/records.ts'
import { unique } from '#shared/kit/values.ts'
import { type DeliveryDiagnostics, digestPrefixOf } from '../diagnostics.ts'
import { type GenerationPendingEntry, isPaidEntry } from '../../records/results/journal-types.ts'
import { isInlineResultId } from '../../records/results/result-policy.ts'
import { provePromotedGroupFiles, proveUnreferencedGroupFiles, removeProvedGroupFiles } from '../staging/file-proofs.ts'
import { readPendingEntries, removePendingEntries } from '../staging/pending-entries.ts'
import type { StagingRequest } from '#main/storage/grants/work/staging-paths.ts'
import { draftReferenceState } from './draft-references.ts'
import { addSummaries, type GenerationReconcileSummary, NOTHING_PENDING, ONE_RETAINED, summaryOf } from './summary.ts'

// Brings the groups that never reached a seal in line with the saved canvas. Nothing is deleted on a guess.
// Blocking; the caller holds the root's file gate.

const CODES = { finalized: 'FINALIZED', discarded: 'DISCARDED', retained: 'RECOVERY_REQUIRED' } as const

type Fate = keyof GenerationReconcileSummary

export interface ReconciliationNeeds extends Pick<DeliveryDiagnostics, 'recordDiagnostic'> {
  readonly readCanvas: (rootPath: string, fileName: string) => { readonly payload: unknown }
  /** A run of this process between promotion and seal looks just like one that died there. */
  readonly ownsEntriesOf: (commitLeaseId: string) => boolean
}

/** Proves, and for a group that nothing refers to removes, the files. Throws where the entry has to stay. */
function settleFiles(
  needs: ReconciliationNeeds,
  request: Required<Pick<StagingRequest, 'projectFolderPath'>>,
  entry: GenerationPendingEntry,
): Fate {
  if (isPaidEntry(entry) || needs.ownsEntriesOf(entry.commitLeaseId)) return 'retained'
  const { payload } = needs.readCanvas(request.projectFolderPath, entry.workflowFileName)
  const { known, complete, seen } = draftReferenceState(request, payload, entry)
  if (complete) {
    provePromotedGroupFiles(request, entry)
    return 'finalized'
  }
  if (!known || seen > 0) return 'retained'
  // No task has these files for another fetch, so they stay among the canvas's artifacts.
  if (isInlineResultId(entry.taskId)) {
    provePromotedGroupFiles(request, entry)
    return 'finalized'
  }
  removeProvedGroupFiles(proveUnreferencedGroupFiles(request, entry))
  return 'discarded'
}

export function reconcileWorkflowPending(needs: ReconciliationNeeds, rootPath: string, fileName: string) {
  const request = { projectFolderPath: rootPath }
  const entries = readPendingEntries(request).filter(({ workflowFileName }) => workflowFileName === fileName)
  const fates = entries.map((entry) => {
    const fate = orNull(() => settleFiles(needs, request, entry)) ?? 'retained'
    if (fate !== 'retained') removePendingEntries(request, ({ journalId }) => journalId === entry.journalId)
    const digestPrefix = digestPrefixOf(entry.assets[0]?.contentSha256)
    needs.recordDiagnostic?.({ code: CODES[fate], digestPrefix, stage: 'reconcile' })
    return fate
  })
  return summaryOf(fates)
}

/** No single root can fail the call. */
export function reconcileApprovedRoots(needs: ReconciliationNeeds, rootPaths: readonly string[]) {
  let summary = NOTHING_PENDING
  for (const rootPath of rootPaths.filter((path) => isAbsolute(path))) {
    try {
      const entries = readPendingEntries({ projectFolderPath: rootPath })
      for (const fileName of unique(entries.map(({ workflowFileName }) => workflowFileName))) {
        summary = addSummaries(summary, reconcileWorkflowPending(needs, rootPath, fileName))
      }
    } catch {
      needs.recordDiagnostic?.({ code: CODES.retained, digestPrefix: '', stage: 'reconcile' })
      summary = addSummaries(summary, ONE_RETAINED)
    }
  }
  return summary
}
