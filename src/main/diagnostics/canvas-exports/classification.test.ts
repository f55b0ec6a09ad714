/*
 * Pins the order of the classification rules by laying small changes over evidence in which
 * nothing has happened. The bases build on one another, from submitted through committed to shown,
 * so that a case differs from its neighbour by the one fact that turns the verdict.
 */
import { expect, it } from 'vitest'
import { classifySafeGenerationOutcome, type SafeClassificationEvidence } from './classification.ts'

/**
 * Only captureConsistent is true. Were it false, every case would end as insufficient evidence
 * before its own change could count.
 */
const nothing: SafeClassificationEvidence = {
  captureConsistent: true,
  evidenceTruncated: false,
  contradictoryTerminalEvidence: false,
  legacyDigestMissing: false,
  necessaryStageMissing: false,
  exactIdentityMismatch: false,
  cloudFailed: false,
  materialized: false,
  sealed: false,
  durableCommitted: false,
  commitPending: false,
  recoveryRequired: false,
  runtimeApplied: false,
  runtimeAppliedAgeMs: 0,
  presentationConfirmed: false,
  presentationFailed: false,
  accepted: false,
  submitted: false,
}
const submitted = { accepted: true, submitted: true }
const committed = { ...submitted, materialized: true, sealed: true, durableCommitted: true }
/**
 * contentChanged is left out on purpose: a confirmed picture without it gives no verdict, and the
 * last two cases add it.
 */
const shown = { ...committed, runtimeApplied: true, presentationConfirmed: true, sourceIdentityMatched: true }

// The pair 29,999 and 30,000 ms fixes the limit as inclusive. Cases with two failures at once show
// which rule comes first.
it.each<[SafeClassificationEvidence | object, string]>([
  [{}, 'insufficient-evidence'],
  [submitted, 'in-progress'],
  [{ exactIdentityMismatch: true }, 'identity-rejected'],
  [{ exactIdentityMismatch: true, evidenceTruncated: true }, 'insufficient-evidence'],
  [{ ...submitted, cloudFailed: true }, 'cloud-failed'],
  [{ ...submitted, cloudFailed: true, materialized: true }, 'in-progress'],
  [{ ...committed, durableCommitted: false, commitPending: true }, 'commit-recovery'],
  [{ ...committed, recoveryRequired: true }, 'commit-recovery'],
  [{ ...committed, runtimeApplied: true, runtimeAppliedAgeMs: 29_999 }, 'in-progress'],
  [{ ...committed, runtimeApplied: true, runtimeAppliedAgeMs: 30_000 }, 'presentation-not-switched'],
  [{ ...shown, sourceIdentityMatched: false }, 'presentation-not-switched'],
  [{ ...shown, sourceIdentityMatched: undefined }, 'in-progress'],
  [shown, 'insufficient-evidence'],
  [{ ...shown, contentChanged: true }, 'success-changed'],
  [{ ...shown, contentChanged: false }, 'same-content'],
])('%j is %s', (change, outcome) => {
  expect(classifySafeGenerationOutcome({ ...nothing, ...change })).toBe(outcome)
})

// The number 1 is truthy and would pass as sealed in a plain condition, so the check has to refuse
// it by type.
it('gives no verdict on evidence that it does not know', () => {
  expect(() => classifySafeGenerationOutcome({ ...nothing, sealed: 1 } as never)).toThrow(
    'SAFE_DIAGNOSTICS_SCHEMA_INVALID',
  )
})
