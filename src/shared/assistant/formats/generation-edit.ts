/*
 * Validates the model, spec, prompt and parameters that a user chose for a waiting generation. The
 * result is a new frozen object whose parameter record is frozen too. The prompt and textual
 * parameters share one text check, with different size limits.
 */
import { codedError } from '#shared/kit/errors.ts'
import { exactRecord, id, isPlainObject, matches, text, type Fail } from '#shared/kit/records.ts'
import { isFiniteNumber } from '#shared/kit/values.ts'
import type { ParameterValue } from '#shared/models/inputs/input-profile.ts'

const MAX_PARAMETERS = 24
/**
 * One letter, then up to 63 letters or digits. The lookahead refuses only the two whole words, so
 * "constructorId" passes; "__proto__" fails because it starts with an underscore.
 */
const PARAMETER_NAME = /^(?!(?:constructor|prototype)$)[A-Za-z][A-Za-z0-9]{0,63}$/
const FORBIDDEN_CHARACTERS = /[\u0000\u0008\u000b\u000c]/

/** The user's change of a generation that waits. The prompt replaces the earlier one and all additions to it. */
export interface GenerationEdit {
  readonly modelId: string
  readonly specId: string
  readonly prompt: string
  readonly parameters: Readonly<Record<string, ParameterValue>>
}

const fail: Fail = () => {
  throw codedError('ASSISTANT_GENERATION_EDIT_INVALID')
}

/**
 * Empty text is allowed. Tabs and line breaks are not among the forbidden characters tested here.
 */
function plainText(value: unknown, bounds: { readonly maxLength: number; readonly maxBytes?: number }): string {
  const read = text(value, { ...bounds, allowEmpty: true }, fail)
  return FORBIDDEN_CHARACTERS.test(read) ? fail() : read
}

function parameterValue(value: unknown): ParameterValue {
  return typeof value === 'boolean' || isFiniteNumber(value) ? value : plainText(value, { maxLength: 2048 })
}

/**
 * The value's own keys serve as the expected key list, so the names are judged by count and
 * pattern instead. No parameters at all is valid; 25 are refused.
 */
function readParameters(value: unknown): Readonly<Record<string, ParameterValue>> {
  const names = isPlainObject(value) ? Object.keys(value) : fail()
  const parameters = exactRecord(value, names, fail)
  if (names.length > MAX_PARAMETERS || !names.every((name) => matches(name, PARAMETER_NAME))) fail()
  return Object.freeze(Object.fromEntries(names.map((name) => [name, parameterValue(parameters[name])])))
}

export function clean(value: unknown): GenerationEdit {
  const record = exactRecord(value, ['modelId', 'specId', 'prompt', 'parameters'], fail)
  return Object.freeze({
    modelId: id(record.modelId, fail),
    specId: id(record.specId, fail),
    prompt: plainText(record.prompt, { maxLength: 16_000, maxBytes: 32_768 }),
    parameters: readParameters(record.parameters),
  })
}
