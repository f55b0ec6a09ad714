/*
 * Writes the JSON text that the model gets for a stored change. The stored report is never used as
 * it stands: it is cleaned again with its plan and matched with the outcome, and only the matched
 * report is read. A report with an uncertain end leaves by an error that is marked for recovery.
 */
import { utf8Length } from '#primitives'
import { codedError } from '#shared/kit/errors.ts'
import { orNull } from '#shared/kit/records.ts'
import type { MutationPlan } from '../plans/mutation-plan.ts'
import { exact } from '../schema/fields.ts'
import { REPORT_KEYS } from './creation-report.ts'
import { MAX_RESULT_BYTES, RESULT_PROTOCOL_V2 } from './creation-result.ts'
import { cleanAssistantProviderCanvasMutationReportV2, OPTIONAL_MUTATION_KEYS } from './mutation-report.ts'
import { recoveryError } from './recovery-error.ts'
import { matchPersistedPrimitiveReport } from './stored-reports.ts'

const FAMILY = 'ASSISTANT_PROVIDER_CANVAS_MUTATION_RESULT_V2_'

function fail(reason: string): never {
  throw codedError(`${FAMILY}INVALID`, reason)
}

/** What the model is told of a change. Stored runs are compared with it byte by byte. */
export function createAssistantProviderCanvasMutationSafeResultTextV2(stored: unknown, plan: MutationPlan): string {
  const keys = [...REPORT_KEYS, 'resultDigest'] as const
  // Whatever is wrong with the shape, the caller sees this module's own error code.
  const { resultDigest, ...facts } =
    orNull(() => exact(stored, keys, OPTIONAL_MUTATION_KEYS, 'stored mutation report')) ??
    fail('stored mutation report has other members')
  const current = cleanAssistantProviderCanvasMutationReportV2(facts, { plan })
  // Gives either today's report or, for a changed canvas revision, the one with its earlier
  // sentence. That sentence becomes the message below, so old runs keep their text.
  const report =
    matchPersistedPrimitiveReport({ current, stored }) ?? fail('stored mutation report no longer matches its plan')
  if (report.resultDigest !== resultDigest) fail('stored mutation report changed')
  const { code, mutationCount, receiptId, status, summary, tool, undoRecovery } = report
  // Comes after the match, so a damaged report counts as invalid and not as an uncertain outcome.
  if (status === 'recovery-required') throw recoveryError(`${FAMILY}RECOVERY_REQUIRED`)
  const head = { protocol: RESULT_PROTOCOL_V2, tool, status, mutationCount }
  const { changes } = plan.primitiveIntent
  // With three changes, two of them nodes, the counts are 3 objects and 2 nodes, while
  // mutationCount stays 1 for the single transaction.
  const result =
    status === 'verified'
      ? {
          ok: true,
          ...head,
          receiptId,
          affectedObjectCount: changes.length,
          affectedNodeCount: changes.filter(({ kind }) => kind === 'node').length,
          undoPolicy: undoRecovery ? 'project-ledger-v1' : 'session-history-only',
          requiresCanvasRead: true,
        }
      : { ok: false, ...head, code, message: summary }
  const text = JSON.stringify(result)
  // Measured in UTF-8 bytes: each Chinese character of a message takes three.
  return utf8Length(text) <= MAX_RESULT_BYTES ? text : fail('mutation result is too long')
}
