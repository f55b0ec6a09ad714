/*
 * Rebuilds typed result fields from stored data about a generation. The main path normalizes the
 * asset list, settles on a primary asset, checks both against the stored policy, and only then
 * builds the fields. A pending video artifact takes the same path with a fixed default asset id
 * and adds a token and a time that it can't do without. A malformed identity is dropped, whereas a
 * breach of the result policy throws a coded error.
 */
import { codedError } from '#shared/kit/errors.ts'
import { exactRecord, hex64, id, literal, orNull, refuse, text } from '#shared/kit/records.ts'
import { asRecord, asText, withoutAbsent, type UnknownRecord } from '#shared/kit/values.ts'
import { RESULT_POLICIES } from '../constants.ts'
import type {
  GenerationResultFields,
  GenerationResultIdentity,
  MediaAsset,
  MediaKind,
  PendingGeneratedArtifact,
} from '../types.ts'
import { normalizeArtifactVersions } from './artifact-versions.ts'
import { choice, filled, nonBlank, nonEmpty, positive } from './fields.ts'
import { isMidjourneyAsset, normalizeMediaAsset, normalizeMediaAssets } from './media-assets.ts'

export const GENERATION_RESULT_IDENTITY_SCHEMA = 'canvas-generation-result-identity-v2'
const IDENTITY_KEYS = [
  'schema',
  'planDigest',
  'outcomeDigest',
  'executionRequestId',
  'generationAttemptId',
  'taskId',
  'inputSignature',
] as const
const MAX_INPUT_SIGNATURE_LENGTH = 128 * 1024

export function readGenerationResultIdentity(value: unknown): GenerationResultIdentity | undefined {
  if (value === undefined) return undefined
  const fail = refuse('GENERATION_RESULT_IDENTITY_INVALID')
  const identity = orNull((): GenerationResultIdentity => {
    const record = exactRecord(value, IDENTITY_KEYS, fail)
    return Object.freeze({
      schema: literal(record.schema, GENERATION_RESULT_IDENTITY_SCHEMA, fail),
      planDigest: hex64(record.planDigest, fail),
      outcomeDigest: hex64(record.outcomeDigest, fail),
      executionRequestId: id(record.executionRequestId, fail),
      generationAttemptId: id(record.generationAttemptId, fail),
      taskId: id(record.taskId, fail),
      inputSignature: text(record.inputSignature, { maxLength: MAX_INPUT_SIGNATURE_LENGTH }, fail),
    })
  })
  // A null from orNull becomes undefined, the answer for a missing identity too, so callers can't
  // tell a malformed one from none.
  return identity ?? undefined
}

export function normalizeGenerationResultFields(
  data: unknown,
  defaultAssetId: string,
  kind: MediaKind,
): GenerationResultFields {
  const stored = asRecord(data)
  // The list is needed first: when `generatedAsset` yields nothing, the first listed asset of the
  // wanted kind becomes the primary.
  const listed = normalizeMediaAssets(stored.generatedAssets)
  const primary =
    normalizeMediaAsset(stored.generatedAsset, defaultAssetId) ?? listed.find((asset) => asset.type === kind)
  // Throws before any field is built, so a breach never yields a partial result.
  assertResultPolicy(stored, kind, primary, listed)
  const isTranscript = kind === 'audio' && stored.artifactOutputKind === 'transcript' && nonBlank(stored.artifactOutput)
  // Under this policy the stored list stays as it is, since the check above has made sure that it
  // holds the primary, if there is one.
  const keepsList = stored.generationResultPolicy === 'media-result-v1'
  return withoutAbsent<GenerationResultFields>({
    generationResultIdentity: readGenerationResultIdentity(stored.generationResultIdentity),
    artifactOutput: nonEmpty(stored.artifactOutput),
    artifactOutputKind: isTranscript ? 'transcript' : undefined,
    artifactVersions: filled(normalizeArtifactVersions(stored.artifactVersions)),
    generatedAsset: primary,
    generatedAssets: filled(keepsList || !primary ? listed : mergePrimary(kind, primary, listed)),
  })
}

function assertResultPolicy(
  stored: UnknownRecord,
  kind: MediaKind,
  primary: MediaAsset | undefined,
  listed: readonly MediaAsset[],
): void {
  const policy = stored.generationResultPolicy
  if (policy === 'text-result-v1' && (kind !== 'audio' || !stored.transcriptionResult)) {
    throw codedError('TEXT_RESULT_INVALID')
  }
  if (policy !== 'media-result-v1') return
  if (kind === 'image') throw codedError('MEDIA_RESULT_KIND_INVALID')
  // Only a separately stored primary can fail here; one picked from the list matches itself, and
  // no primary at all passes.
  if (primary && !listed.some((asset) => isSameFile(asset, primary))) {
    throw codedError('MEDIA_RESULT_PRIMARY_IDENTITY_INVALID')
  }
}

/**
 * All three must be equal, so the same id and path with another content hash is a different file.
 */
export function isSameFile(a: MediaAsset, b: MediaAsset): boolean {
  return a.id === b.id && a.path === b.path && a.contentSha256 === b.contentSha256
}

/** A Midjourney grid and its candidates keep their order whichever of them is shown. */
function mergePrimary(kind: MediaKind, primary: MediaAsset, listed: readonly MediaAsset[]): MediaAsset[] {
  // The primary may itself come from `listed`, so the joined list can hold it twice and is
  // normalized again.
  const keepsOrder = kind === 'image' && listed.some(isMidjourneyAsset)
  return normalizeMediaAssets(keepsOrder ? [...listed, primary] : [primary, ...listed])
}

export function normalizePendingGeneratedArtifact(value: unknown): PendingGeneratedArtifact | undefined {
  const stored = asRecord(value)
  const token = asText(stored.token).trim()
  const generatedAt = positive(stored.generatedAt)
  // Runs before the check for required fields, so a policy breach throws even when the token is
  // missing.
  const result = normalizeGenerationResultFields(stored, 'v2-video-pending', 'video')
  if (!token || !generatedAt || !result.generatedAsset) return undefined
  return withoutAbsent<PendingGeneratedArtifact>({
    ...result,
    generatedAsset: result.generatedAsset,
    generationResultPolicy: choice(stored.generationResultPolicy, RESULT_POLICIES),
    generatedAt,
    runMessage: nonEmpty(stored.runMessage),
    runModelTitle: nonEmpty(stored.runModelTitle),
    routeLineId: nonEmpty(stored.routeLineId),
    routeLineName: nonEmpty(stored.routeLineName),
    token,
  })
}
