/*
 * Exercises the result checks and the delivery check with profiles and outputs that each break one
 * rule. The fixtures build a prepared request, a result and a status that agree, so a refusal can
 * be traced to the single change a case makes. Results are tried live, with a clock and an API
 * origin, and stored, without addresses. The last group asks whether a profile could be delivered
 * at all, before any result exists.
 */
import { describe, expect, it } from 'vitest'
import type { RunInputProfile } from '#shared/models/protocols/run-v2/capability.ts'
import { type ResultAsset, type ResultOutput, stableResult } from '#shared/models/protocols/run-v2/replies.ts'
import { changed, HEX, IMAGE_PROFILE, imageResult, IMAGINE_PROFILE } from '#shared/models/protocols/testing.ts'
import {
  API_ORIGIN,
  at,
  picture,
  PREPARED,
  preparedFor,
  RESULT,
  START,
  SUCCEEDED,
  success,
} from '../../runs/v2/testing.ts'
import { assertProfileDeliverable } from './delivery-limits.ts'
import { resultProfileDigest } from './request.ts'
import { cleanResult, cleanStableResult } from './result.ts'

/**
 * One grid and four candidates make five assets, which is why maxAssets is raised to 5. Other
 * limits stay those of IMAGINE_PROFILE, which the narrowed proof below relies on.
 */
const GRID_PROFILE: RunInputProfile = {
  ...IMAGINE_PROFILE,
  specId: 'hd',
  imageControls: { protocol: 'mj-imagine-v3', resolution: '2K' },
  resultProfile: [imageResult('grid', 1, 15_200_000), imageResult('candidate', 4, 3_800_000)],
  resultLimits: { ...IMAGINE_PROFILE.resultLimits, maxAssets: 5 },
}
/**
 * A single allowed ratio makes 16:9 the requested one, so the size cases below can be worked out
 * by hand.
 */
const WIDE_PROFILE = changed(IMAGE_PROFILE, 'parameterSchema.aspectRatio', {
  type: 'enum',
  values: ['16:9'],
  default: '16:9',
})

const GRID: ResultOutput = { role: 'grid', index: 0, asset: picture('grid', { width: 4000, height: 4000 }) }
const main = (changes: Partial<ResultAsset>): ResultOutput[] => [
  { role: 'main', index: 0, asset: picture('a', changes) },
]
/**
 * Indexes are given by the caller and not counted up, so a case can leave a gap, as candidates(0,
 * 1, 3) does.
 */
const candidates = (...indexes: number[]): ResultOutput[] =>
  indexes.map((index) => ({ role: 'candidate', index, asset: picture(`c${index}`, { width: 2000, height: 2000 }) }))

/**
 * Result and status come from the same success call and so agree with each other; what a case
 * changes lies in the outputs or the validation.
 */
function check(profile: RunInputProfile, outputs: readonly ResultOutput[], resultValidation?: unknown) {
  const prepared = preparedFor(profile)
  const { result, status } = success(outputs, prepared)
  return cleanResult(result, status, prepared, { now: START, apiOrigin: API_ORIGIN, resultValidation })
}

describe('a result', () => {
  // Candidates before the grid step back from rule place 1 to 0. Indexes 0, 1, 3 break at the
  // third candidate, where 2 is due. Three candidates in good order pass that test and fail only
  // in the final count. The changed id makes the first candidate repeat the grid's. The address
  // cases try a foreign host, a path with a parent step, and an extra query parameter.
  it.each<[string, RunInputProfile, ResultOutput[]]>([
    ['RESULT_ORDER', GRID_PROFILE, [...candidates(0, 1, 2, 3), GRID]],
    ['RESULT_ORDER', GRID_PROFILE, [GRID, ...candidates(0, 1, 3)]],
    ['RESULT_COUNT', GRID_PROFILE, [GRID, ...candidates(0, 1, 2)]],
    ['RESULT_ASSET', GRID_PROFILE, changed([GRID, ...candidates(0, 1, 2, 3)], '1.asset.id', 'grid')],
    ['RESULT_DIMENSIONS', GRID_PROFILE, [{ role: 'grid', index: 0, asset: picture('grid') }]],
    ['RESULT_DIMENSIONS', WIDE_PROFILE, main({ width: 1920, height: 1100 })],
    ['ASSET_URL', IMAGE_PROFILE, main({ url: 'https://elsewhere.example/runtime/assets/a/image.png?token=t' })],
    ['ASSET_URL', IMAGE_PROFILE, main({ url: `${API_ORIGIN}/runtime/assets/b/../a/image.png?token=t` })],
    ['ASSET_URL', IMAGE_PROFILE, main({ url: `${API_ORIGIN}/runtime/assets/a/image.png?token=t&next=u` })],
  ])('is refused as %s (%#)', (reason, profile, outputs) => {
    expect(() => check(profile, outputs)).toThrow(`GENERATION_RUN_V2_${reason}`)
  })

  it('may be off its ratio within the tolerance, but never off its digest', () => {
    // For 16:9, 1920 by 1088 gives 1920 × 9 − 1088 × 16 = −128 against 17,408, about 7.4 per
    // mille. The refused 1920 by 1100 gives −320 against 17,600, about 18.2 per mille.
    expect(check(WIDE_PROFILE, main({ width: 1920, height: 1088 })).outputs).toHaveLength(1)
    // The new hash is well formed and the result still quotes the status's digest, so the change
    // shows only when the digest is computed again from the outputs.
    const swapped = changed(stableResult(RESULT), 'outputs.0.asset.sha256', 'b'.repeat(64))
    expect(() => cleanStableResult(swapped, SUCCEEDED, PREPARED)).toThrow('GENERATION_RUN_V2_DIGEST')
  })

  it('expires while live, and is stored only without its addresses', () => {
    expect(() => cleanResult(RESULT, SUCCEEDED, PREPARED, { now: START + 610_000, apiOrigin: API_ORIGIN })).toThrow(
      'RESULT_EXPIRED',
    )
    // resultReady is false here on purpose: it is required of a live result, while a stored one is
    // accepted without it.
    expect(cleanStableResult(stableResult(RESULT), { ...SUCCEEDED, resultReady: false }, PREPARED).state).toBe(
      'succeeded',
    )
    // RESULT still carries its asset addresses, and the stored form's exact key list has no place
    // for them.
    expect(() => cleanStableResult(RESULT, SUCCEEDED, PREPARED)).toThrow('CONTRACT')
  })

  it('may lack its grid only with the proof for this very task', () => {
    const outputs = candidates(0, 1, 2, 3)
    const prepared = preparedFor(GRID_PROFILE)
    // Dropping the first rule removes the grid, and the limits go back to those of
    // IMAGINE_PROFILE, without the raised asset count.
    const narrowed = { resultProfile: GRID_PROFILE.resultProfile.slice(1), resultLimits: IMAGINE_PROFILE.resultLimits }
    // The proof names the original profile under birth and the narrowed one under validation, each
    // with its own digest. The result digest can come from a success call without the prepared
    // request, since it depends on the task, the output kind and the outputs.
    const proof = {
      ok: true,
      protocol: 'mj-candidates-v1',
      appId: 'app',
      accountId: 'account',
      clientRunId: 'run-1',
      taskId: 'task-1',
      requestDigest: prepared.requestDigest,
      birth: { profileId: 'imagine', capabilityRevision: 'r1', resultProfileDigest: prepared.resultProfileDigest },
      validation: { ...narrowed, profileDigest: resultProfileDigest(narrowed) },
      evidenceDigest: HEX,
      resultDigest: success(outputs).result.resultDigest,
      fundingState: 'captured',
      reasonCode: 'MJ_CANDIDATES_ONLY_DELIVERY',
      expiresAt: at(610),
    }
    expect(check(GRID_PROFILE, outputs, proof).outputs).toHaveLength(4)
    // The same four candidates without proof are held to the full profile, where the grid's count
    // is 0.
    expect(() => check(GRID_PROFILE, outputs)).toThrow('RESULT_COUNT')
    expect(() => check(GRID_PROFILE, outputs, { ...proof, taskId: 'other' })).toThrow('MJ_VALIDATION_IDENTITY')
    // Raising maxAssets to 5 restores the limit of the full profile, which the proof was meant to
    // narrow.
    expect(() => check(GRID_PROFILE, outputs, changed(proof, 'validation.resultLimits.maxAssets', 5))).toThrow(
      'MJ_VALIDATION_SCOPE',
    )
  })
})

describe('a profile is deliverable', () => {
  // The changes are spread last, so a case overrides one limit and keeps the rest. The format
  // becomes both the only allowed value and the default.
  function soundProfile(changes: object, format = 'mp3'): RunInputProfile {
    const file = { mimeTypes: ['audio/mpeg', 'audio/flac'], maxAssetBytes: 1000, completeDecode: true } as const
    const duration = { durationMs: { min: 1, max: 600_000 }, durationMode: 'bounded', durationToleranceMs: 0 } as const
    const limits = { ...file, ...duration, sampleRatesHz: [48_000], channels: [2], ...changes }
    return {
      ...IMAGE_PROFILE,
      operation: 'audio.generate',
      parameterSchema: {
        format: { type: 'enum', values: [format], default: format },
        durationSeconds: { type: 'enum', values: [10], default: 10 },
      },
      resultProfile: [{ role: 'main', kind: 'audio', min: 1, max: 1, limits }],
    }
  }
  // The requested length is 10 seconds, so a tolerance of 1000 ms accepts 9000 to 11,000 ms. A
  // maximum of 9000 still touches that span, while 8000 leaves no length that could satisfy both
  // rules.
  const requested = (max: number) => ({
    durationMode: 'requested',
    durationToleranceMs: 1000,
    durationMs: { min: 1, max },
  })

  // FLAC is refused even though the rule lists its MIME type, so being listed does not make a
  // format deliverable.
  it.each<[boolean, string, RunInputProfile]>([
    [true, 'ten minutes of stereo', soundProfile({})],
    [false, 'fifteen minutes of stereo', soundProfile({ durationMs: { min: 1, max: 900_000 } })],
    [false, 'a format that cannot be decoded', soundProfile({}, 'flac')],
    [true, 'a requested duration just within reach', soundProfile(requested(9000))],
    [false, 'a requested duration out of reach', soundProfile(requested(8000))],
    [false, 'a side too long to decode', changed(IMAGE_PROFILE, 'resultProfile.0.limits.width.max', 16_385)],
    [false, 'no room for any file', changed(IMAGE_PROFILE, 'resultLimits.maxTotalAssetBytes', 0)],
  ])('%s with %s', (isDeliverable, _name, profile) => {
    const prepared = preparedFor(profile)
    if (isDeliverable) expect(assertProfileDeliverable(prepared)).toEqual(prepared)
    else expect(() => assertProfileDeliverable(prepared)).toThrow('DELIVERY_UNSUPPORTED')
  })
})
