/*
 * Turns unknown profile data into typed parameter schemas, reference rules and input limits. Each
 * object goes through exactRecord with its permitted keys before its members are read, and members
 * that bound others are read first, such as a min before its max. Nested geometry and character
 * limits are handed to the validators of input-constraints, which raise that module's own error
 * code.
 */
import {
  boolean,
  exactRecord,
  finiteNumber,
  list,
  matching,
  nullable,
  oneOf,
  safeInteger,
  text,
  union,
  type Fail,
} from '#shared/kit/records.ts'
import type { UnknownRecord } from '#shared/kit/values.ts'
import { validateImageGeometry, validatePromptCharacters } from './input-constraints.ts'
import {
  MAX_PROMPT_UTF8_BYTES,
  MAX_REFERENCES,
  REFERENCE_ROLES,
  type EnumDescriptor,
  type InputLimits,
  type NumberDescriptor,
  type ParameterDescriptor,
  type ParameterSchema,
  type ParameterValue,
  type ReferenceRule,
  type TextDescriptor,
} from './input-profile.ts'

// Strict readers of the input side of a profile; each refuses with its caller's failure.

const MAX_PARAMETER_TEXT = 1024
/**
 * 512 MiB for a single reference.
 */
const MAX_REFERENCE_BYTES = 536_870_912
/**
 * 2 GiB for all references together. This is one more than a signed 32-bit integer can hold, so
 * bitwise operators would distort it.
 */
const MAX_TOTAL_REFERENCE_BYTES = 2_147_483_648
const MEDIA_TYPE = /^(?:image|audio|video)\/[a-z0-9.+-]{1,64}$/

/**
 * An empty string is a valid value at this level; whether a parameter may be empty is for its
 * descriptor to say. Anything that is neither string nor boolean must be a finite number.
 */
export function readParameterValue(value: unknown, fail: Fail): ParameterValue {
  if (typeof value === 'string') return text(value, { maxLength: MAX_PARAMETER_TEXT, allowEmpty: true }, fail)
  return typeof value === 'boolean' ? value : finiteNumber(value, {}, fail)
}

function readEnumDescriptor(value: UnknownRecord, fail: Fail): EnumDescriptor {
  const record = exactRecord(value, ['type', 'values', 'default'], fail)
  const values = list(record.values, { min: 1, max: 64 }, (entry) => readParameterValue(entry, fail), fail)
  // A null default means that consent has to be given actively, so it is tolerated only where true
  // is the single value. With [true, false] a null falls through to oneOf, which refuses it
  // because null is never among the values.
  const isConsent = record.default === null && values.length === 1 && values[0] === true
  return { type: 'enum', values, default: isConsent ? null : oneOf(record.default, values, fail) }
}

function readNumberDescriptor(value: UnknownRecord, fail: Fail): NumberDescriptor {
  const record = exactRecord(value, ['type', 'min', 'max', 'precision', 'default'], fail)
  const range = { min: finiteNumber(record.min, {}, fail), max: finiteNumber(record.max, {}, fail) }
  const precision = safeInteger(record.precision, { min: 0, max: 6 }, fail)
  // Checking the default against the range also rules out reversed bounds: with a min of 5 and a
  // max of 1 no default could satisfy both.
  return { type: 'number', ...range, precision, default: finiteNumber(record.default, range, fail) }
}

function readTextDescriptor(value: UnknownRecord, fail: Fail): TextDescriptor {
  const record = exactRecord(value, ['type', 'maxUtf8Bytes', 'allowEmpty', 'default'], fail)
  // The limit and allowEmpty are read ahead of the default, which has to obey both.
  const maxBytes = safeInteger(record.maxUtf8Bytes, { min: 1, max: MAX_PARAMETER_TEXT }, fail)
  const allowEmpty = boolean(record.allowEmpty, fail)
  return {
    type: 'text',
    maxUtf8Bytes: maxBytes,
    allowEmpty,
    default: text(record.default, { maxBytes, allowEmpty }, fail),
  }
}

export function readParameterDescriptor(value: unknown, fail: Fail): ParameterDescriptor {
  // The keys are the permitted values of `type`; a new kind of descriptor needs an entry here and
  // a case in parameterFits.
  const readers = {
    enum: (record: UnknownRecord) => readEnumDescriptor(record, fail),
    number: (record: UnknownRecord) => readNumberDescriptor(record, fail),
    text: (record: UnknownRecord) => readTextDescriptor(record, fail),
  }
  return union(value, 'type', readers, fail)
}

export function readParameterSchema(value: unknown, names: readonly string[], fail: Fail): ParameterSchema {
  // No key is required and `names` are all optional, so an empty schema is valid and a name
  // outside the list is refused.
  const entries = Object.entries(exactRecord(value, [], fail, names))
  return Object.fromEntries(entries.map(([name, descriptor]) => [name, readParameterDescriptor(descriptor, fail)]))
}

function readReferenceRule(value: unknown, fail: Fail): ReferenceRule {
  const keys = ['role', 'min', 'max', 'mimeTypes', 'maxBytes', 'maxDurationMs', 'maxPixels'] as const
  const record = exactRecord(value, keys, fail, ['imageGeometry'])
  const positive = (limit: unknown) => safeInteger(limit, { min: 1 }, fail)
  // Read first because it is the lower bound for max: a min of 2 leaves 2 to 16.
  const min = safeInteger(record.min, { min: 0, max: MAX_REFERENCES }, fail)
  return {
    role: oneOf(record.role, REFERENCE_ROLES, fail),
    min,
    max: safeInteger(record.max, { min, max: MAX_REFERENCES }, fail),
    mimeTypes: list(record.mimeTypes, { min: 1, max: 16 }, (type) => matching(type, MEDIA_TYPE, fail), fail),
    maxBytes: safeInteger(record.maxBytes, { min: 1, max: MAX_REFERENCE_BYTES }, fail),
    maxDurationMs: nullable(record.maxDurationMs, positive),
    maxPixels: nullable(record.maxPixels, positive),
    ...('imageGeometry' in record && {
      imageGeometry: validateImageGeometry(record.imageGeometry, record.role, record.maxPixels),
    }),
  }
}

export function readReferenceRules(value: unknown, fail: Fail): readonly ReferenceRule[] {
  const rules = list(value, { max: REFERENCE_ROLES.length }, (rule) => readReferenceRule(rule, fail), fail)
  // A set drops duplicates, so two rules for 'first_frame' give a size of 1 against a length of 2.
  // Matching relies on this, as it holds every rule of a role against the same count.
  return new Set(rules.map((rule) => rule.role)).size === rules.length ? rules : fail('repeated role')
}

export function readInputLimits(value: unknown, fail: Fail): InputLimits {
  const keys = ['maxReferences', 'maxTotalBytes', 'allowEmptyPrompt', 'maxPromptUtf8Bytes'] as const
  const record = exactRecord(value, keys, fail, ['promptCharacters'])
  // Read before the prompt limits, whose lowest value depends on it.
  const allowEmptyPrompt = boolean(record.allowEmptyPrompt, fail)
  // A limit of 0 bytes would reject every prompt but the empty one, so it is accepted only where
  // an empty prompt is.
  const promptBytes = { min: allowEmptyPrompt ? 0 : 1, max: MAX_PROMPT_UTF8_BYTES }
  return {
    maxReferences: safeInteger(record.maxReferences, { min: 0, max: MAX_REFERENCES }, fail),
    maxTotalBytes: safeInteger(record.maxTotalBytes, { min: 1, max: MAX_TOTAL_REFERENCE_BYTES }, fail),
    allowEmptyPrompt,
    maxPromptUtf8Bytes: safeInteger(record.maxPromptUtf8Bytes, promptBytes, fail),
    ...('promptCharacters' in record && {
      promptCharacters: validatePromptCharacters(record.promptCharacters, allowEmptyPrompt),
    }),
  }
}
