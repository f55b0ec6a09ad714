/*
 * Turns unknown values into three kinds of frozen record: the identity of a run, the proof that
 * links two model calls, and the snapshot of an input admission. The cleaners first fix the set of
 * keys, then check the fields one by one and build the result from what was checked. The snapshot
 * is also checked across its fields, because several of them repeat or follow from others.
 */
import {
  normalizeCloudInputTokenBudget,
  normalizeCloudModelContextTokens,
  normalizeCloudProcessStreamCapability,
  cloudInputTokenBudgetMatchesContextTokens,
  type CloudInputTokenBudget,
} from '#shared/models/cloud/assistant-context.ts'
import { deepFreeze } from '#shared/kit/canonical-json.ts'
import { runScope } from '#shared/kit/runtime-scopes.ts'
import type { ProviderProcessRunIdentity } from '../types.ts'
import { CLIENT_RUN_ID, DIGEST, exact, fail, GENERATION_KEY, LOCAL_ID, safeId, safeTime } from './fields.ts'

/** Absent and empty are the same here. */
const orAbsent = (value: unknown, pattern: RegExp, label: string): string | undefined =>
  value === undefined || value === '' ? undefined : safeId(value, pattern, label)

/**
 * An unlisted key is refused before a field is looked at. The two optional fields may be missing
 * or empty, but a text that is present must match its pattern.
 */
export function cleanIdentity(value: unknown): ProviderProcessRunIdentity {
  const given = exact(
    value,
    ['scope', 'requestId', 'clientRunId', 'requestDigest', 'capability', 'createdAt'],
    ['generationKey', 'modelCallRef'],
    'provider process identity',
  )
  const scope = runScope(given.scope)
  const requestId = safeId(given.requestId, LOCAL_ID, 'request id')
  const clientRunId = safeId(given.clientRunId, CLIENT_RUN_ID, 'client run id')
  const requestDigest = safeId(given.requestDigest, DIGEST, 'request digest')
  // The normalizer gives no value for a capability it does not accept, and that becomes the
  // store's own fault here.
  const capability =
    normalizeCloudProcessStreamCapability(given.capability) ?? fail('INVALID', 'provider process capability is invalid')
  const createdAt = safeTime(given.createdAt, 'creation time')
  const generationKey = orAbsent(given.generationKey, GENERATION_KEY, 'generation key')
  const modelCallRef = orAbsent(given.modelCallRef, LOCAL_ID, 'model call reference')
  // Spreading undefined adds nothing, so an absent key leaves no member behind. A record given
  // with empty texts and one given without them thus come out alike and share a digest.
  return deepFreeze({
    scope,
    requestId,
    clientRunId,
    requestDigest,
    capability,
    createdAt,
    ...(generationKey && { generationKey }),
    ...(modelCallRef && { modelCallRef }),
  })
}

/**
 * The keys are the required id fields and the type is derived from them; the values are the labels
 * used in errors. An id added here becomes required at once, and proofs already written without it
 * are refused.
 */
const PROOF_IDS = {
  previousModelCallRef: 'previous model call reference',
  nextModelCallRef: 'next model call reference',
  clarificationItemId: 'clarification item id',
  completedEventId: 'completed event id',
  requiredEventId: 'clarification required event id',
  answeredEventId: 'clarification answered event id',
  preparedEventId: 'prepared event id',
} as const

/** Shows by the run's own events that a question was asked and answered between two model calls. */
export type GenerationProof = Readonly<Record<keyof typeof PROOF_IDS | 'evidenceDigest', string>>

/**
 * The ids share one pattern and are checked in a loop, while the digest has a stricter pattern and
 * is checked on its own.
 */
export function cleanGenerationProof(value: unknown): GenerationProof {
  const names = Object.keys(PROOF_IDS) as (keyof typeof PROOF_IDS)[]
  const given = exact(value, [...names, 'evidenceDigest'], [], 'provider generation proof')
  const ids = names.map((name) => [name, safeId(given[name], LOCAL_ID, PROOF_IDS[name])])
  const evidenceDigest = safeId(given.evidenceDigest, DIGEST, 'generation evidence digest')
  return Object.freeze({ ...Object.fromEntries(ids), evidenceDigest }) as GenerationProof
}

/** What the service answered when it was asked whether the frozen request fits the model. */
export interface InputAdmissionSnapshot {
  readonly schema: 'provider-input-admission-v1'
  readonly protocol: 'runtime-input-tokens-v1'
  readonly requestDigest: string
  readonly contextTokens: number
  readonly admissionTokens: number
  /**
   * Repeats the limit held in the token budget below; the cleaner refuses a snapshot where the two
   * differ.
   */
  readonly maxInputTokens: number
  /**
   * Follows from the two counts above and is checked against them, so it cannot be set
   * independently.
   */
  readonly fits: boolean
  readonly inputTokenBudget: CloudInputTokenBudget
  readonly checkedAt: number
}

const SNAPSHOT_KEYS = [
  'schema',
  'protocol',
  'requestDigest',
  'contextTokens',
  'admissionTokens',
  'maxInputTokens',
  'fits',
  'inputTokenBudget',
  'checkedAt',
] as const

export function cleanInputAdmissionSnapshot(value: unknown): InputAdmissionSnapshot {
  const label = 'provider input admission snapshot'
  const given = exact(value, SNAPSHOT_KEYS, [], label)
  const requestDigest = safeId(given.requestDigest, DIGEST, 'provider request body digest')
  const checkedAt = safeTime(given.checkedAt, 'provider input admission time')
  const { admissionTokens, maxInputTokens } = given
  const inputTokenBudget = normalizeCloudInputTokenBudget(given.inputTokenBudget)
  const contextTokens = normalizeCloudModelContextTokens(given.contextTokens)
  // The verdict must agree with its own numbers. With 1000 tokens as the limit, an admission of
  // 1000 has to say that it fits and one of 1001 that it does not; the opposite answer is refused
  // in both cases.
  const isWhole =
    given.schema === 'provider-input-admission-v1' &&
    given.protocol === 'runtime-input-tokens-v1' &&
    Number.isSafeInteger(admissionTokens) &&
    (admissionTokens as number) >= 0 &&
    maxInputTokens === inputTokenBudget?.maxInputTokens &&
    given.fits === (admissionTokens as number) <= (maxInputTokens as number) &&
    cloudInputTokenBudgetMatchesContextTokens(contextTokens, inputTokenBudget)
  if (!isWhole) fail('INVALID', `${label} is invalid`)
  // The budget is replaced by its normalized form. The context size is normalized for the
  // comparison alone, and the given value is what stays in the record.
  return deepFreeze({ ...given, requestDigest, checkedAt, inputTokenBudget }) as InputAdmissionSnapshot
}
