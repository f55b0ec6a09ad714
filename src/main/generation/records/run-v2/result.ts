/*
 * Checks a run's result against its status, its prepared request and the profile that applies.
 * Live and stored results take the same path through check; a null live argument turns off the
 * clock, readiness and address tests. The envelope is compared with the status first, then each
 * output is matched to a rule in order, and the digest over the outputs is recomputed last. A
 * result passes whole or the check fails with a reason.
 */
import { utf8Length } from '#primitives'
import type { RunInputProfile } from '#shared/models/protocols/run-v2/capability.ts'
import { clone, exact, fail, id, integer, PROTOCOL, sha, terminal, utc } from '#shared/models/protocols/run-v2/core.ts'
import { hasImageMinimum } from '#shared/models/protocols/run-v2/profile.ts'
import {
  assetKeys,
  type GenerationRunStatus,
  type GenerationRunV2Result,
  type ResultAsset,
  resultDigest,
  type ResultOutput,
  type StableResult,
} from '#shared/models/protocols/run-v2/replies.ts'
import type { RequestInput } from '#shared/models/protocols/run-v2/request-body.ts'
import {
  type DurationLimits,
  type PictureLimits,
  type ResultLimitsByKind,
  type ResultRule,
  validateRules,
} from '#shared/models/protocols/run-v2/result-rules.ts'
import { orNull } from '#shared/kit/records.ts'
import { asRecord, isFiniteNumber, isOneOf } from '#shared/kit/values.ts'
import { signedAssetUrl } from '#main/media/decoding/signed-asset-url.ts'
import { profileFor } from './candidates-only.ts'
import { fitsFormat } from './delivery-limits.ts'
import { ackFields, assertPrepared, type PreparedRequest } from './request.ts'

type Parameters = RequestInput['parameters']
type MediaRule = Exclude<ResultRule, { kind: 'text' }>

const RESULT_KEYS = ['ok', 'protocol', 'taskId', 'outputKind', 'state', 'resultDigest', 'outputs', 'expiresAt'] as const
/**
 * Both sides run from 1 to 999 without leading zeros, so "16:9" matches while "0:1", "16:09" and
 * "1000:1" do not.
 */
const RATIO = /^([1-9]\d{0,2}):([1-9]\d{0,2})$/

export interface LiveResultOptions {
  readonly now: number
  readonly apiOrigin: string
  readonly allowLoopback?: boolean
  readonly resultValidation?: unknown
}

/**
 * Cross-multiplies instead of dividing, so no rounding enters. For 1920 by 1088 at 16:9 the
 * deviation is |17,280 − 17,408| = 128, and 128,000 must not exceed the tolerance times 17,408: 8
 * per mille passes, 7 does not. The tolerance must be a whole number, as BigInt throws on a
 * fraction.
 */
function hasRequestedRatio(width: bigint, height: bigint, tolerancePermille: number, { aspectRatio }: Parameters) {
  const [, across, down] = RATIO.exec(String(aspectRatio)) ?? []
  // A request without a readable ratio, such as "auto", cannot satisfy a rule that demands the
  // requested one.
  if (!across || !down) return false
  const deviation = width * BigInt(down) - height * BigInt(across)
  return (deviation < 0n ? -deviation : deviation) * 1000n <= BigInt(tolerancePermille) * height * BigInt(across)
}

function checkPicture(
  asset: ResultAsset,
  rule: PictureLimits & { readonly minPixels?: number },
  parameters: Parameters,
) {
  const width = BigInt(integer(asset.width, rule.width.min, rule.width.max))
  const height = BigInt(integer(asset.height, rule.height.min, rule.height.max))
  // The sides are multiplied as BigInt, so the product stays exact; JavaScript compares a BigInt
  // with a plain number by value.
  if (width * height > rule.maxPixels || width * height < (rule.minPixels ?? 0)) fail('RESULT_DIMENSIONS')
  const { mode, tolerancePermille } = rule.aspectRatio
  if (mode === 'request' && !hasRequestedRatio(width, height, tolerancePermille, parameters)) fail('RESULT_DIMENSIONS')
}

function checkDuration(asset: ResultAsset, rule: DurationLimits, { durationSeconds }: Parameters): void {
  const duration = integer(asset.durationMs, rule.durationMs.min, rule.durationMs.max)
  // A request without a numeric duration counts as not matched, which matters only in requested
  // mode. With 10 seconds and a tolerance of 1000 ms, 9000 to 11,000 ms agree.
  const isAsRequested =
    isFiniteNumber(durationSeconds) && Math.abs(duration - durationSeconds * 1000) <= rule.durationToleranceMs
  if (rule.durationMode === 'requested' && !isAsRequested) fail('RESULT_DURATION')
}

function soundAgrees(asset: ResultAsset, rule: MediaRule, parameters: Parameters): boolean {
  if (rule.kind === 'image') return true
  if (rule.kind === 'video') {
    // The rule either fixes whether a video has sound or defers to the request. If the request
    // leaves audioEnabled unset, the type test below refuses the video, even when hasAudio is
    // missing as well.
    const expected = rule.limits.hasAudio === 'request' ? parameters.audioEnabled : rule.limits.hasAudio
    return typeof expected === 'boolean' && asset.hasAudio === expected
  }
  const { sampleRatesHz, channels } = rule.limits
  return (
    isOneOf(asset.sampleRateHz, sampleRatesHz) &&
    isOneOf(asset.channels, channels) &&
    fitsFormat(asset.mimeType, parameters)
  )
}

function limitsFor(asset: ResultAsset, rule: MediaRule, parameters: Parameters): void {
  id(asset.id)
  sha(asset.sha256)
  integer(asset.sizeBytes, 1, rule.limits.maxAssetBytes)
  if (asset.kind !== rule.kind || !rule.limits.mimeTypes.includes(asset.mimeType)) fail('RESULT_ASSET')
  // A video goes through both the picture and the duration check; an image skips the second and
  // audio the first.
  if (rule.kind !== 'audio') checkPicture(asset, rule.limits, parameters)
  if (rule.kind !== 'image') checkDuration(asset, rule.limits, parameters)
  if (!soundAgrees(asset, rule, parameters)) fail('RESULT_AUDIO')
}

function textBytes(output: ResultOutput, { allowEmpty, maxUtf8Bytes }: ResultLimitsByKind['text']): number {
  const { text } = exact(output, ['role', 'index', 'text'])
  // The limit counts UTF-8 bytes and not characters: "é" takes two. An empty string passes only
  // where the rule allows it.
  const fits = typeof text === 'string' && (allowEmpty || text !== '') && utf8Length(text) <= maxUtf8Bytes
  return fits ? utf8Length(text) : fail('RESULT_TEXT')
}

function checkOutputs(
  { outputs, expiresAt }: GenerationRunV2Result,
  { resultProfile: rules, resultLimits }: RunInputProfile,
  parameters: Parameters,
  live: LiveResultOptions | null,
): void {
  // Keyed by the rule object itself. The closures below share these counters, so they belong to
  // one result and start anew with each call.
  const counts = new Map<ResultRule, number>()
  const assetIds = new Set<string>()
  const totals = { assets: 0, text: 0 }
  let lastPlace = 0

  function ruleInOrder(output: ResultOutput): ResultRule {
    const place = rules.findIndex(({ role }) => role === asRecord(output).role)
    const rule = rules[place]
    // Outputs must follow the order of the rules, and the indexes of each role must run 0, 1, 2
    // without gaps. An unknown role gives place −1 and so no rule. Staying at the same place is
    // allowed, going back is not.
    if (!rule || place < lastPlace || output.index !== (counts.get(rule) ?? 0)) return fail('RESULT_ORDER')
    lastPlace = place
    counts.set(rule, output.index + 1)
    return rule
  }

  function assetBytes(output: ResultOutput, rule: MediaRule): number {
    // The address is a required key in a live result and a forbidden one in a stored result.
    const keys = [...assetKeys(rule.kind), 'expiresAt', ...(live ? ['url'] : [])]
    const asset = exact(exact(output, ['role', 'index', 'asset']).asset, keys) as unknown as ResultAsset
    limitsFor(asset, rule, parameters)
    // Asset ids are unique across all roles, and each asset must carry the same expiry as the
    // whole result.
    if (assetIds.has(asset.id) || asset.expiresAt !== expiresAt) fail('RESULT_ASSET')
    assetIds.add(asset.id)
    if (live && !orNull(() => signedAssetUrl(asset.url, asset.id, live.apiOrigin, live))) fail('ASSET_URL')
    return asset.sizeBytes
  }

  for (const output of outputs) {
    const rule = ruleInOrder(output)
    if (rule.kind === 'text') totals.text += textBytes(output, rule.limits)
    else totals.assets += assetBytes(output, rule)
  }
  // Can run only after the last output, since a missing role shows up as a count of 0. A rule with
  // a minimum of 0 may stay unused.
  const isCounted = (rule: ResultRule, count = counts.get(rule) ?? 0) => count >= rule.min && count <= rule.max
  if (!rules.every((rule) => isCounted(rule))) fail('RESULT_COUNT')
  // Each file has already met its own limit; this bounds the sums, with files and text counted
  // apart.
  if (totals.assets > resultLimits.maxTotalAssetBytes || totals.text > resultLimits.maxTotalTextUtf8Bytes)
    fail('RESULT_LIMIT')
}

/**
 * The expiry must equal the status's value exactly, not merely denote the same instant. The
 * terminal test keeps out results of runs still in progress.
 */
function isOfStatus(reply: GenerationRunV2Result, status: GenerationRunStatus): boolean {
  return (
    reply.ok === true &&
    reply.protocol === PROTOCOL &&
    (['taskId', 'outputKind', 'state'] as const).every((key) => reply[key] === status[key]) &&
    terminal(reply.state) &&
    reply.expiresAt === status.resultExpiresAt &&
    Array.isArray(reply.outputs)
  )
}

function check(
  value: unknown,
  status: GenerationRunStatus,
  request: PreparedRequest,
  validation: unknown,
  live: LiveResultOptions | null,
): GenerationRunV2Result {
  const copy = clone(value)
  const prepared = assertPrepared(request)
  // A validation can change which profile applies, so the rules are validated after this choice
  // and on the profile really used.
  const profile = profileFor(prepared, validation, status)
  validateRules(profile.resultProfile, profile.resultLimits, hasImageMinimum(profile))
  ackFields(status, prepared)
  const reply = exact(copy, RESULT_KEYS) as GenerationRunV2Result
  const { taskId, outputKind, outputs } = reply
  if (!isOfStatus(reply, status)) fail('RESULT')
  const expiry = utc(reply.expiresAt)
  // The expiry instant itself is already too late. With no live options the test is skipped.
  if (live && integer(live.now) >= expiry) fail('RESULT_EXPIRED')
  if (reply.resultDigest !== status.resultDigest) fail('RESULT')
  // A failed or canceled run must have no outputs and a null digest. It returns here, before the
  // tests that demand at least one output.
  if (reply.state !== 'succeeded') return outputs.length === 0 && reply.resultDigest === null ? reply : fail('RESULT')
  if ((live && !status.resultReady) || outputs.length === 0 || outputs.length > profile.resultLimits.maxAssets)
    fail('RESULT')
  checkOutputs(reply, profile, prepared.body.input.parameters, live)
  // The earlier comparison shows only that result and status quote the same digest. This one ties
  // that digest to the task, the output kind and the outputs received.
  return reply.resultDigest === resultDigest(taskId, outputKind, outputs) ? reply : fail('DIGEST')
}

export function cleanResult(
  value: unknown,
  status: GenerationRunStatus,
  prepared: PreparedRequest,
  options: LiveResultOptions,
): GenerationRunV2Result {
  return check(value, status, prepared, options.resultValidation, options)
}

/** A stored result has no addresses, and stays valid after its expiry. */
export function cleanStableResult(
  value: unknown,
  status: GenerationRunStatus,
  prepared: PreparedRequest,
  resultValidation?: unknown,
): StableResult {
  return check(value, status, prepared, resultValidation, null)
}
