import { readdirSync, rmdirSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import type { HostApplication } from '#desktop/host.ts'
import { errorCode } from '#shared/kit/errors.ts'
import { orNull } from '#shared/kit/records.ts'
import { isOneOf } from '#shared/kit/values.ts'
import {
  CANVAS_PERFORMANCE_SWITCHES,
  readCanvasPerformanceOptions,
  type CanvasPerformanceOptions,
} from '#main/measuring/launch/options.ts'
import type { UpdateAckOptions } from '#main/updates/types.ts'
import { readSelfTestOptions, readUpdateAckOptions, type SelfTestOptions } from './launch-options.ts'

export const PRODUCT_TITLE = 'Tessary Hub'

/** What the command line asks for; each record is null outside its mode. */
export interface Launch {
  /** Neither a self-test nor a measurement: a person is using the application. */
  readonly isNormal: boolean
  readonly selfTest: SelfTestOptions | null
  readonly canvasPerformance: CanvasPerformanceOptions | null
  readonly updateAck: UpdateAckOptions | null
}

export function readLaunch(args: readonly string[]): Launch {
  const selfTest = readSelfTestOptions(args)
  // A measurement refuses every save of a project, and a self-test lives on them.
  const canvasPerformance = selfTest ? null : readCanvasPerformanceOptions(args)
  return Object.freeze({
    isNormal: !selfTest && !canvasPerformance,
    selfTest,
    canvasPerformance,
    updateAck: readUpdateAckOptions(args),
  })
}

/** Reads the launch and prepares the runtime for it. Null: another process is the application, and has been told. */
export async function prepareLaunch(
  application: HostApplication,
  args: readonly string[],
  launch = readLaunch(args),
): Promise<Launch | null> {
  installBrokenPipeGuard()
  if (launch.canvasPerformance) configureCanvasPerformanceApp(application)
  else if (launch.isNormal && args.some((argument) => argument.startsWith(CANVAS_PERFORMANCE_SWITCHES))) {
    process.stderr.write('Canvas performance: nothing is measured, since a switch or its value is unknown\n')
  }
  application.setName(PRODUCT_TITLE)
  return !launch.isNormal || (await application.claimSingleInstance()) ? launch : null
}

/** Each measured process starts from empty browsing data, which goes with it. The host never throttles a page. */
function configureCanvasPerformanceApp(application: HostApplication): void {
  const sessions = join(application.folder('temp'), 'tessary-canvas-performance')
  const folder = join(sessions, `session-${process.pid}`)
  removeAbandonedSessions(sessions)
  application.setFolder('browsingData', folder)
  process.once('exit', () => {
    rmSync(folder, { recursive: true, force: true, maxRetries: 5 })
    // Refused while another measurement has its folder there.
    orNull(() => rmdirSync(sessions))
  })
  application.configure({ autoplayWithoutGesture: true, preciseHeapSizes: true })
}

/** Those of measurements that were killed. */
function removeAbandonedSessions(sessions: string): void {
  for (const name of orNull(() => readdirSync(sessions)) ?? []) {
    const processId = Number(/^session-(\d+)$/.exec(name)?.[1])
    if (processId > 0 && hasEnded(processId)) {
      orNull(() => rmSync(join(sessions, name), { recursive: true, force: true, maxRetries: 5 }))
    }
  }
}

function hasEnded(processId: number): boolean {
  try {
    return !process.kill(processId, 0)
  } catch (error) {
    // Any other refusal comes from a living process, which may be another user's.
    return errorCode(error) === 'ESRCH'
  }
}

/** A script that started us and stopped reading must not end us at the next report line. */
function installBrokenPipeGuard(): void {
  for (const stream of [process.stdout, process.stderr]) {
    stream.on('error', (error) => {
      if (!isOneOf(errorCode(error), ['EPIPE', 'ERR_STREAM_DESTROYED'])) throw error
    })
  }
}
