/*
 * Holds the application-wide state behind the host interface: name, engine settings, engine
 * versions, shutdown steps and the single-instance claim. Settings gathered through `configure`
 * are read through `engineSettings`, which returns the latest merged object at each call.
 * `relaunch` merely sets a mark; the new process is started near the end of `exit`, which runs its
 * sequence once however often it is called.
 */
import { spawn } from 'node:child_process'
import { isSea } from 'node:sea'
import { within } from '#shared/kit/waiting.ts'
import { reportFailure, type Emitter } from './emitter.ts'
import { LAUNCHER_PIPE } from './end-requests.ts'
import { createFolders } from './folders.ts'
import type { ApplicationEvents, EngineSettings, HostApplication } from './host.ts'
import { claimSingleInstance } from './single-instance.ts'

export interface ApplicationNeeds {
  readonly name: string
  readonly folderName: string
  readonly launchArguments: readonly string[]
  readonly events: Emitter<ApplicationEvents>
  readonly startEngine: () => Promise<{ readonly product: string; readonly jsVersion: string }>
  readonly quit: () => void
  readonly destroyWindows: () => void
  readonly releaseHost: () => Promise<unknown>
  readonly endProcess: (status: number) => void
}

export interface Application {
  readonly application: HostApplication
  readonly engineSettings: () => EngineSettings
}

const SHUTDOWN_LIMIT_MS = 15_000

function startAgain(launchArguments: readonly string[]): void {
  // A packaged program has its script inside it.
  const script = isSea() ? [] : process.argv.slice(1, 2)
  // Node's own flags come first, then the script, then the arguments. With `process.argv` as node,
  // main.js, --x, the slice keeps just main.js, so --x comes from `launchArguments` and is not
  // doubled.
  const command = [...process.execArgv, ...script, ...launchArguments]
  const launcherPipe = launchArguments.includes(LAUNCHER_PIPE.switch) ? [LAUNCHER_PIPE.descriptor] : []
  // Whoever started the application reads its output, and so learns when the last process of it has ended.
  spawn(process.execPath, command, {
    detached: true,
    stdio: ['ignore', 'inherit', 'inherit', ...launcherPipe],
    windowsHide: true,
  }).unref()
}

export function createApplication(needs: ApplicationNeeds): Application {
  const { launchArguments, events } = needs
  const folders = createFolders(needs.folderName, launchArguments)
  const shutdownWork = new Set<() => unknown>()
  let name = needs.name
  let settings: EngineSettings = {}
  let engine: { product: string; jsVersion: string } | null = null
  let releaseInstance: (() => void) | null = null
  let relaunchRequested = false
  let exiting = false

  async function exit(status: number): Promise<void> {
    if (exiting) return
    exiting = true
    needs.destroyWindows()
    // Starting each step inside `then` turns a synchronous throw into a rejection, so one failing
    // step is reported and the others still run.
    const work = Array.from(shutdownWork, (step) => Promise.resolve().then(step).catch(reportFailure))
    // The time limit covers the shutdown steps alone; the release of the host runs beside them and
    // is waited for without it.
    await Promise.all([within(SHUTDOWN_LIMIT_MS, Promise.all(work)), needs.releaseHost().catch(reportFailure)])
    // The claim is given up before the new process starts, which would otherwise meet it as a
    // second launch.
    releaseInstance?.()
    if (relaunchRequested) startAgain(launchArguments)
    needs.endProcess(status)
  }

  const application = Object.freeze<HostApplication>({
    ...folders,
    name: () => name,
    setName: (value) => void (name = value),
    configure: (change) => void (settings = { ...settings, ...change }),
    isHardwareAccelerated: () => settings.hardwareAcceleration !== false,
    versions: () => ({
      runtime: process.versions.node,
      webEngine: engine?.product.split('/')[1] ?? '',
      scriptEngine: engine?.jsVersion ?? '',
    }),
    // A successful claim is kept, so a later call returns true without claiming again; after a
    // refusal the next call tries anew. Once `exit` has begun, second launches are no longer
    // emitted.
    async claimSingleInstance() {
      const onSecondLaunch = (theirArguments: readonly string[]) =>
        exiting || events.emit('second-launch', theirArguments)
      releaseInstance ??= await claimSingleInstance(folders.folder('userData'), launchArguments, onSecondLaunch)
      return releaseInstance !== null
    },
    // `isReady` turns true when the engine has started; a failed start rejects here and leaves the
    // versions empty.
    whenReady: async () => void (engine = await needs.startEngine()),
    isReady: () => engine !== null,
    onShutdown(work) {
      shutdownWork.add(work)
      return () => void shutdownWork.delete(work)
    },
    quit: needs.quit,
    exit: (status) => void exit(status),
    relaunch: () => void (relaunchRequested = true),
    on: events.on,
  })
  return { application, engineSettings: () => settings }
}
