import { rmdirSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import type { HostApplication } from '#desktop/host.ts'
import { errorCode } from '#shared/kit/errors.ts'
import { orNull } from '#shared/kit/records.ts'
import { isOneOf } from '#shared/kit/values.ts'
import { readCanvasPerformanceOptions, type CanvasPerformanceOptions } from '#main/measuring/launch/options.ts'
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
  application.setName(PRODUCT_TITLE)
  return !launch.isNormal || (await application.claimSingleInstance()) ? launch : null
}

/** Each measured process starts from empty browsing data, which goes with it. The host never throttles a page. */
function configureCanvasPerformanceApp(application: HostApplication): void {
  const sessions = join(application.folder('temp'), 'tessary-canvas-performance')
  const folder = join(sessions, `session-${process.pid}`)
  application.setFolder('browsingData', folder)
  process.once('exit', () => {
    rmSync(folder, { recursive: true, force: true, maxRetries: 5 })
    // Refused while another measurement has its folder there.
    orNull(() => rmdirSync(sessions))
  })
  application.configure({ autoplayWithoutGesture: true })
}

/** A script that started us and stopped reading must not end us at the next report line. */
function installBrokenPipeGuard(): void {
  for (const stream of [process.stdout, process.stderr]) {
    stream.on('error', (error) => {
      if (!isOneOf(errorCode(error), ['EPIPE', 'ERR_STREAM_DESTROYED'])) throw error
    })
  }
}
