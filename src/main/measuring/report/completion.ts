/*
 * Joins the page's report with what the main process found out itself, checks the result and
 * decides whether the measurement passed. Both functions take the same input and give the same
 * shape, so the caller can pick one by surface. The standard report is put together field by
 * field, while the V3 report keeps what the page sent unless the privacy check objects.
 */
import { asRecord, type UnknownRecord } from '#shared/kit/values.ts'
import { buildSpatialCanvasPerformanceReportFields } from '#shared/measuring/spatial-projection.ts'
import { validateStandardReport } from '#shared/measuring/standard-checks.ts'
import { validateCanvasV3PerformanceReport } from '#shared/measuring/v3-checks.ts'
import { inspectPrivacy } from '#shared/measuring/v3-privacy.ts'
import type { CanvasPerformanceOptions } from '../launch/options.ts'
import type { MeasuredSource } from '../launch/prepare.ts'
import { buildLocalWorkflowInputSource, buildLocalWorkflowRendererReportSource } from '../source/report-sources.ts'
import type { CanvasPerformanceEnvironment } from './environment.ts'
import type { SourceIntegrity } from './source-integrity.ts'

export interface HandedOver {
  readonly options: CanvasPerformanceOptions
  /** The page's report. */
  readonly submitted: UnknownRecord
  readonly source: MeasuredSource
  readonly integrity: SourceIntegrity
  readonly environment: CanvasPerformanceEnvironment
  /**
   * Null when the page's process could not be found.
   */
  readonly processId: number | null
}

export interface CompletedReport {
  /** What is written. */
  readonly file: UnknownRecord
  /** Without an error and without a failed verdict. */
  readonly hasPassed: boolean
}

export function completeStandardReport(handedOver: HandedOver): CompletedReport {
  const { options, submitted, source, integrity, environment, processId } = handedOver
  const { scenarioId, mode, probe = null, windowProfile, layoutProfile } = options
  const { renderer } = environment
  // `processId` comes last, so it replaces one that the page may have sent.
  const memory = { ...asRecord(renderer?.memory), processId }
  const kept = buildLocalWorkflowRendererReportSource(submitted, source.workflow)
  // Order matters: the fields after the two spreads replace any of the same name that came from
  // the page.
  const report: UnknownRecord = {
    reportKind: 'tessary-canvas-performance',
    schemaVersion: 1,
    scenario: { id: scenarioId, mode, probe, windowProfile, layoutProfile },
    ...kept,
    ...buildSpatialCanvasPerformanceReportFields(kept, submitted, options),
    environment: { ...environment, renderer: { display: renderer?.display ?? null, memory } },
    formalSession: source.formalSession,
    inputSource: buildLocalWorkflowInputSource(source.workflow, integrity.unchanged),
    sourceIntegrity: integrity,
  }
  const errors = [
    ...validateStandardReport({ options, submitted, report }),
    ...(integrity.unchanged ? [] : ['sourceIntegrity must prove an unchanged read-only source']),
  ]
  // One error is enough. With 3 runs asked for and 1 handed over, the file says `fail` with exit
  // code 2.
  const hasPassed = errors.length === 0
  const outcome = { errors, exitCode: hasPassed ? 0 : 2, overallVerdict: hasPassed ? 'pass' : 'fail' }
  return { file: { ...report, ...outcome }, hasPassed }
}

/** One that might name something private is not written: its errors tell where. */
export function completeV3Report({ options, submitted, integrity, environment }: HandedOver): CompletedReport {
  // The page's own `environment` and `sourceIntegrity`, if it sent them, are replaced before
  // anything is checked.
  const report = { ...submitted, environment, sourceIntegrity: integrity }
  const { errors, ok } = validateCanvasV3PerformanceReport(report, options)
  // Looks at the joined report, so the added environment is inspected too. It decides only what is
  // written; passing depends on `ok`.
  const isAnonymous = inspectPrivacy(report).length === 0
  return { file: isAnonymous ? { ...report, errors } : { errors }, hasPassed: ok }
}
