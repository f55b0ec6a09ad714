import type { UnknownRecord } from '#shared/kit/values.ts'
import { BASIC_PLAN_SCHEMA, type BasicPlan } from '../plans/basic-plan.ts'
import type { CanvasPlan } from '../plans/canvas-plan.ts'
import { FOCUS_PLAN_SCHEMA, type FocusPlan } from '../plans/focus-plan.ts'
import { cleanFocusReportV2, type FocusReport, focusSafeResultV2 } from '../plans/focus-report.ts'
import { GENERATION_ACTION_PLAN_SCHEMA, type GenerationActionPlan } from '../plans/generation-action-plan.ts'
import { MUTATION_PLAN_SCHEMA, type MutationPlan } from '../plans/mutation-plan.ts'
import { TABLE_PLAN_SCHEMA, type TablePlan } from '../plans/table-plan.ts'
import type { ToolOwnerResultStatus } from '../schema/fields.ts'
import {
  cleanAssistantProviderCanvasCreateReportV2,
  cleanAssistantProviderCanvasTableReportV2,
} from './creation-report.ts'
import {
  createAssistantProviderCanvasCreationSafeResultTextV2,
  createAssistantProviderCanvasTableSafeResultTextV2,
} from './creation-result.ts'
import {
  assertGenerationFinalReportV2,
  cleanGenerationActionReportV2,
  generationSafeResultV2,
} from './generation-report.ts'
import { cleanAssistantProviderCanvasMutationReportV2 } from './mutation-report.ts'
import { createAssistantProviderCanvasMutationSafeResultTextV2 } from './mutation-result.ts'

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

const draft: ReportKind<BasicPlan> = {
  cleanReport: (report, plan) => cleanAssistantProviderCanvasCreateReportV2(report, { plan }),
  resultText: createAssistantProviderCanvasCreationSafeResultTextV2,
}

const table: ReportKind<TablePlan> = {
  cleanReport: (report, plan) => cleanAssistantProviderCanvasTableReportV2(report, { plan }),
  resultText: createAssistantProviderCanvasTableSafeResultTextV2,
}

const mutation: ReportKind<MutationPlan> = {
  cleanReport: (report, plan) => cleanAssistantProviderCanvasMutationReportV2(report, { plan }),
  resultText: createAssistantProviderCanvasMutationSafeResultTextV2,
}

const generation: ReportKind<GenerationActionPlan> = {
  cleanReport: cleanGenerationActionReportV2,
  resultText: generationSafeResultV2,
  assertStage: assertGenerationFinalReportV2,
}

export const REPORT_KINDS: ReportKinds = Object.freeze({
  [BASIC_PLAN_SCHEMA]: draft,
  [TABLE_PLAN_SCHEMA]: table,
  [FOCUS_PLAN_SCHEMA]: focus,
  [MUTATION_PLAN_SCHEMA]: mutation,
  [GENERATION_ACTION_PLAN_SCHEMA]: generation,
})

/** Undefined for a plan whose reports nobody can read. */
export const reportKindOf = (kinds: ReportKinds, { schema }: CanvasPlan): ReportKind | undefined =>
  kinds[schema] as ReportKind | undefined
