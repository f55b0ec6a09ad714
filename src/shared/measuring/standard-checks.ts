import { asList, asRecord, type UnknownRecord } from '#shared/kit/values.ts'
import type { MeasuringOptions } from './context.ts'
import {
  validateSpatialCanvasPerformanceCompletion,
  validateSpatialInteractionScript,
} from './spatial-report-checks.ts'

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

/** One for each kind of evidence. None throws, and a report has passed when none finds anything. */
const CHECKS: readonly Check[] = [checkRuns, checkVerdicts, checkSpatial]

export const validateStandardReport = (checked: CheckedReport): readonly string[] =>
  CHECKS.flatMap((check) => check(checked))
