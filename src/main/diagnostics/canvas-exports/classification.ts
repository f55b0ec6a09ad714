/*
 * Turns the facts about one generation into a single outcome. The evidence is first checked for
 * its exact shape; then a fixed chain of rules runs from doubts about the evidence itself, through
 * failures, to success and progress. The lists of flag names serve both the type and the check at
 * run time, so a flag added there reaches both.
 */
import { refusing } from '#shared/diagnostics/failures.ts'
import { boolean, exactRecord, optional, safeInteger } from '#shared/kit/records.ts'

export const OUTCOMES = [
  'insufficient-evidence',
  'identity-rejected',
  'cloud-failed',
  'commit-recovery',
  'presentation-not-switched',
  'success-changed',
  'same-content',
  'in-progress',
] as const
export type SafeGenerationOutcome = (typeof OUTCOMES)[number]

const FLAGS = [
  'captureConsistent',
  'evidenceTruncated',
  'contradictoryTerminalEvidence',
  'legacyDigestMissing',
  'necessaryStageMissing',
  'exactIdentityMismatch',
  'cloudFailed',
  'materialized',
  'sealed',
  'durableCommitted',
  'commitPending',
  'recoveryRequired',
  'runtimeApplied',
  'presentationConfirmed',
  'presentationFailed',
  'accepted',
  'submitted',
] as const
const OPTIONAL_FLAGS = ['sourceIdentityMatched', 'contentChanged', 'assetReferenceChanged'] as const

/** What ledger and capture say of one generation. An absent flag means that nothing says. */
export interface SafeClassificationEvidence
  extends
    Readonly<Record<(typeof FLAGS)[number], boolean>>,
    Partial<Readonly<Record<(typeof OPTIONAL_FLAGS)[number], boolean>>> {
  readonly runtimeAppliedAgeMs: number
}

/** A page that has a result this long shows it, or has failed to. */
const PRESENTATION_TIME_MS = 30_000

export const badSchema = refusing('SAFE_DIAGNOSTICS_SCHEMA_INVALID')

function checkEvidence(evidence: SafeClassificationEvidence): void {
  // The optional names are passed apart, because their absence has a meaning of its own and must
  // not be refused.
  const given = exactRecord(evidence, [...FLAGS, 'runtimeAppliedAgeMs'], badSchema, OPTIONAL_FLAGS)
  for (const flag of FLAGS) boolean(given[flag], badSchema)
  for (const flag of OPTIONAL_FLAGS) optional(given[flag], (value) => boolean(value, badSchema))
  safeInteger(given.runtimeAppliedAgeMs, { min: 0 }, badSchema)
}

/** The first rule that holds decides. */
export function classifySafeGenerationOutcome(evidence: SafeClassificationEvidence): SafeGenerationOutcome {
  checkEvidence(evidence)
  const { sealed, materialized, durableCommitted, runtimeApplied, presentationConfirmed, contentChanged } = evidence
  // These doubts come before all else: an identity mismatch in truncated evidence still gives
  // 'insufficient-evidence'.
  const cannotCarryVerdict =
    !evidence.captureConsistent ||
    evidence.evidenceTruncated ||
    evidence.contradictoryTerminalEvidence ||
    evidence.legacyDigestMissing ||
    evidence.necessaryStageMissing
  if (cannotCarryVerdict) return 'insufficient-evidence'
  if (evidence.exactIdentityMismatch) return 'identity-rejected'
  // Once a result is materialized or sealed, a cloud failure no longer explains the state, and the
  // later rules decide.
  if (evidence.cloudFailed && evidence.submitted && !materialized && !sealed) return 'cloud-failed'
  // Sealed but not committed is enough here. A committed result also lands here while recovery is
  // still asked for.
  if (sealed && (!durableCommitted || evidence.commitPending || evidence.recoveryRequired)) return 'commit-recovery'

  // Applied 30,000 ms ago without confirmation is overdue; at 29,999 ms it still counts as in
  // progress.
  const isOverdue = runtimeApplied && !presentationConfirmed && evidence.runtimeAppliedAgeMs >= PRESENTATION_TIME_MS
  // The comparison with false is strict, since an undefined match means unknown and must not be
  // read as the wrong picture.
  const showsAnother = evidence.presentationFailed || evidence.sourceIdentityMatched === false
  if (durableCommitted && (showsAnother || isOverdue)) return 'presentation-not-switched'
  if (durableCommitted && presentationConfirmed && evidence.sourceIdentityMatched) {
    // The picture is shown, but without this fact success cannot be told from a result equal to
    // the former one.
    if (contentChanged === undefined) return 'insufficient-evidence'
    return contentChanged ? 'success-changed' : 'same-content'
  }
  // Reached when no rule above held. A confirmed picture whose identity is unknown ends here as
  // 'in-progress'.
  const hasBegun = evidence.accepted || evidence.submitted || materialized || runtimeApplied
  return hasBegun ? 'in-progress' : 'insufficient-evidence'
}
