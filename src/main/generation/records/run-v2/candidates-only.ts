/*
 * Decides whether a run's results may be checked against a narrower profile than the one it was
 * prepared with. Control normally enters at profileFor, which keeps the prepared profile when
 * there is no record and otherwise hands the status's task, digest and expiry to clean as
 * expectations. There the request must be eligible, then the record's shape, its identity and its
 * values are checked in that order. Last, the narrowed profile is worked out anew from the
 * request, so a record cannot bring limits of its own. No state is kept between calls.
 */
import { IMAGE_PROTOCOL_V3 } from '#shared/models/midjourney/image-controls.ts'
import { assertImageOutputEnvelope } from '#shared/models/midjourney/image-output.ts'
import type { RunInputProfile } from '#shared/models/protocols/run-v2/capability.ts'
import { clone, exact, fail, id, oneOf, sha, utc } from '#shared/models/protocols/run-v2/core.ts'
import type { GenerationRunStatus } from '#shared/models/protocols/run-v2/replies.ts'
import { assertPrepared, type PreparedRequest, profileOf, resultProfileDigest, sameJson } from './request.ts'

// A 2K grid request asks for a grid and four candidates. This record proves that one task delivered the candidates alone.

export const PROTOCOL = 'mj-candidates-v1'
export const REASON = 'MJ_CANDIDATES_ONLY_DELIVERY'

const CANDIDATE_COUNT = 4
const EXPECTED_KEYS = ['taskId', 'accountId', 'resultDigest', 'fundingState', 'expiresAt'] as const
const RECORD_KEYS = [
  ...EXPECTED_KEYS,
  'ok',
  'protocol',
  'appId',
  'clientRunId',
  'requestDigest',
  'birth',
  'validation',
  'evidenceDigest',
  'reasonCode',
] as const

export interface CandidatesOnlyValidation {
  readonly ok: true
  readonly protocol: typeof PROTOCOL
  readonly appId: string
  readonly accountId: string
  readonly clientRunId: string
  readonly taskId: string
  readonly requestDigest: string
  readonly birth: Readonly<Record<'profileId' | 'capabilityRevision' | 'resultProfileDigest', string>>
  readonly validation: Pick<RunInputProfile, 'resultProfile' | 'resultLimits'> & { readonly profileDigest: string }
  readonly evidenceDigest: string
  readonly resultDigest: string
  readonly fundingState: 'review_required' | 'captured'
  readonly reasonCode: typeof REASON
  readonly expiresAt: string
}

/**
 * A key left undefined is not compared at all. Null is compared strictly, so it refuses a record
 * that carries a string there.
 */
export type Expectations = { readonly [Key in (typeof EXPECTED_KEYS)[number]]?: string | null } & {
  readonly now?: number
}

/**
 * Both conditions count: the same protocol at another resolution gives false, and so does a
 * profile without image controls.
 */
export function eligible(prepared: PreparedRequest): boolean {
  const { imageControls } = profileOf(assertPrepared(prepared))
  return imageControls?.protocol === IMAGE_PROTOCOL_V3 && imageControls.resolution === '2K'
}

function isOfRun(record: CandidatesOnlyValidation, { body, requestDigest }: PreparedRequest, expected: Expectations) {
  return (
    record.ok === true &&
    record.protocol === PROTOCOL &&
    record.reasonCode === REASON &&
    record.appId === body.appId &&
    record.clientRunId === body.clientRunId &&
    record.requestDigest === requestDigest &&
    record.birth.profileId === body.profileId &&
    record.birth.capabilityRevision === body.capabilityRevision &&
    EXPECTED_KEYS.every((key) => expected[key] === undefined || expected[key] === record[key])
  )
}

export function clean(
  value: unknown,
  prepared: PreparedRequest,
  expected: Expectations = {},
): CandidatesOnlyValidation {
  if (!eligible(prepared)) fail('MJ_VALIDATION_UNSUPPORTED')
  const record = exact(clone(value), RECORD_KEYS) as CandidatesOnlyValidation
  // isOfRun reads into birth, so its shape has to be settled before the identity check.
  exact(record.birth, ['profileId', 'capabilityRevision', 'resultProfileDigest'])
  exact(record.validation, ['resultProfile', 'resultLimits', 'profileDigest'])
  if (!isOfRun(record, prepared, expected)) fail('MJ_VALIDATION_IDENTITY')
  id(record.taskId)
  id(record.accountId)
  sha(record.evidenceDigest)
  sha(record.resultDigest)
  // Without expected.now the bound is -Infinity, so an old record can still be read. With it, an
  // expiry equal to now already counts as expired.
  if (utc(record.expiresAt) <= (expected.now ?? -Infinity)) fail('MJ_VALIDATION_EXPIRED')
  oneOf(record.fundingState, ['review_required', 'captured'])
  if (record.birth.resultProfileDigest !== prepared.resultProfileDigest) fail('MJ_VALIDATION_BIRTH')

  const { resultProfile, resultLimits } = profileOf(prepared)
  // The grid rule drops out, maxAssets becomes 4 and the other limits stay as prepared. The digest
  // covers exactly these two fields, so the record must agree in content and in digest.
  const narrowed = {
    resultProfile: resultProfile.filter(({ role }) => role === 'candidate'),
    resultLimits: { ...resultLimits, maxAssets: CANDIDATE_COUNT },
  }
  if (!sameJson(record.validation, { ...narrowed, profileDigest: resultProfileDigest(narrowed) }))
    fail('MJ_VALIDATION_SCOPE')
  assertImageOutputEnvelope(narrowed, '2K', true)
  return record
}

/** The profile against which the results of this task are checked. */
export function profileFor(prepared: PreparedRequest, record: unknown, status: GenerationRunStatus): RunInputProfile {
  // Without a record the task is held to the whole prepared profile, grid included. With one, no
  // time is passed on, so the expiry is compared with the status and not with the clock.
  if (record === undefined || record === null) return profileOf(prepared)
  const { taskId, resultDigest, resultExpiresAt: expiresAt } = status
  const { resultProfile, resultLimits } = clean(record, prepared, { taskId, resultDigest, expiresAt }).validation
  return { ...profileOf(prepared), resultProfile, resultLimits }
}
