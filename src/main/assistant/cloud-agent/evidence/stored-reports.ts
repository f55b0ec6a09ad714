import { deepFreeze, digest } from '#shared/kit/canonical-json.ts'
import { asRecord, isOneOf, type UnknownRecord } from '#shared/kit/values.ts'
import { sameCanonical } from '../schema/fields.ts'

// A stored report is cleaned again whenever it is read, and gets the sentences of today. Where a sentence has changed
// since, the stored report stands as it was written.

export const REPORT_PROTOCOL_V2 = 'assistant-provider-canvas-tool-report-v2'

/** Each was stored at some time. One may be added; none may change or go. */
export const REVISION_CHANGED_SUMMARIES = Object.freeze([
  '当前画布内容已经变化，本次没有覆盖新的修改。',
  '当前画布内容已经变化，本次没有覆盖新的修改。创建前必须重新读取画布并使用最新 creationContext；同一轮多次创建时，每次创建前都要重新读取一次。',
] as const)

const PROTOCOLS = [
  'assistant-provider-canvas-tool-report-v1',
  'assistant-provider-canvas-create-report-v2',
  'assistant-provider-canvas-table-report-v2',
  'assistant-provider-canvas-mutation-report-v2',
] as const

/** Null unless the stored report differs in nothing but an earlier sentence and the digests over it. */
export function matchPersistedPrimitiveReport<Report extends object>({
  current,
  stored,
}: {
  readonly current: Report
  readonly stored: unknown
}): Report | null {
  if (sameCanonical(current, stored)) return current
  const { resultDigest: _digest, ...facts } = current as UnknownRecord
  const { summary } = asRecord(stored)
  const isReworded =
    isOneOf(facts.protocol, PROTOCOLS) &&
    facts.code === 'CANVAS_REVISION_CHANGED' &&
    facts.mutationCount === 0 &&
    isOneOf(facts.status, ['failed', 'rejected', 'cancelled']) &&
    isOneOf(summary, REVISION_CHANGED_SUMMARIES)
  if (!isReworded) return null
  const reworded = { ...facts, summary }
  const candidate = { ...reworded, resultDigest: digest(facts.protocol as string, reworded) }
  return sameCanonical(candidate, stored) ? (deepFreeze(candidate) as unknown as Report) : null
}

export function matchPersistedCanvasReportV2<Envelope extends object>({
  current,
  stored,
}: {
  readonly current: Envelope
  readonly stored: unknown
}): Envelope | null {
  if (sameCanonical(current, stored)) return current
  const { reportDigest: _digest, ...facts } = current as UnknownRecord
  if (facts.protocol !== REPORT_PROTOCOL_V2) return null
  const report = matchPersistedPrimitiveReport({ current: asRecord(facts.report), stored: asRecord(stored).report })
  if (!report) return null
  const reworded = { ...facts, report }
  const candidate = { ...reworded, reportDigest: digest(REPORT_PROTOCOL_V2, reworded) }
  return sameCanonical(candidate, stored) ? (deepFreeze(candidate) as unknown as Envelope) : null
}
