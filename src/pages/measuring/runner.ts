/*
 * Repeats a measurement on one opened canvas and builds a report from the runs that were finished.
 * `measureStandard` and `measureV3` each hand `repeat` a callback that pushes into a list of their
 * own, so finished runs outlive a failure. `repeat` turns an error from opening or measuring into
 * a fixed code, and that code decides the report's status. Verdicts are worked out afterwards,
 * from whatever runs the list holds.
 */
import { codedError, errorCode } from '#shared/kit/errors.ts'
import { isOneOf } from '#shared/kit/values.ts'
import type { MediaKind } from '#shared/media/media-kinds.ts'
import { hasValidConnectionPreviewPerformanceEvidence } from '#shared/measuring/connection-preview-checks.ts'
import { type MeasuringContext, type MeasuringRequest, WATCHDOG_MS } from '#shared/measuring/context.ts'
import { MEASURING_FAILURE_CODES, type MeasuringFailureCode, type V3ScenarioId } from '#shared/measuring/ids.ts'
import {
  STANDARD_CHECKS,
  type StandardCheck,
  type StandardReport,
  type StandardRun,
  type Verdict,
} from '#shared/measuring/standard-report.ts'
import { CANVAS_V3_PERFORMANCE_REPORT_KIND, type V3Report, type V3Run } from '#shared/measuring/v3-report.ts'
import { draftSignature } from './draft-signature.ts'
import type { MeasuredCanvas } from './measured-canvas.ts'
import { listMediaNodes } from './media/media-snapshot.ts'
import type { Producers, RunTurn, ScriptRun } from './producers.ts'

/** What a failure may say in a report: its message could name the user's files. */
function failureCodeOf(error: unknown): MeasuringFailureCode {
  const code = errorCode(error)
  // A code outside the list is replaced as well, so that a report carries known codes only.
  return isOneOf(code, MEASURING_FAILURE_CODES) ? code : 'PAGE_FAILED'
}

async function runOnce(turn: RunTurn, producers: Producers) {
  const { request } = turn.canvas.context
  const { scenarioId, mode } = request
  const isStandard = mode === 'standard'
  const script = await (isStandard ? producers.runScript(turn) : producers.runMemoryRound(turn))
  // What remains after the two named fields describes the layout and the fit. It goes to the
  // report as a whole, not to the single run.
  const { capture, interactionScript, ...spatial } = script
  const { completed } = interactionScript
  // The fields are evaluated from top to bottom and awaited in place. The link or media
  // measurement therefore follows the script, and the signature is taken last, from the canvas as
  // all of them leave it. An incomplete script does not throw: the run is kept with the outcome
  // `failed`, and the next run goes ahead.
  const run: StandardRun = {
    capture,
    interactionScript,
    connectionPreviewPerformance:
      isStandard && scenarioId === 'planning-100-v1' ? await producers.dragLinks(turn) : null,
    mediaLifecycle: isStandard && scenarioId === 'media-real-30-v1' ? await producers.visitMedia(turn) : null,
    session: {
      sessionId: capture.captureId,
      benchmarkDraftSignature: await draftSignature(turn.canvas),
      endedAt: new Date().toISOString(),
      outcome: completed ? 'completed' : 'failed',
      reason: completed ? null : 'SCRIPT_INCOMPLETE',
    },
  }
  return { run, spatial }
}

type Verdicts = Partial<Record<StandardCheck, Verdict>>

/**
 * An empty list fails, so a report without runs cannot pass by having nothing against it.
 */
const passes = (all: readonly boolean[]): Verdict => (all.length > 0 && !all.includes(false) ? 'pass' : 'fail')

function verdictsOf({ mode, scenarioId }: MeasuringRequest, runs: readonly StandardRun[]): Verdicts {
  // Runs without this evidence hold null and drop out here, so the verdicts judge only runs that
  // have it.
  const media = runs.flatMap(({ mediaLifecycle }) => mediaLifecycle ?? [])
  const links = runs.flatMap(({ connectionPreviewPerformance }) => connectionPreviewPerformance ?? [])
  // A check that does not apply is `unmeasured` or absent. One that applies but has no evidence,
  // such as links when the first run of `planning-100-v1` failed, is `fail`.
  return {
    scriptCompleted: passes(runs.map(({ interactionScript }) => interactionScript.completed)),
    connectionPreviewMeasured:
      mode === 'standard' && scenarioId === 'planning-100-v1'
        ? passes(links.map((evidence) => hasValidConnectionPreviewPerformanceEvidence(evidence)))
        : 'unmeasured',
    ...(media.length > 0 && {
      offscreenMediaIdle: passes(media.map(({ offscreenIdle }) => offscreenIdle.passed)),
      mediaRecoveryWithin500Ms: passes(media.map(({ recovery }) => recovery.passed)),
    }),
  }
}

type OpenCanvas = () => Promise<MeasuredCanvas>

/** For the start of the page before, and for the report afterwards. */
const SPARE_MS = 30_000

/**
 * Measures as often as the launch has asked for, and as there is time: a slow machine's report has fewer runs, where it
 * would else come too late. Answers what ended it early.
 */
async function repeat({ request }: MeasuringContext, open: OpenCanvas, measure: (turn: RunTurn) => Promise<void>) {
  // Taken before the canvas is opened, so a slow opening uses up time for the runs.
  const latestEnd = performance.now() + WATCHDOG_MS - SPARE_MS
  let longestRun = 0
  try {
    // All runs share this canvas, so each has to leave it as it found it, or the next measures
    // something else.
    const canvas = await open()
    for (let runIndex = 0; runIndex < request.runs; runIndex += 1) {
      const startedAt = performance.now()
      // Expects the next run to take as long as the longest so far. After runs of 100 and 170
      // seconds, another starts only if 170 seconds are left. Before the first run the estimate is
      // 0.
      if (startedAt + longestRun > latestEnd) throw codedError('OUT_OF_TIME')
      await measure({ canvas, runIndex })
      longestRun = Math.max(longestRun, performance.now() - startedAt)
    }
    return null
  } catch (error) {
    // The whole error goes to the console, since the report gets nothing but its code.
    console.error('The measurement has ended early:', error)
    return failureCodeOf(error)
  }
}

/** After a failure the report holds the runs that there were. */
export async function measureStandard(
  context: MeasuringContext,
  open: OpenCanvas,
  producers: Producers,
): Promise<StandardReport> {
  const { environment, request } = context
  const runs: StandardRun[] = []
  let spatial: Omit<ScriptRun, 'capture' | 'interactionScript'> = {}
  const failure = await repeat(context, open, async (turn) => {
    const measured = await runOnce(turn, producers)
    // Reached only when everything in the run has succeeded, so a run that fails halfway leaves no
    // partial entry.
    runs.push(measured.run)
    // The last finished run wins; without one, the report has no layout or fit.
    spatial = measured.spatial
  })
  // Called even when there are no runs, so `summarizeMemory` has to cope with an empty list.
  const longMemory = request.mode === 'long-memory' ? producers.summarizeMemory(runs, environment) : undefined
  const verdicts = { ...verdictsOf(request, runs), ...(longMemory && { longMemoryStable: longMemory.verdict }) }
  // The required checks are those with a real verdict, passed or failed. `longMemoryStable` is
  // required whenever there is a memory summary, even if its own verdict is `unmeasured`.
  return {
    status: failure ? 'failed' : 'complete',
    observationKind: 'automatic',
    environment,
    requiredChecks: STANDARD_CHECKS.filter((name) =>
      name === 'longMemoryStable' ? longMemory : (verdicts[name] ?? 'unmeasured') !== 'unmeasured',
    ),
    verdicts,
    runs,
    ...spatial,
    ...(longMemory && { longMemory }),
    ...(failure && {
      failure: {
        at: new Date().toISOString(),
        code: failure,
        reason: failure,
        submittedRuns: runs.length,
        submittedScenarioId: request.scenarioId,
      },
    }),
  }
}

/** The same for a V3 scenario: a report with too few runs does not pass. */
export async function measureV3(context: MeasuringContext, open: OpenCanvas, producers: Producers): Promise<V3Report> {
  const { environment, request } = context
  const runs: V3Run[] = []
  // These zeros stay in the report if the canvas does not open.
  let summary = { nodeCount: 0, imageCount: 0, videoCount: 0, audioCount: 0 }
  const failure = await repeat(context, open, async (turn) => {
    // Counted before the run, so that a report whose first run fails still describes its canvas.
    summary = summaryOf(turn.canvas)
    runs.push(await producers.runV3(turn))
  })
  return {
    reportKind: CANVAS_V3_PERFORMANCE_REPORT_KIND,
    schemaVersion: 1,
    status: failure ? 'failed' : 'complete',
    surface: 'production-v3',
    environment,
    scenario: { id: request.scenarioId as V3ScenarioId, summary },
    requestedRuns: request.runs,
    runs,
    ...(failure && { failure: { code: failure } }),
  }
}

/** Of the canvas as it is shown. */
function summaryOf(canvas: MeasuredCanvas): V3Report['scenario']['summary'] {
  const media = listMediaNodes(canvas)
  const count = (wanted: MediaKind) => media.filter(({ kind }) => kind === wanted).length
  return {
    nodeCount: canvas.session.sceneStore.getSnapshot().nodesById.size,
    imageCount: count('image'),
    videoCount: count('video'),
    audioCount: count('audio'),
  }
}
