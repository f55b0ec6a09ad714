/*
 * Runs one measurement in the main process and ends that process with its result. `prepare` comes
 * first and fills `source`; then the requests are registered, which starts the watchdog, and the
 * window is placed. The page fetches its context, measures and hands over a report, which
 * `conclude` completes with what the main process knows, writes and turns into a status. The
 * methods share their state through the closure, and every ending after the preparation goes
 * through `end`, where the first one wins.
 */
import { dirname } from 'node:path'
import type { DesktopHost, HostWindow } from '#desktop/host.ts'
import { PERFORMANCE_CHANNELS } from '#shared/bridge/performance.ts'
import { errorCode } from '#shared/kit/errors.ts'
import { asRecord } from '#shared/kit/values.ts'
import { type MeasuringContext, WATCHDOG_MS } from '#shared/measuring/context.ts'
import { isSpatialCanvasPerformanceOptions } from '#shared/measuring/spatial-options.ts'
import type { Installation } from '#main/platform/installation.ts'
import type { PageEvent, Registrar } from '#main/platform/requests/trusted-ipc.ts'
import type { CanvasPerformanceOptions } from './launch/options.ts'
import { type MeasuredSource, prepareMeasurement } from './launch/prepare.ts'
import { completeStandardReport, completeV3Report } from './report/completion.ts'
import { collectCanvasV3PerformanceEnvironment, rendererDetailsOf } from './report/environment.ts'
import { writeDurableJson } from './report/report-file.ts'
import { assertWritable, reportPath } from './launch/report-path.ts'
import { readSourceIntegrity } from './report/source-integrity.ts'
import { buildLocalWorkflowRendererSnapshot } from './source/report-sources.ts'
import { registerCanvasPerformanceInputSegment } from './window/input-segment.ts'
import {
  configureCanvasPerformanceWindow,
  reapplyCanvasPerformanceWindowProfile,
  refreshWindowEnvironment,
} from './window/window-profile.ts'

/** In a start without a measurement both contexts are empty, and nothing else is answered. */
export function registerWithoutMeasurement({ registrar }: { readonly registrar: Pick<Registrar, 'handle'> }): void {
  // Null is an answer the page can act on; without a handler its request would fail.
  registrar.handle(PERFORMANCE_CHANNELS.getCanvasPerformanceTestContext, () => null)
  registrar.handle(PERFORMANCE_CHANNELS.getCanvasV3PerformanceTestContext, () => null)
}

export interface MeasurementNeeds {
  readonly host: Pick<DesktopHost, 'application' | 'displays'>
  readonly installation: Installation
  readonly options: CanvasPerformanceOptions
}

export interface MeasurementRequestNeeds {
  readonly registrar: Registrar
  readonly activeWindowForEvent: (event: PageEvent) => HostWindow | null
}

/**
 * One measurement, from its switches to the end of the process. Status 0: its report passed. 2: the report was written
 * with errors or a failed verdict. 1: there is no report.
 */
export function createMeasurement({ host, installation, options }: MeasurementNeeds) {
  const { application, displays } = host
  const isV3 = options.surfaceKind === 'v3'
  // Null until `prepare` has succeeded. The context then has no canvas to offer, and `conclude`
  // gives up.
  let source: MeasuredSource | null = null
  let measuredWindow: HostWindow | null = null
  let watchdog: NodeJS.Timeout | undefined
  // Set once and not taken back. It keeps a late event, such as the window closing during the
  // exit, from printing a second line or changing the status.
  let isOver = false

  // Only status 1 goes to the error stream. A failed verdict is still a result with a report, so
  // it is printed where a passed one is.
  function end(status: 0 | 1 | 2, line: string): void {
    if (isOver) return
    isOver = true
    clearTimeout(watchdog)
    const output = status === 1 ? process.stderr : process.stdout
    output.write(`Canvas performance: ${line}\n`)
    application.exit(status)
  }
  const giveUp = (reason: string) => end(1, `no report, ${reason}`)

  // Before the shell's own listeners, which would end the process as if all had gone well.
  application.on('all-windows-closed', () => giveUp('the window was closed'))
  application.on('before-quit', () => giveUp('the measurement was ended'))
  application.on('engine-lost', () => giveUp('the browser has ended'))

  // Nobody awaits this, so failures while completing or writing are caught here and become status
  // 1.
  async function conclude({ sender }: PageEvent, report: unknown): Promise<void> {
    const submitted = asRecord(report)
    // To read a large source again may take its time.
    clearTimeout(watchdog)
    try {
      // Both are needed below: the source for its second reading, the window for the environment.
      if (!source || !measuredWindow) return giveUp('the window was never placed')
      await refreshWindowEnvironment(options, displays, measuredWindow)
      const complete = isV3 ? completeV3Report : completeStandardReport
      const completed = complete({
        options,
        submitted,
        source,
        integrity: await readSourceIntegrity(source, installation.root),
        environment: await collectCanvasV3PerformanceEnvironment(
          installation,
          measuredWindow,
          rendererDetailsOf(submitted['environment']),
        ),
        processId: (await sender.process())?.id ?? null,
      })
      // Whoever closes the window meanwhile gets no report.
      if (isOver) return
      // The time in a default name is that of the finished report. The path built in `prepare`
      // served only to check the folder and may differ.
      const path = reportPath(application, options, new Date())
      writeDurableJson(path, completed.file)
      // Printed after the write has returned, so a path in the output means that the file is
      // there.
      if (completed.hasPassed) end(0, `pass, ${path}`)
      else end(2, `fail, ${path}`)
    } catch (error) {
      // Only the code of the error is printed, or `unknown` where it has none.
      giveUp(`it could not be written (${errorCode(error) ?? 'unknown'})`)
    }
  }

  // Fills in what the switches left open: the page gets null for no probe and `canvas-only` for no
  // layout, the same default that a formal session is compared with.
  async function context({ sender }: PageEvent): Promise<MeasuringContext> {
    const {
      scenarioId,
      mode,
      runs,
      probe = null,
      layoutProfile = 'canvas-only',
      gridSnapEnabled,
      miniMapVisible,
    } = options
    return {
      request: {
        scenarioId,
        mode,
        runs,
        probe,
        layoutProfile,
        isSpatial: isSpatialCanvasPerformanceOptions(options),
        gridSnapEnabled,
        miniMapVisible,
      },
      snapshot: buildLocalWorkflowRendererSnapshot(source?.workflow, scenarioId),
      environment: {
        ...(await collectCanvasV3PerformanceEnvironment(installation, measuredWindow)),
        // Whose memory the page is going to read.
        renderer: { memory: { processId: (await sender.process())?.id ?? null } },
      },
    }
  }

  return Object.freeze({
    /** Before the window opens. Throws when there is nothing to measure. */
    async prepare(): Promise<void> {
      // A refused switch, an unreadable canvas or a session that does not fit rejects here, before
      // the folder is looked at. The caller gets the error; `end` is not involved.
      source = await prepareMeasurement(options, installation.root)
      assertWritable(reportPath(application, options, new Date()))
    },

    /** Sets the window up when it is new, and back to its profile whenever its page asks for more room. */
    placeWindow(window: HostWindow): void {
      // The known window gets its profile again and nothing more, so that its crash listener is
      // added only once.
      if (window === measuredWindow) return void reapplyCanvasPerformanceWindowProfile(options, displays, window)
      measuredWindow = window
      window.page.on('crashed', () => giveUp('the page has crashed'))
      // Not awaited: the caller can go on while the window is still being set up.
      void configureCanvasPerformanceWindow(options, displays, window)
    },

    /** Where the media of a local canvas may lie, on this machine or another. */
    listCanvasFolders: (): readonly string[] => (source?.workflow ? [dirname(source.workflow.resolvedPath)] : []),

    registerRequests({ registrar, activeWindowForEvent }: MeasurementRequestNeeds): void {
      const { handle } = registrar
      // Counts from the registration, not from the first request, so a page that never loads is
      // ended as well.
      watchdog = setTimeout(() => giveUp('nothing was handed over within 8 minutes'), WATCHDOG_MS)
      // Both contexts have a handler in either mode, and the one that does not fit the scenario
      // answers null.
      handle(PERFORMANCE_CHANNELS.getCanvasPerformanceTestContext, (event) => (isV3 ? null : context(event)))
      handle(PERFORMANCE_CHANNELS.getCanvasV3PerformanceTestContext, (event) => (isV3 ? context(event) : null))
      // `process` is the page's process here and hides Node's global of that name. When it cannot
      // be found, each value is null, not zero.
      handle(PERFORMANCE_CHANNELS.readCanvasPerformanceMemory, async ({ sender }) => {
        const process = await sender.process()
        return {
          rendererProcessId: process?.id ?? null,
          rendererPrivateBytes: process?.privateBytes ?? null,
          rendererResidentSetBytes: process?.residentBytes ?? null,
          rendererUsedHeapBytes: process?.heapBytes ?? null,
          usedJsHeapBytes: process?.scriptHeapBytes ?? null,
        }
      })
      registerCanvasPerformanceInputSegment({ registrar, activeWindowForEvent })
      const { finishCanvasPerformanceTest, finishCanvasV3PerformanceTest } = PERFORMANCE_CHANNELS
      // Takes the first report only, and only on the channel of the measured surface. The page
      // gets its answer at once, without waiting for the file.
      registrar.handleOnce(isV3 ? finishCanvasV3PerformanceTest : finishCanvasPerformanceTest, (event, report) => {
        void conclude(event, report)
      })
    },
  })
}
