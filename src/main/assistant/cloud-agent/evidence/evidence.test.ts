/*
 * Tests the evidence kept around an action: the grant that allows it, the report of a claimed
 * call, and the matching of a stored report whose sentence has since been reworded. One real run
 * is prepared and claimed at the start, and the first two suites vary copies of what it left in
 * the journal. The last suite builds small sealed reports by hand and needs nothing from that run.
 */
import { beforeEach, describe, expect, it } from 'vitest'
import type { ClaimedEnvelope } from '#shared/assistant/formats/provider-canvas.ts'
import { digest } from '#shared/kit/canonical-json.ts'
import { createAssistantProviderCanvasActionMainOwnerV2 } from '../actions/main-owner.ts'
import { FAMILIES, openActionRun, reportOf } from '../actions/testing.ts'
import type { ToolOwnerResponseV2 } from '../records/owners/owner-types.ts'
import { cleanAssistantProviderCanvasActionGrantV2, GRANT_SCHEMA } from './action-grant.ts'
import {
  matchPersistedCanvasReportV2,
  matchPersistedPrimitiveReport,
  REPORT_PROTOCOL_V2,
  REVISION_CHANGED_SUMMARIES,
} from './stored-reports.ts'
import { cleanAssistantProviderCanvasToolReportV2 } from './tool-report.ts'

/** A new node that a page has claimed, as the run's journal holds it. */
let owner!: ToolOwnerResponseV2
let claimed: ClaimedEnvelope
// Runs before each test but does its work once: `owner` stays set afterwards. The tests share
// these objects, so they must spread them into new ones and not change them in place.
beforeEach(async () => {
  if (owner) return
  const { callCreate, options } = await openActionRun()
  const main = createAssistantProviderCanvasActionMainOwnerV2(options, FAMILIES)
  // The order is fixed: preparing yields the reference that claiming needs, and the journal is
  // read last so that `owner` already holds the claim.
  const prepared = await main.prepare(await callCreate())
  const { reference } = prepared as { readonly reference: Parameters<typeof main.claim>[0] }
  claimed = (await main.claim(reference)) as ClaimedEnvelope
  const found = await options.runtimeStore.providerProcessRuns.findToolOwnerV2(reference)
  if (found.status === 'found') ({ owner } = found)
})

describe('a stored grant', () => {
  // Changes a grant and seals it anew. The digest then agrees, so a refusal comes from the rule
  // under test and not from the seal.
  const sealed = (changes: object) => {
    const { actionGrantDigest: _digest, ...grant } = { ...owner.grant, ...changes }
    return { ...grant, actionGrantDigest: digest(GRANT_SCHEMA, grant) }
  }
  const clean = (grant: object) => cleanAssistantProviderCanvasActionGrantV2(grant)
  // The time is counted from the claim deadline: 0 ends exactly with it, and -1 a millisecond too
  // early. The default digest is read at the call, when `owner` has been filled.
  const confirmation = (expiresIn: number, intentDigest = owner.grant.intentDigest) => ({
    confirmationId: 'c',
    summaryDigest: 'a'.repeat(64),
    intentDigest,
    expiresAt: owner.grant.claimDeadline + expiresIn,
  })
  const until = (milliseconds: number) => ({ reportDeadline: owner.grant.claimDeadline + milliseconds })
  const PAID = { toolName: 'tessary_canvas_run_generation', capabilityId: 'canvas-run-generation-v2' }
  // A function, because the tables of cases are built while the tests are being collected, before
  // `beforeEach` has set `owner`. The same holds for the cases below that wrap their changes in a
  // function.
  const paid = () => ({ ...PAID, permission: PAID.capabilityId, riskLevel: 'paid', confirmation: confirmation(0) })

  it('holds long after its deadlines, and only as it was given', () => {
    // The copy through JSON shares no object with the original, so the grant must be accepted by
    // its content. The next line changes a member without sealing it anew, which the digest gives
    // away.
    expect(clean(JSON.parse(JSON.stringify(owner.grant)) as object)).toEqual(owner.grant)
    expect(() => clean({ ...owner.grant, ownerId: 'other' })).toThrow('grant content changed')
  })

  // Both cases sit exactly on a limit: 1,200,000 ms are 20 minutes, which a paid generation may
  // take to report.
  it.each<[string, () => object]>([
    ['a confirmation until the claim', () => ({ confirmation: confirmation(0) })],
    ['a generation of 20 minutes', () => ({ ...paid(), ...until(1_200_000) })],
  ])('may have %s', (_name, changes) => {
    expect(clean(sealed(changes()))).toMatchObject(changes())
  })

  // The times lie just outside what is allowed: a window of 0, 30,001 ms for an ordinary action
  // and 1,200,001 ms for a generation. The faults differ because some grants are malformed, some
  // lack a confirmation and some name a tool or permission that does not fit.
  it.each<[string, () => object, string]>([
    ['no time to report', () => until(0), 'V2_INVALID'],
    ['more than half a minute to report', () => until(30_001), 'V2_INVALID'],
    ['more than 20 minutes to generate', () => ({ ...paid(), ...until(1_200_001) }), 'V2_INVALID'],
    ['a confirmation that ends before the claim', () => ({ confirmation: confirmation(-1) }), 'V2_INVALID'],
    ['the confirmation of another plan', () => ({ confirmation: confirmation(0, 'b'.repeat(64)) }), 'V2_INVALID'],
    ['a price that its tool has not', () => ({ riskLevel: 'paid', confirmation: confirmation(0) }), 'V2_INVALID'],
    ['a risk that nobody confirmed', () => ({ riskLevel: 'confirm' }), 'CONFIRMATION_REQUIRED'],
    ['a mode in which all is confirmed', () => ({ assistantModeId: 'ask-each-step' }), 'CONFIRMATION_REQUIRED'],
    ['a tool that changes nothing', () => ({ toolName: 'tessary_canvas_query_nodes' }), 'OWNER_UNAVAILABLE'],
    ['another permission', () => ({ permission: 'canvas-focus-nodes-v2' }), 'IDENTITY_CONFLICT'],
  ])('may not have %s', (_name, changes, fault) => {
    expect(() => clean(sealed(changes()))).toThrow(fault)
  })
})

describe('a report', () => {
  // `claim` alters what the journal holds and `envelope` what the page sends, so a case can put
  // either side in the wrong.
  const clean = (claim: object = {}, envelope: object = {}) =>
    cleanAssistantProviderCanvasToolReportV2(
      { ...reportOf(claimed), ...envelope },
      { grant: owner.grant, plan: owner.canonicalPlan, claim: { ...owner.claim!, ...claim } },
    )

  // One millisecond before the deadline still counts, while the deadline itself is refused below.
  // Equal text also shows that the time of the claim does not enter the cleaned report.
  it('comes out the same each time, for a claim until the last millisecond', () => {
    const last = { claimedAt: owner.grant.claimDeadline - 1 }
    expect(JSON.stringify(clean(last))).toBe(JSON.stringify(clean()))
  })

  it.each<[string, () => unknown]>([
    ['of a late claim', () => clean({ claimedAt: owner.grant.claimDeadline })],
    ['of no claim', () => clean({ state: 'prepared' })],
    ['of another claim', () => clean({}, { claimId: 'claim-2' })],
    ['of another grant', () => clean({}, { actionGrantDigest: 'b'.repeat(64) })],
    [
      'without the proof of a saved node',
      () => clean({}, { report: { protocol: 'assistant-provider-canvas-tool-report-v1' } }),
    ],
  ])('%s is refused', (_name, read) => {
    expect(read).toThrow('TOOL_REPORT_V2_INVALID')
  })
})

describe('a stored report of a canvas that had changed', () => {
  const protocol = 'assistant-provider-canvas-create-report-v2'
  // The digest is taken over the facts before its own key is added, under the label of their
  // protocol. The same helper seals the inner report and the envelope around it.
  const seal = (facts: object, label = protocol, key = 'resultDigest') => ({ ...facts, [key]: digest(label, facts) })
  const facts = { protocol, status: 'failed', mutationCount: 0, code: 'CANVAS_REVISION_CHANGED', executionKey: 'k' }
  const told = (summary: string, changes: object = {}) => seal({ ...facts, summary, ...changes })
  // Stands for a report cleaned today, with a sentence unlike either of the older ones that are
  // accepted below.
  const current = told('今天的说法')
  const [first, second] = REVISION_CHANGED_SUMMARIES

  it('keeps the sentence that it was written with', () => {
    for (const summary of [first, second]) {
      expect(matchPersistedPrimitiveReport({ current, stored: told(summary) })).toEqual(told(summary))
    }
    // The envelope's digest covers the inner report, so a reworded sentence changes both digests.
    // The match has to allow for that and give back the stored envelope, while another claim still
    // yields null.
    const envelope = (report: object, claimId = 'c') =>
      seal({ protocol: REPORT_PROTOCOL_V2, claimId, report }, REPORT_PROTOCOL_V2, 'reportDigest')
    const stored = envelope(told(first))
    expect(matchPersistedCanvasReportV2({ current: envelope(current), stored })).toEqual(stored)
    expect(matchPersistedCanvasReportV2({ current: envelope(current, 'd'), stored })).toBeNull()
  })

  // The first object is today's report, the second the stored one. The last two cases use an
  // accepted old sentence, yet fail because the allowance holds just for an unchanged canvas with
  // the revision code.
  it.each<[string, object, object]>([
    ['another sentence', current, told('别的说法')],
    ['another fact', current, told(first, { executionKey: 'other' })],
    ['a wrong digest', current, { ...told(first), resultDigest: 'a'.repeat(64) }],
    [
      'a change',
      told('今天', { status: 'verified', mutationCount: 1 }),
      told(first, { status: 'verified', mutationCount: 1 }),
    ],
    ['another reason', told('今天', { code: 'USER_REJECTED' }), told(first, { code: 'USER_REJECTED' })],
  ])('does not match %s', (_name, today, stored) => {
    expect(matchPersistedPrimitiveReport({ current: today, stored })).toBeNull()
  })
})
