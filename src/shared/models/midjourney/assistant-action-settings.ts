/*
 * Checks both ends of an assistant's request to set up an action. `parameters` describes the
 * selector as a schema, and `cleanSelector` applies the same limits in code plus one that the
 * schema doesn't state: a reroll takes no candidate. `cleanOperation` checks what is handed to the
 * page, including the encoded draft inside it. Failures in their own checks throw the settings
 * error, while a broken draft throws the draft's own error from `decode`.
 */
import { deepFreeze } from '#shared/kit/canonical-json.ts'
import { codedError } from '#shared/kit/errors.ts'
import { exactRecord, id, literal, matching, oneOf, safeInteger, text, type Fail } from '#shared/kit/records.ts'
import { MAX_PROMPT_UTF8_BYTES } from '../inputs/input-profile.ts'
import { decode } from './action-draft.ts'
import { ACTIONS, type ImageAction } from './image-actions.ts'

/** How the assistant asks for an action. */
export interface MjActionSelector {
  readonly sourceNodeRef: string
  readonly action: ImageAction
  /** Counts from 1, unlike the `index` of a source output. */
  readonly candidate?: number
}

/** What the page is handed for a selector. */
export interface MjActionOperation {
  readonly type: 'mj-action-configure'
  readonly sourceNodeId: string
  readonly modelItemId: string
  readonly intentJson: string
  readonly prompt: string
}

const NODE_REF = /^node-[0-9a-f]{64}$/

export const parameters = deepFreeze({
  type: 'object',
  additionalProperties: false,
  required: ['sourceNodeRef', 'action'],
  properties: {
    sourceNodeRef: { type: 'string', pattern: NODE_REF.source },
    action: { type: 'string', enum: ACTIONS },
    candidate: {
      type: 'integer',
      minimum: 1,
      maximum: 4,
      description: '候选编号1至4；省略时使用当前已选候选，整组重新生成不填。',
    },
  },
})

const fail: Fail = () => {
  throw codedError('MAIN_NODE_SETTINGS_MJ_INVALID')
}

export function cleanSelector(value: unknown): MjActionSelector {
  const record = exactRecord(value, ['sourceNodeRef', 'action'], fail, ['candidate'])
  const selector = {
    sourceNodeRef: matching(record.sourceNodeRef, NODE_REF, fail),
    action: oneOf(record.action, ACTIONS, fail),
  }
  // Without a candidate the key stays absent instead of being set to undefined, so the caller can
  // tell that none was named.
  if (!('candidate' in record)) return selector
  if (selector.action === 'reroll') fail()
  // This stays in the selector's count from 1: candidate 4 here is index 3 in a source output.
  return { ...selector, candidate: safeInteger(record.candidate, { min: 1, max: 4 }, fail) }
}

export function cleanOperation(value: unknown): MjActionOperation {
  const record = exactRecord(value, ['type', 'sourceNodeId', 'modelItemId', 'intentJson', 'prompt'], fail)
  literal(record.type, 'mj-action-configure', fail)
  id(record.modelItemId, fail)
  text(record.sourceNodeId, { maxLength: 512, noControls: true }, fail)
  // NUL, backspace, vertical tab and form feed are refused; tabs and line breaks pass this test.
  if (/[\u0000\u0008\u000b\u000c]/.test(text(record.prompt, { maxBytes: MAX_PROMPT_UTF8_BYTES }, fail))) fail()
  // Decoding validates the whole draft, not just the mode. A draft already switched to 'replace'
  // is refused.
  literal(decode(record.intentJson).promptMode, 'inherit', fail)
  return record as MjActionOperation
}
