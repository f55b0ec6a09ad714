import { asRecord, type UnknownRecord } from '#shared/kit/values.ts'
import { buildSpatialCanvasPerformanceReportFields } from '#shared/measuring/spatial-projection.ts'
import { validateStandardReport } from '#shared/measuring/standard-checks.ts'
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
  const memory = { ...asRecord(renderer?.memory), processId }
  const kept = buildLocalWorkflowRendererReportSource(submitted, source.workflow)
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
  const hasPassed = errors.length === 0
  const outcome = { errors, exitCode: hasPassed ? 0 : 2, overallVerdict: hasPassed ? 'pass' : 'fail' }
  return { file: { ...report, ...outcome }, hasPassed }
}
