import { exactRecord, isIsoTime, literal, oneOf, text } from '../kit/records.ts'
import { refusing } from './failures.ts'

/** By key, as the form names them. */
export const CATEGORIES = Object.freeze({
  assistant: '助手回复',
  canvas: '画布操作',
  generation: '素材生成',
  storage: '保存与打开',
  other: '其他问题',
})
export type FeedbackCategory = keyof typeof CATEGORIES

export const DESCRIPTION_LIMIT = 2000
export const STEPS_LIMIT = 1000

export interface LocalFeedbackReport {
  readonly schemaVersion: 1
  readonly category: FeedbackCategory
  /** A UTC time, or "". */
  readonly occurredAt: string
  readonly description: string
  readonly steps: string
}

const FIELDS = ['schemaVersion', 'category', 'occurredAt', 'description', 'steps'] as const
const CONTROLS = /[\u0000-\u0008\u000b\u000c\u000e-\u001f\u007f]/
const THIS_CENTURY = /^20\d\d-/

const fail = refusing('SAFE_DIAGNOSTICS_FEEDBACK_INVALID')

/** A pasted log may bring along characters that its user cannot see, and so could not take out. */
export const withoutControls = (written: string): string => written.replaceAll(new RegExp(CONTROLS, 'g'), '')

/** Lines and tabs stay; everything else that no user types is refused. */
function prose(value: unknown, maxLength: number): string {
  const written = text(value, { maxLength, allowEmpty: true, wellFormed: true }, fail)
  return CONTROLS.test(written) ? fail() : written.trim()
}

export function cleanFeedbackReport(value: unknown): LocalFeedbackReport {
  const report = exactRecord(value, FIELDS, fail)
  const { occurredAt } = report
  if (occurredAt !== '' && !(isIsoTime(occurredAt) && THIS_CENTURY.test(occurredAt))) return fail()
  return Object.freeze({
    schemaVersion: literal(report.schemaVersion, 1, fail),
    category: oneOf(report.category, Object.keys(CATEGORIES) as FeedbackCategory[], fail),
    occurredAt: occurredAt as string,
    description: prose(report.description, DESCRIPTION_LIMIT) || fail(),
    steps: prose(report.steps, STEPS_LIMIT),
  })
}
