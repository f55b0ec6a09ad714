/*
 * Joins the ledger's events with the captured image nodes into the flat evidence that the
 * classification judges. One attempt is chosen first, the latest that a node still stands for, and
 * every other fact is read from its events and its node. Where the two sources disagree or a
 * needed step is absent, the result says so in flags of its own and picks no side.
 */
import { compareCodeUnits, isOneOf, withoutAbsent } from '#shared/kit/values.ts'
import type { SafeClassificationEvidence } from './classification.ts'
import type { SnapshotImageNode } from './safe-records.ts'
import type {
  LedgerStage,
  SafeGenerationLedger,
  SafeGenerationLedgerAttempt,
  SafeGenerationLedgerEvent,
} from '../ledger/types.ts'

export interface ReferencedCapture {
  readonly exportedAt: string
  readonly imageNodes: readonly SnapshotImageNode[]
}

/**
 * Holds one event for each stage, so questions about a stage become plain lookups.
 */
type Events = Partial<Readonly<Record<LedgerStage, SafeGenerationLedgerEvent>>>

const LOCAL_FAILURES = ['ASSET_MATERIALIZATION_FAILED', 'ASSET_STAGING_FAILED']
const UNCONFIRMED_REASONS = ['UNKNOWN', 'RECOVERY_REQUIRED']
const UNCONFIRMED_OUTCOMES = ['recoverable-sync', 'submission-uncertain']

/**
 * A task is compared only when both sides name one. An attempt with a task still matches a node
 * without any, but two different tasks never match.
 */
function isOf(attempt: SafeGenerationLedgerAttempt, { attemptRef, nodeRef, taskRef }: SnapshotImageNode): boolean {
  const isSameTask = !taskRef || !attempt.taskRef || taskRef === attempt.taskRef
  return attemptRef === attempt.attemptRef && nodeRef === attempt.nodeRef && isSameTask
}

/** The one that moved last, of those that the canvas still shows. */
function latestShown(ledger: SafeGenerationLedger, nodes: readonly SnapshotImageNode[]) {
  // Code unit order is time order for ISO times of one format. The sort works on a copy, so the
  // ledger's own order stays.
  const latestFirst = ledger.attempts.toSorted((a, b) => compareCodeUnits(b.lastEventAt, a.lastEventAt))

  /** A run that fails leaves no name of its attempt on the node: there it is the node's last one. */
  function isFailureOf(attempt: SafeGenerationLedgerAttempt, { attemptRef, nodeRef, runStatus }: SnapshotImageNode) {
    if (attemptRef || runStatus !== 'error' || nodeRef !== attempt.nodeRef) return false
    // Only the node's newest attempt may stand for an unnamed failure. If that one has not failed,
    // an older failure must not be blamed in its place.
    const isLast = latestFirst.find((each) => each.nodeRef === nodeRef) === attempt
    return isLast && attempt.events.some(({ stage }) => stage === 'failed')
  }

  return latestFirst.find((attempt) => nodes.some((node) => isOf(attempt, node) || isFailureOf(attempt, node)))
}

function isIdentityMismatch({ rejected }: Events): boolean {
  if (!rejected) return false
  const { requestMatched, attemptMatched, taskMatched, orderedAssetsMatched } = rejected
  // A reason counts only when a fact belonging to it is false. TASK_IDENTITY_MISMATCH with
  // taskMatched false is a mismatch; with taskMatched undefined, or with a reason not listed here,
  // it is none.
  const facts: Readonly<Record<string, readonly (boolean | undefined)[]>> = {
    EXECUTION_IDENTITY_MISMATCH: [requestMatched, attemptMatched],
    TASK_IDENTITY_MISMATCH: [taskMatched],
    INPUT_IDENTITY_MISMATCH: [requestMatched],
    ORDERED_ASSET_IDENTITY_MISMATCH: [orderedAssetsMatched],
  }
  return facts[rejected.reasonCode]?.includes(false) ?? false
}

function ageOf(event: SafeGenerationLedgerEvent | undefined, exportedAt: string): number {
  // No event, an unreadable time and an event later than the export all give 0, so none of them
  // can look overdue. From 05:05:00 to 05:06:07 the age is 67,000 ms.
  const age = event ? Date.parse(exportedAt) - Date.parse(event.at) : 0
  return Number.isFinite(age) ? Math.max(0, age) : 0
}

/** What ledger and capture together say of the generation that the canvas shows. */
export function classificationEvidence(
  ledger: SafeGenerationLedger,
  { exportedAt, imageNodes }: ReferencedCapture,
): SafeClassificationEvidence {
  const attempt = latestShown(ledger, imageNodes)
  // A node that names the attempt goes before one that merely shares its node reference. The
  // second search serves failed runs, whose node has lost the attempt's name but still carries the
  // outcome code.
  const node =
    attempt &&
    (imageNodes.findLast(({ attemptRef }) => attemptRef === attempt.attemptRef) ??
      imageNodes.findLast(({ nodeRef }) => nodeRef === attempt.nodeRef))
  const all = attempt?.events ?? []
  // When a stage occurs twice, the later event in the list replaces the earlier one.
  const events: Events = Object.fromEntries(all.map((event) => [event.stage, event]))
  const { failed, rejected, materialized, sealed, recovered } = events
  const applied = events['runtime-applied']
  const confirmed = events['presentation-confirmed']
  const unshown = events['presentation-failed']

  const isLocalFailure = isOneOf(failed?.reasonCode, LOCAL_FAILURES)
  // Either source can cast the doubt: CLOUD_FAILED in the ledger beside 'submission-uncertain' on
  // the node is no proven cloud failure.
  const isUnconfirmed =
    failed !== undefined &&
    (isOneOf(failed.reasonCode, UNCONFIRMED_REASONS) || isOneOf(node?.runOutcomeCode, UNCONFIRMED_OUTCOMES))
  const changes = [applied?.contentChanged, node?.contentChanged]
  // Two known values must differ. True beside undefined is no contradiction.
  const changesDiffer = !changes.includes(undefined) && changes[0] !== changes[1]
  const asksForRecovery = all.some(({ status, journalState, reasonCode }) =>
    [status, journalState, reasonCode].some((word) => word === 'recovery-required' || word === 'RECOVERY_REQUIRED'),
  )
  // A recovered result counts as committed, which also clears commitPending and the call for
  // recovery that an earlier event left behind.
  const isCommitted = events['durable-committed'] !== undefined || recovered !== undefined
  // Optional facts that nobody recorded are dropped here, so the classification sees them as
  // absent.
  return withoutAbsent<SafeClassificationEvidence>({
    captureConsistent: true,
    evidenceTruncated: ledger.evidenceTruncated,
    contradictoryTerminalEvidence:
      changesDiffer ||
      (events['durable-committed'] !== undefined &&
        (rejected !== undefined || (failed !== undefined && !materialized))),
    legacyDigestMissing: confirmed !== undefined && applied?.contentChanged === undefined,
    necessaryStageMissing: !attempt || isLocalFailure || (isUnconfirmed && !materialized),
    exactIdentityMismatch: isIdentityMismatch(events),
    cloudFailed: failed?.reasonCode === 'CLOUD_FAILED' && !isUnconfirmed,
    materialized: materialized !== undefined,
    sealed: sealed !== undefined,
    accepted: events.accepted !== undefined,
    submitted: events.submitted !== undefined,
    durableCommitted: isCommitted,
    commitPending: sealed !== undefined && !isCommitted,
    recoveryRequired: !recovered && asksForRecovery,
    runtimeApplied: applied !== undefined,
    runtimeAppliedAgeMs: ageOf(applied, exportedAt),
    presentationConfirmed: confirmed !== undefined,
    presentationFailed: unshown !== undefined,
    sourceIdentityMatched:
      confirmed?.sourceIdentityMatched ?? unshown?.sourceIdentityMatched ?? node?.presentationExact,
    contentChanged: applied?.contentChanged,
    assetReferenceChanged: applied?.assetReferenceChanged,
  })
}
