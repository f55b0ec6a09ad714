import type { InputLimitFailure } from '#shared/bridge/assistant-projection.ts'
import {
  type Fail,
  oneOf,
  orNull,
  plainRecord,
  exactRecord,
  literal,
  refuse,
  safeInteger,
} from '#shared/kit/records.ts'
import type { UnknownRecord } from '#shared/kit/values.ts'
import type { RuntimeEvent } from '../runs/types.ts'

// The model refused a run's input as too large: the two numbers and the stage travel with the run's event. What is not
// exactly such a record counts as none.

export const INPUT_LIMIT_CODE = 'PROVIDER_STREAM_INPUT_TOKEN_LIMIT_EXCEEDED'

const KEYS = ['code', 'admissionTokens', 'maxInputTokens', 'retryable', 'stage'] as const
const NUMBERS = ['admissionTokens', 'maxInputTokens'] as const

/** What the event `model-request-failed` carries of the failure. */
export type InputLimitExtras = Required<Pick<RuntimeEvent, 'inputLimitStage' | 'numericEvidence'>>

const none: Fail = refuse('ASSISTANT_INPUT_LIMIT_NONE')

function read(record: UnknownRecord): InputLimitFailure {
  return Object.freeze({
    code: literal(record.code, INPUT_LIMIT_CODE, none),
    admissionTokens: safeInteger(record.admissionTokens, { min: 0 }, none),
    maxInputTokens: safeInteger(record.maxInputTokens, { min: 2048 }, none),
    retryable: literal(record.retryable, false, none),
    stage: oneOf(record.stage, ['preflight', 'start', 'tool-continuation'], none),
  })
}

function readEvent(value: unknown): InputLimitFailure {
  const event = plainRecord(value, none)
  literal(event.kind, 'model-request-failed', none)
  const numbers = exactRecord(event.numericEvidence, NUMBERS, none)
  return read({ ...numbers, code: event.reasonCode, retryable: false, stage: event.inputLimitStage })
}

function extrasOf(failure: InputLimitFailure | null): InputLimitExtras | null {
  if (!failure) return null
  const { stage, admissionTokens, maxInputTokens } = failure
  return Object.freeze({ inputLimitStage: stage, numericEvidence: Object.freeze({ admissionTokens, maxInputTokens }) })
}

export const cleanAssistantInputLimitPublicFailureV1 = (value: unknown) =>
  orNull(() => read(exactRecord(value, KEYS, none)))
/** The failure among the other fields of a provider's result. */
export const assistantInputLimitFailureFromProviderResultV1 = (value: unknown) =>
  orNull(() => read(plainRecord(value, none)))
export const assistantInputLimitRunEventExtrasV1 = (value: unknown) =>
  extrasOf(cleanAssistantInputLimitPublicFailureV1(value))
export const assistantInputLimitRunEventExtrasFromProviderResultV1 = (value: unknown) =>
  extrasOf(assistantInputLimitFailureFromProviderResultV1(value))
export const assistantInputLimitFailureFromRunEventV1 = (event: unknown) => orNull(() => readEvent(event))

/** An event that claims such evidence must hold it; one that claims none passes. */
export function validateAssistantInputLimitRunEventV1(event: unknown, invalid: Fail): InputLimitFailure | null {
  const record = orNull(() => plainRecord(event, none))
  const numbers = orNull(() => plainRecord(record?.numericEvidence, none))
  const hasNumbers = NUMBERS.some((key) => numbers && Object.hasOwn(numbers, key))
  if (!record || (!Object.hasOwn(record, 'inputLimitStage') && !hasNumbers)) return null
  return assistantInputLimitFailureFromRunEventV1(record) ?? invalid('input limit event evidence is invalid')
}
