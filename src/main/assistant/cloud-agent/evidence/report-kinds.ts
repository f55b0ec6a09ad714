import type { JournalRecord } from '#main/platform/files/journal-records.ts'
import type { UnknownRecord } from '#shared/kit/values.ts'
import type { CanvasPlan } from '../plans/canvas-plan.ts'
import { FOCUS_PLAN_SCHEMA, type FocusPlan } from '../plans/focus-plan.ts'
import { cleanFocusReportV2, type FocusReport, focusSafeResultV2 } from '../plans/focus-report.ts'
import type { ToolOwnerResultStatus } from '../schema/fields.ts'
import type { ProviderStartDescriptor } from '../types.ts'

// What each kind of plan adds to the one road of a canvas action: how its page reports, and what the model is told.

/** What a page reports of a plan, as far as all kinds agree. */
export interface PrimitiveReport extends UnknownRecord {
  readonly protocol: string
  readonly status: ToolOwnerResultStatus
  readonly mutationCount: number
  readonly summary: string
  readonly resultDigest: string
  readonly code?: string
  readonly receiptId?: string
  readonly readbackDigest?: string
  readonly canvasTransactionId?: string
  readonly undoTransactionId?: string
  readonly undoRecovery?: UnknownRecord
}

export interface ReportKind<Plan extends CanvasPlan = CanvasPlan> {
  /** Takes the report without its digest. What it gave once it gives again. */
  readonly cleanReport: (report: UnknownRecord, plan: Plan) => PrimitiveReport
  /** Of the stored report. Compared byte by byte with what the model was told. */
  readonly resultText: (report: PrimitiveReport, plan: Plan) => string
  /** Throws unless the plan follows from what the run's journal keeps of the canvas. */
  readonly assertSource?: (plan: Plan, start: ProviderStartDescriptor, records: readonly JournalRecord[]) => void
  /** Throws unless the report says what the last recorded stage of the work says. */
  readonly assertStage?: (preparation: object, stage: UnknownRecord | undefined, report: PrimitiveReport) => void
}

export type ReportKinds = {
  readonly [Schema in CanvasPlan['schema']]?: ReportKind<Extract<CanvasPlan, { readonly schema: Schema }>>
}

const focus: ReportKind<FocusPlan> = {
  cleanReport: (report, plan) => cleanFocusReportV2(report, plan) as unknown as PrimitiveReport,
  resultText: (report, plan) => focusSafeResultV2(report as unknown as FocusReport, plan),
}

export const REPORT_KINDS: ReportKinds = Object.freeze({ [FOCUS_PLAN_SCHEMA]: focus })

/** Undefined for a plan whose reports nobody can read. */
export const reportKindOf = (kinds: ReportKinds, { schema }: CanvasPlan): ReportKind | undefined =>
  kinds[schema] as ReportKind | undefined
