/*
 * Binds a page's report to the grant, plan and claim of its action and wraps it in a frozen
 * envelope with a digest. The grant and plan are cleaned first, then the claim's time is checked,
 * then all identities are compared; only after that is the inner report read, by the rules for its
 * kind of plan. The way back, from stored report to text for the model, makes the same choice
 * between the first report form and the later kinds. Both directions have to choose alike, or a
 * stored report would be read by rules it wasn't written under.
 */
import { deepFreeze, digest } from '#shared/kit/canonical-json.ts'
import { exactRecord, refuse } from '#shared/kit/records.ts'
import { asRecord, type UnknownRecord } from '#shared/kit/values.ts'
import { BASIC_PLAN_SCHEMA, type BasicPlan } from '../plans/basic-plan.ts'
import { type CanvasPlan, cleanAssistantProviderCanvasPlanV2 } from '../plans/canvas-plan.ts'
import {
  cleanAssistantProviderCanvasToolReportV1,
  createAssistantProviderCanvasSafeResultTextV1,
  type ProviderCanvasToolReport,
} from '../plans/canvas-tool-report.ts'
import { canonicalAssistantProviderCanvasReportSummaryV1 } from '../plans/report-summary.ts'
import { DIGEST, exact, fail as failRecord, LOCAL_ID, safeId, safeTime } from '../schema/fields.ts'
import { cleanImmutableQueryData } from '../wire/verified-queries.ts'
import { type ActionGrant, cleanAssistantProviderCanvasActionGrantV2 } from './action-grant.ts'
import { CREATE_REPORT_PROTOCOL } from './creation-report.ts'
import { grantFitsPlan } from './grant-of-plan.ts'
import { type PrimitiveReport, REPORT_KINDS, reportKindOf, type ReportKinds } from './report-kinds.ts'
import { REPORT_PROTOCOL_V2 } from './stored-reports.ts'

// What a page says of an action, held against what the main process itself has stored of it. It proves no saved file.

export interface OwnerClaim {
  readonly state: 'claimed'
  readonly claimId: string
  /**
   * Compared with the deadlines of the grant, not with the present time.
   */
  readonly claimedAt: number
  readonly actionGrantDigest: string
}

/**
 * All three are typed unknown because each is cleaned or checked here before it is used.
 */
export interface ReportExpectation {
  readonly grant: unknown
  readonly plan: unknown
  readonly claim: unknown
}

export interface ReportEnvelope {
  readonly protocol: typeof REPORT_PROTOCOL_V2
  readonly actionGrantDigest: string
  readonly claimId: string
  readonly planDigest: string
  /**
   * The digest of the intent alone. What a grant calls intentDigest is the planDigest above.
   */
  readonly primitiveIntentDigest: string
  readonly report: PrimitiveReport
  readonly reportDigest: string
}

const fail = refuse('ASSISTANT_PROVIDER_CANVAS_TOOL_REPORT_V2_INVALID')

/** Only the claim had to be in time. What was done after it is true however late it is told. */
function assertClaimInTime(claim: Readonly<Record<keyof OwnerClaim, unknown>>, grant: ActionGrant): void {
  const claimedAt = safeTime(claim.claimedAt, 'claim time')
  const { actionGrantDigest, claimDeadline, confirmation } = grant
  // Both limits are exclusive. With a claim deadline of 1000, a claim at 999 is in time and one at
  // 1000 is late; if a confirmation expires at 800, a claim at 800 is late already. Without a
  // confirmation only the deadline counts.
  const isInTime = claimedAt < claimDeadline && (!confirmation || claimedAt < confirmation.expiresAt)
  if (claim.state !== 'claimed' || claim.actionGrantDigest !== actionGrantDigest || !isInTime) {
    fail('no matching durable, in-time claim')
  }
}

/** Of a release that knew no other report: the page's own sentence and digest never reach the journal. */
function cleanFirstReport(report: unknown, { canvasFacts, primitiveIntent: intent }: BasicPlan): PrimitiveReport {
  // The first cleaning checks what the page sent. The second runs on the same facts with the
  // canonical summary, so that the digest in the result belongs to that sentence.
  const {
    resultDigest: _digest,
    summary: _summary,
    ...facts
  } = cleanAssistantProviderCanvasToolReportV1(report, {
    intent,
  })
  const summary = canonicalAssistantProviderCanvasReportSummaryV1(facts, intent, canvasFacts)
  return cleanAssistantProviderCanvasToolReportV1({ ...facts, summary }, { intent }) as unknown as PrimitiveReport
}

/**
 * Looks at the report as well as the plan, since a basic plan may be reported in either form.
 * False therefore doesn't mean that the plan isn't basic, although the type predicate narrows it
 * that way: a basic plan with the newer protocol goes on to its entry in the kinds.
 */
const isFirstReport = (plan: CanvasPlan, report: unknown): plan is BasicPlan =>
  plan.schema === BASIC_PLAN_SCHEMA && asRecord(report).protocol !== CREATE_REPORT_PROTOCOL

function cleanPrimitive(plan: CanvasPlan, report: unknown, kinds: ReportKinds): PrimitiveReport {
  if (isFirstReport(plan, report)) {
    // A plan that fixed the expected configuration can't be satisfied by the first form of report.
    // Falling back to it would drop the proof that the plan asks for.
    return plan.expectedConfiguration
      ? fail('this frozen creation plan requires the versioned saved-node proof')
      : cleanFirstReport(report, plan)
  }
  // The table of kinds may lack a schema, and a plan without an entry is refused rather than
  // passed through unread.
  const kind = reportKindOf(kinds, plan) ?? fail('nobody reads reports of this plan')
  return kind.cleanReport(report as UnknownRecord, plan)
}

/** Reads no clock, file or store. The same input gives the same bytes: a journal compares them with what it holds. */
export function cleanAssistantProviderCanvasToolReportV2(
  value: unknown,
  expectation: ReportExpectation,
  kinds: ReportKinds = REPORT_KINDS,
): ReportEnvelope {
  // The page sends only these four members. The plan's digests are filled in below from the plan
  // itself, so a page that sends its own is refused for the extra member.
  const keys = ['protocol', 'actionGrantDigest', 'claimId', 'report'] as const
  const given = exact(value, keys, [], 'canvas tool report envelope')
  if (given.protocol !== REPORT_PROTOCOL_V2) fail('report version is invalid')
  const expected = exactRecord(expectation, ['grant', 'plan', 'claim'], () =>
    failRecord('INVALID', 'canvas tool report expectation is invalid'),
  )
  const grant = cleanAssistantProviderCanvasActionGrantV2(expected.grant)
  // Plans are large; a stored one can no longer change.
  const plan = cleanImmutableQueryData('provider-canvas-plan-v2', expected.plan, cleanAssistantProviderCanvasPlanV2)
  const claimKeys = ['state', 'claimId', 'claimedAt', 'actionGrantDigest'] as const
  const claim = exact(expected.claim, claimKeys, [], 'canvas tool claim')
  const claimId = safeId(claim.claimId, LOCAL_ID, 'claim id')
  // Needs the cleaned grant, as the deadlines are read from it.
  assertClaimInTime(claim, grant)
  // The page has to name both the grant and the claim. A report made under another claim to the
  // same action is refused, even if its content would fit the plan.
  const isBound =
    safeId(given.actionGrantDigest, DIGEST, 'action grant digest') === grant.actionGrantDigest &&
    safeId(given.claimId, LOCAL_ID, 'reported claim id') === claimId &&
    grantFitsPlan(grant, plan)
  if (!isBound) fail('report, frozen authority and canonical execution plan differ')
  const envelope = {
    protocol: REPORT_PROTOCOL_V2,
    actionGrantDigest: grant.actionGrantDigest,
    claimId,
    planDigest: plan.planDigest,
    primitiveIntentDigest: plan.primitiveIntent.intentDigest,
    report: cleanPrimitive(plan, given.report, kinds),
  } as const
  // Covers the inner report together with its own resultDigest. matchPersistedCanvasReportV2
  // computes this digest in the same way when it accepts an earlier sentence, so the two have to
  // change together.
  return deepFreeze({ ...envelope, reportDigest: digest(REPORT_PROTOCOL_V2, envelope) })
}

/** What the model is told of a stored report. An uncertain outcome has no text. */
export function safeResultTextOf(plan: CanvasPlan, report: PrimitiveReport, kinds: ReportKinds = REPORT_KINDS): string {
  if (isFirstReport(plan, report)) {
    // The first form takes the plan's canvas facts under another name and needs them beside the
    // intent.
    const { canvasFacts: safeCanvasSummary, primitiveIntent: intent } = plan
    const stored = report as unknown as ProviderCanvasToolReport
    return createAssistantProviderCanvasSafeResultTextV1(stored, { intent, safeCanvasSummary })
  }
  // A caller that cleaned a report with its own kinds has to pass the same kinds here; the default
  // table may lack that plan or word its text differently.
  return (reportKindOf(kinds, plan) ?? fail('nobody reads reports of this plan')).resultText(report, plan)
}
