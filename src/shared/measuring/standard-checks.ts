import { asList, asRecord, type UnknownRecord } from '#shared/kit/values.ts'
import { validateConnectionPreviewPerformanceCompletion } from './connection-preview-checks.ts'
import type { MeasuringOptions } from './context.ts'
import { validateLongMemoryCompletion } from './long-memory.ts'
import { validateMediaLifecycleCompletion } from './media-lifecycle-checks.ts'
import {
  validateSpatialCanvasPerformanceCompletion,
  validateSpatialInteractionScript,
} from './spatial-report-checks.ts'
import { MEASURED_MEDIA_NODES } from './standard-report.ts'

export interface CheckedReport {
  readonly options: MeasuringOptions
  /** As the page has handed it over. */
  readonly submitted: UnknownRecord
  /** As it is written: some evidence names nodes, and is dropped from it. */
  readonly report: UnknownRecord
}

type Check = (checked: CheckedReport) => readonly string[]

/** Every run that was asked for has gone through its whole script. */
function checkRuns({ options, submitted }: CheckedReport): readonly string[] {
  const runs = asList(submitted['runs']).map(asRecord)
  const completed = (run: UnknownRecord) => asRecord(run['interactionScript'])['completed'] === true
  const { scriptCompleted } = asRecord(submitted['verdicts'])
  const expected = runs.length > 0 && runs.every(completed) ? 'pass' : 'fail'
  return [
    ...(submitted['status'] === 'complete' ? [] : ['status must equal complete']),
    ...(runs.length === options.runs ? [] : [`runs must contain exactly ${options.runs}`]),
    ...runs.flatMap((run, index) => (completed(run) ? [] : `runs[${index}].interactionScript must be completed`)),
    ...(scriptCompleted === expected ? [] : [`verdicts.scriptCompleted must equal ${expected}`]),
  ]
}

/** A required check proves something only when it passed. */
function checkVerdicts({ submitted }: CheckedReport): readonly string[] {
  const verdicts = asRecord(submitted['verdicts'])
  const unproven = asList(submitted['requiredChecks']).filter((name) => verdicts[String(name)] !== 'pass')
  return unproven.map((name) => `requiredChecks includes ${String(name)}, which did not pass`)
}

function checkSpatial({ options, report }: CheckedReport): readonly string[] {
  const scripts = asList(report['runs']).map((run) => asRecord(run)['interactionScript'])
  return [
    ...validateSpatialCanvasPerformanceCompletion(options, report),
    ...scripts.flatMap((script, index) => validateSpatialInteractionScript(options, script, index)),
  ]
}

/** Browsing for memory leaves no time for anything else, so such a run drags no links and visits no media. */
const isStandard = ({ options }: CheckedReport) => options.mode === 'standard'

function checkLinkDrags(checked: CheckedReport): readonly string[] {
  const { options, submitted } = checked
  const { scenarioId } = options
  return isStandard(checked)
    ? validateConnectionPreviewPerformanceCompletion({ report: submitted, scenarioId }).errors
    : []
}

/** Of the page's own report: the evidence names nodes, which are not written. */
function checkMedia(checked: CheckedReport): readonly string[] {
  const { options, submitted } = checked
  return isStandard(checked) && options.scenarioId === 'media-real-30-v1'
    ? validateMediaLifecycleCompletion(submitted['runs'], submitted['verdicts'], MEASURED_MEDIA_NODES)
    : []
}

/** The page says what it has measured, and the main process whose memory that was. */
const checkMemory = ({ options, submitted, report }: CheckedReport): readonly string[] =>
  validateLongMemoryCompletion({ ...submitted, environment: report['environment'] }, options.mode)

/** One for each kind of evidence. None throws, and a report has passed when none finds anything. */
const CHECKS: readonly Check[] = [checkRuns, checkVerdicts, checkSpatial, checkLinkDrags, checkMedia, checkMemory]

export const validateStandardReport = (checked: CheckedReport): readonly string[] =>
  CHECKS.flatMap((check) => check(checked))
