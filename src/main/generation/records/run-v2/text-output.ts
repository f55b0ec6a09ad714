/*
 * Reads the transcript out of a run's result once the request's profile is shown to promise
 * exactly that. `read` tests the profile before the outputs, so an unfit request and an unfit
 * result fail with different codes.
 */
import type { RunInputProfile } from '#shared/models/protocols/run-v2/capability.ts'
import { fail } from '#shared/models/protocols/run-v2/core.ts'
import type { GenerationRunV2Result } from '#shared/models/protocols/run-v2/replies.ts'
import { assertTextOutput, MAX_TEXT_OUTPUT_BYTES } from '../results/result-policy.ts'
import { assertPrepared, type PreparedRequest, profileOf } from './request.ts'

// The one text result that a canvas can own: the transcript of a recording.

export function assertProfile(profile: RunInputProfile): RunInputProfile {
  // A second rule of whatever kind disqualifies the profile. The larger of its two byte limits
  // must fit `MAX_TEXT_OUTPUT_BYTES`, so neither may exceed it.
  const [rule, ...others] = profile.resultProfile
  const isTranscript =
    profile.operation === 'audio.transcribe' &&
    others.length === 0 &&
    rule?.kind === 'text' &&
    rule.role === 'transcript' &&
    rule.min === 1 &&
    rule.max === 1 &&
    !rule.limits.allowEmpty &&
    Math.max(rule.limits.maxUtf8Bytes, profile.resultLimits.maxTotalTextUtf8Bytes) <= MAX_TEXT_OUTPUT_BYTES
  return isTranscript ? profile : fail('RESULT_OWNER_UNAVAILABLE')
}

export function read(
  result: Pick<GenerationRunV2Result<unknown>, 'outputKind' | 'outputs'>,
  prepared: PreparedRequest,
): string {
  assertProfile(profileOf(assertPrepared(prepared)))
  const [output, ...others] = result.outputs
  // With no outputs `output` is undefined and this is false, so an empty result fails below.
  const isTranscript = output?.role === 'transcript' && output.index === 0 && output.asset === undefined
  if (result.outputKind !== 'text' || others.length > 0 || !isTranscript) return fail('RESULT_MATERIALIZATION')
  return assertTextOutput(output.text)
}
