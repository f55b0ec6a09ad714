/*
 * Makes the text that the model receives about a stored creation report. The stored report is
 * first cleaned again against its plan and matched with the outcome, so altered facts or a foreign
 * plan end in an error and not in a message. A verified report gives a short account of the new
 * node, a failed one its code and sentence, and an uncertain one throws a recovery error.
 */
import { utf8Length } from '#primitives'
import { codedError } from '#shared/kit/errors.ts'
import { orNull } from '#shared/kit/records.ts'
import { TABLE_PLAN_SCHEMA } from '../plans/table-plan.ts'
import { exact } from '../schema/fields.ts'
import type { CreationPlan } from './creation-proof.ts'
import {
  cleanAssistantProviderCanvasCreateReportV2,
  cleanAssistantProviderCanvasTableReportV2,
  OPTIONAL_REPORT_KEYS,
  REPORT_KEYS,
} from './creation-report.ts'
import { recoveryError } from './recovery-error.ts'
import type { PrimitiveReport } from './report-kinds.ts'
import { matchPersistedPrimitiveReport } from './stored-reports.ts'

// What the model is told of a new node. Stored runs are compared with it byte by byte: neither the order of the members
// nor a single character may change.

export const RESULT_PROTOCOL_V2 = 'tessary-local-tool-result-v2'
export const MAX_RESULT_BYTES = 4096

/**
 * A text node is finished once created, while the other basic kinds are told to the model as
 * drafts: an image gives `nodeKind` 'image' with `draftOnly`. The table schema is asked first
 * because a table is told as a text node in another mode.
 */
function createdNode(plan: CreationPlan) {
  if (plan.schema === TABLE_PLAN_SCHEMA) return { nodeKind: 'text', mode: 'table' }
  const { kind } = plan.arguments
  return { nodeKind: kind, ...(kind === 'text' ? { mode: 'text' } : { draftOnly: true }) }
}

export function createAssistantProviderCanvasCreationSafeResultTextV2(stored: unknown, plan: CreationPlan): string {
  const isTable = plan.schema === TABLE_PLAN_SCHEMA
  const family = `ASSISTANT_PROVIDER_CANVAS_${isTable ? 'TABLE' : 'CREATE'}_RESULT_V2_`
  const fail = (reason: string): never => {
    throw codedError(`${family}INVALID`, reason)
  }
  const label = 'stored creation report'
  // The key check throws a code of the store. `orNull` swallows it, so that the caller gets this
  // family's code instead.
  const given =
    orNull(() => exact(stored, [...REPORT_KEYS, 'resultDigest'], OPTIONAL_REPORT_KEYS, label)) ??
    fail('stored creation report has other members')
  // The cleaner accepts no `resultDigest` and works out its own, so the stored one is set aside
  // for the comparison below.
  const { resultDigest, ...facts } = given
  const clean = isTable ? cleanAssistantProviderCanvasTableReportV2 : cleanAssistantProviderCanvasCreateReportV2
  // The match may return a report whose sentence is older than today's. The text is built from
  // that match, so it repeats the words that were stored.
  const report: PrimitiveReport =
    matchPersistedPrimitiveReport({ current: clean(facts, { plan }), stored }) ??
    fail('stored creation report no longer matches its plan')
  if (report.resultDigest !== resultDigest) fail('stored creation report changed')
  const { code, receiptId, status, summary, tool } = report
  // Comes after the match, so an altered report counts as invalid even if it claims to be
  // uncertain.
  if (status === 'recovery-required') throw recoveryError(`${family}RECOVERY_REQUIRED`)
  const head = { protocol: RESULT_PROTOCOL_V2, tool, status }
  const result =
    status === 'verified'
      ? {
          ok: true,
          ...head,
          affectedNodeCount: 1,
          receiptId,
          undoAvailable: true,
          ...createdNode(plan),
          requiresCanvasRead: true,
        }
      : { ok: false, ...head, code, message: summary }
  const text = JSON.stringify(result)
  // The limit counts UTF-8 bytes, not characters: a Chinese character usually takes three. A text
  // that is too long is refused whole, as a cut would leave broken JSON.
  return utf8Length(text) <= MAX_RESULT_BYTES ? text : fail('creation result is too long')
}

export function createAssistantProviderCanvasTableSafeResultTextV2(stored: unknown, plan: CreationPlan): string {
  if (plan.schema !== TABLE_PLAN_SCHEMA) {
    throw codedError('ASSISTANT_PROVIDER_CANVAS_TABLE_RESULT_V2_INVALID', 'plan makes no table')
  }
  return createAssistantProviderCanvasCreationSafeResultTextV2(stored, plan)
}
