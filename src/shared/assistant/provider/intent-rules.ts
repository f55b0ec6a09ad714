import { digest } from '#shared/kit/canonical-json.ts'
import { exactRecord, hex64, list, literal, matching, oneOf, refuseBare, text, type Fail } from '#shared/kit/records.ts'
import type { UnknownRecord } from '#shared/kit/values.ts'
import { copyBoundedPlainData } from '../formats/bounded-copy.ts'
import { cleanAssistantProviderCanvasCreationContextRecordV1 } from '../formats/creation-context.ts'

// What a cloud run wants done on a canvas. The main process has planned it; the page believes no field of it that it can
// work out itself.

export const fail = refuseBare('ASSISTANT_PROVIDER_CANVAS_INTENT_V2_INVALID')

const SAFE_PROJECTION = 'assistant-provider-canvas-safe-projection-v2'
/** Tabs and line breaks may stand in a text. */
const CONTROL = /[\u0000-\u0008\u000b\u000c\u000e-\u001f\u007f]/

export const identifier = (value: unknown): string => matching(value, /^[^/\\\u0000-\u001f\u007f]{1,180}$/, fail)

export const identifiers = (value: unknown, min = 0, max = 256): readonly string[] =>
  list(value, { min, max }, identifier, fail)

/** A title, a column or a cell of a table, of at most so many characters. Only a cell may be blank. */
export function tableText(value: unknown, maxCodePoints: number, allowBlank = false, refuse: Fail = fail): string {
  const content = text(value, { maxCodePoints, allowEmpty: allowBlank, wellFormed: true }, refuse)
  return CONTROL.test(content) || (!allowBlank && content.trim() === '') ? refuse('blank or control') : content
}

/** A copy whose head, binding and digest hold. */
export function readIntentFrame<const Key extends string, const OptionalKey extends string = never>(
  value: unknown,
  schema: string,
  keys: readonly Key[],
  optionalKeys: readonly OptionalKey[] = [],
) {
  const intent = exactRecord(copyBoundedPlainData(value, fail), keys, fail, optionalKeys)
  const fields = intent as UnknownRecord
  literal(fields.schema, schema, fail)
  oneOf(fields.assistantModeId, ['ask-each-step', 'low-risk-auto'], fail)
  literal(fields.recoveryPolicy, 'receipt-readback-only', fail)
  literal(fields.permission, fields.capabilityId, fail)
  const { intentDigest, ...body } = fields
  literal(hex64(intentDigest, fail), digest(schema, body), fail)
  const binding = cleanAssistantProviderCanvasCreationContextRecordV1(fields.binding)
  literal(binding.interactionKind, 'idle', fail)
  return { intent, binding }
}

export function readSafeProjection(value: unknown, action: string, targetCount: number): string {
  const projection = exactRecord(value, ['schema', 'action', 'targetCount', 'summary'], fail)
  literal(projection.schema, SAFE_PROJECTION, fail)
  literal(projection.action, action, fail)
  literal(projection.targetCount, targetCount, fail)
  return text(projection.summary, { maxLength: 100, allowEmpty: true }, fail)
}
