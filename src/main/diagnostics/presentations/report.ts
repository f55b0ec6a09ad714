/*
 * Turns an unknown value into a presentation report or into one of two refusal codes. The stage
 * decides which boolean flags may come with it, so the keys are checked first, then the stage and
 * types, then the pairing of both.
 */
import { isPlainObject } from '#shared/kit/records.ts'
import { isOneOf, withoutAbsent } from '#shared/kit/values.ts'

const STAGES = ['runtime-applied', 'runtime-rejected', 'presentation-confirmed', 'presentation-failed'] as const
export type PresentationStage = (typeof STAGES)[number]

const RUNTIME_FLAGS = ['assetReferenceChanged', 'contentChanged'] as const
const PICTURE_FLAGS = ['sourceIdentityMatched'] as const
const FLAGS = [...RUNTIME_FLAGS, ...PICTURE_FLAGS] as const

/** The stage first, so that two equal reports have the same text. */
export type PresentationReport = { readonly stage: PresentationStage } & Partial<
  Readonly<Record<(typeof FLAGS)[number], boolean>>
>

export const isRuntimeStage = (stage: PresentationStage): boolean =>
  stage === 'runtime-applied' || stage === 'runtime-rejected'

/** Or why it is refused. */
export function readReport(
  value: unknown,
): PresentationReport | 'PRESENTATION_REPORT_INVALID' | 'PRESENTATION_SOURCE_IDENTITY_MISMATCH' {
  if (!isPlainObject(value) || !Object.keys(value).every((key) => isOneOf(key, ['stage', ...FLAGS]))) {
    return 'PRESENTATION_REPORT_INVALID'
  }
  const { stage } = value
  // A flag set to undefined counts as not given. One set to null is given, and fails the boolean
  // check below.
  const given = FLAGS.filter((flag) => value[flag] !== undefined)
  if (!isOneOf(stage, STAGES) || !given.every((flag) => typeof value[flag] === 'boolean'))
    return 'PRESENTATION_REPORT_INVALID'
  const allowed: readonly string[] = isRuntimeStage(stage) ? RUNTIME_FLAGS : PICTURE_FLAGS
  if (!given.every((flag) => allowed.includes(flag))) return 'PRESENTATION_REPORT_INVALID'
  // A confirmation that leaves the flag out is refused like one that says false.
  if (stage === 'presentation-confirmed' && value.sourceIdentityMatched !== true)
    return 'PRESENTATION_SOURCE_IDENTITY_MISMATCH'
  // Walks FLAGS rather than the given keys, so the caller's key order does not reach the result.
  return withoutAbsent({ stage, ...Object.fromEntries(FLAGS.map((flag) => [flag, value[flag]])) })
}
