/*
 * Checks the report of a canvas change along its whole road: cleaning against the plan, the text
 * for the model, and the size budget that is checked on an intent. The expected values come from a
 * recorded run, not from hand-made data. The first hook that succeeds fills the shared plan,
 * stored report and page facts, and each test then varies copies of them.
 */
import { beforeEach, describe, expect, it } from 'vitest'
import type { MutationIntent } from '#shared/assistant/plans/types.ts'
import type { UnknownRecord } from '#shared/kit/values.ts'
import { changed } from '#shared/models/protocols/testing.ts'
import type { MutationPlan } from '../plans/mutation-plan.ts'
import { assertAssistantMutationReportBudgetV2 } from '../plans/report-budget.ts'
import { canvasOwnerFamily, type ToolOwnerStoreV2 } from '../records/owners/owner-family.ts'
import type { ToolOwnerResponseV2 } from '../records/owners/owner-types.ts'
import { queryFamily } from '../records/queries/query-family.ts'
import { sourceFamily } from '../records/sources/source-store.ts'
import { openRecorded, REQUEST } from '../store/testing.ts'
import { cleanAssistantProviderCanvasMutationReportV2 } from './mutation-report.ts'
import { createAssistantProviderCanvasMutationSafeResultTextV2 } from './mutation-result.ts'
import type { PrimitiveReport } from './report-kinds.ts'

/** A change that was made, as its run's journal holds it. */
let plan!: MutationPlan
/**
 * The report with its digest, as it came out of the journal; a cleaned report has to equal it.
 */
let stored!: PrimitiveReport
/**
 * The same report without its digest, which is the form the cleaner takes. It also marks the setup
 * as done.
 */
let given!: UnknownRecord
beforeEach(async () => {
  // The hook runs before every test, but the store is opened only until one pass has succeeded:
  // this variable is set last, so a pass that throws halfway is tried again.
  if (given) return
  const store = openRecorded('changes', { families: [queryFamily, sourceFamily, canvasOwnerFamily] })
  const answer = await store.read(REQUEST)
  const { owner } = answer.status === 'ok' ? answer.state.tools.at(-1)! : expect.unreachable(answer.status)
  // The owner in the run's state serves only to name the action; the full plan and report come
  // from the lookup below.
  const { actionGrantDigest, actionRef, executionKey, intentDigest } = owner as unknown as Record<string, string>
  const action = { scope: REQUEST.scope, actionRef, executionKey, intentDigest, actionGrantDigest }
  const found = await (store as unknown as ToolOwnerStoreV2).findToolOwnerV2(action)
  const { canonicalPlan, report }: ToolOwnerResponseV2 =
    found.status === 'found' ? found.owner : expect.unreachable(found.status)
  plan = canonicalPlan as MutationPlan
  stored = report!.report
  // The cleaner refuses unknown members, and resultDigest is one of them, so it has to go first.
  const { resultDigest: _digest, ...facts } = stored
  given = facts
})

const clean = (report: unknown) => cleanAssistantProviderCanvasMutationReportV2(report, { plan })
/**
 * A failure report that the cleaner accepts as it stands; the argument overrides or adds members
 * to spoil it.
 */
const failed = (changes: object = {}) => {
  const { executionKey, intentDigest, protocol, tool } = given
  const head = { protocol, tool, executionKey, intentDigest }
  return { ...head, status: 'failed', mutationCount: 0, code: 'CANVAS_REVISION_CHANGED', ...changes }
}

describe('the report of a change', () => {
  it('says what the journal has kept, in words of our own', () => {
    // 240 characters are just within the limit. The text is then replaced by the fixed sentence,
    // so the result still equals the stored report.
    expect(clean({ ...given, summary: '字'.repeat(240) })).toEqual(stored)
    expect(clean(failed()).summary).toBe('当前画布内容已经变化，本次没有覆盖新的修改。')
  })

  // The emoji takes two UTF-16 units, so 121 of them have length 242 and exceed 240. A count of 0
  // passes the first check, which allows 0 or 1, and is refused only because a verified change
  // must count 1. A code is likewise a known member, but not one that a verified report may carry.
  it.each<[string, unknown]>([
    ['summary', '😀'.repeat(121)],
    ['executionKey', 'other'],
    ['mutationCount', 0],
    ['canvasTransactionId', 'other'],
    ['continuationState', 'current'],
    ['readbackDigest', 'a'.repeat(64)],
    ['undoRecovery', undefined],
    ['undoRecovery.receiptId', 'other'],
    ['code', 'CANVAS_ACTION_FAILED'],
    ['status', 'already-arranged'],
  ])('is refused with another %s', (path, value) => {
    expect(() => clean(changed(given, path, value))).toThrow(/MUTATION_REPORT_V2_INVALID|RUN_STORE_INVALID/)
  })

  // Each of these gets past the common check and is refused by the rules for failures: the count
  // must be 0, the code must be a public one, and no proof member may be present.
  it.each([{ mutationCount: 1 }, { code: 'PRIVATE' }, { receiptId: 'r' }])(
    'is refused as a failure with %o',
    (more) => {
      expect(() => clean(failed(more))).toThrow(/MUTATION_REPORT_V2_INVALID|RUN_STORE_INVALID/)
    },
  )
})

it('the model hears of what was changed, or why nothing was, and never of an uncertain end', () => {
  const textOf = (report: object) => createAssistantProviderCanvasMutationSafeResultTextV2(report, plan)
  expect(textOf(stored)).toContain('"mutationCount":1')
  // Pinned as a whole string, because a different order of members would already be a different
  // text.
  expect(textOf(clean(failed()))).toMatchInlineSnapshot(
    `"{"ok":false,"protocol":"tessary-local-tool-result-v2","tool":"tessary_canvas_update_node","status":"failed","mutationCount":0,"code":"CANVAS_REVISION_CHANGED","message":"当前画布内容已经变化，本次没有覆盖新的修改。"}"`,
  )
  // An uncertain report may carry no code, so it is taken out; otherwise cleaning would refuse the
  // report before the recovery error could arise.
  const { code: _code, ...uncertain } = failed({ status: 'recovery-required' })
  expect(() => textOf(clean(uncertain))).toThrow(expect.objectContaining({ toolExecutionRecoveryRequired: true }))
  // Another summary is tolerated only for a changed canvas revision, never for a verified report.
  expect(() => textOf({ ...stored, summary: '别的' })).toThrow('RESULT_V2_INVALID')
  // Here the required resultDigest is missing.
  expect(() => textOf(given)).toThrow('RESULT_V2_INVALID')
})

it('a change whose report would be too long is never planned', () => {
  // Builds 256 changes that differ only in their ids, so the length of the id decides the size.
  const intentWith = (id: string, more: object = {}) => {
    const [change] = plan.primitiveIntent.changes
    const changes = Array.from({ length: 256 }, (_, index) => ({ ...change!, id: `${id}${index}` }))
    return { ...plan.primitiveIntent, changes, ...more } as MutationIntent
  }
  assertAssistantMutationReportBudgetV2(intentWith('a'.repeat(170)))
  // A lone surrogate is one UTF-16 unit, but JSON.stringify writes it as a six-character escape:
  // 170 units become 1020 characters. The id is as long as the one that passed above.
  const tooLong = '\ud800'.repeat(170)
  expect(() => assertAssistantMutationReportBudgetV2(intentWith(tooLong))).toThrow('REPORT_BUDGET_V2_INVALID')
  // The same ids fit once the undo policy is gone, since a report without that policy carries no
  // undo recovery.
  assertAssistantMutationReportBudgetV2(intentWith(tooLong, { undoPolicy: undefined }))
})
