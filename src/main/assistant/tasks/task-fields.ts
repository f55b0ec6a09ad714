import {
  MAX_ATTACHMENT_CODE_POINTS,
  MAX_ATTACHMENTS,
  MAX_MESSAGE_CODE_POINTS,
} from '#shared/assistant/runtime/thread-terms.ts'
import { codePointLength } from '#shared/kit/values.ts'

// The texts that a task is told in and the ids that it goes by.

const MAX_ID_CODE_POINTS = 160

/** Throws the caller's own error. */
export type RefuseField = (text: string) => never

/** Kept as it is, white space included. */
export function fieldText(value: unknown, label: string, refuse: RefuseField, max = MAX_MESSAGE_CODE_POINTS): string {
  const isText = typeof value === 'string' && value.trim() !== '' && !value.includes('\0')
  return isText && codePointLength(value) <= max ? value : refuse(`${label} is invalid`)
}

export function fieldId(value: unknown, label: string, refuse: RefuseField, max = MAX_ID_CODE_POINTS): string {
  const text = fieldText(value, label, refuse, max)
  const isId = text === text.trim() && !/[/\\\u0000-\u001f\u007f]/.test(text)
  return isId ? text : refuse(`${label} is invalid`)
}

export function attachmentList(value: unknown, listRefusal: string, refuse: RefuseField): readonly string[] {
  if (!Array.isArray(value) || value.length > MAX_ATTACHMENTS) return refuse(listRefusal)
  const refs = value.map((ref) => fieldText(ref, 'attachment reference', refuse, MAX_ATTACHMENT_CODE_POINTS))
  return Object.freeze(refs)
}
