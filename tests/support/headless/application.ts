import { mkdirSync, mkdtempSync, realpathSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { inject, onTestFinished } from 'vitest'
import type { FakeDialogAnswer } from '#desktop/testing/fake-host.ts'
import { type App, createApp } from '#pages/app/app.ts'
import { createPageBridge } from '#pages/bridge/page-bridge.ts'
import { type LocalServiceOptions, startLocalService } from '#service/service.ts'
import { createKillSwitch } from '../killing.ts'
import { installedEntry, installedExecutable } from './installed-program.ts'
import { type MainProcess, startMainProcess } from './main-process.ts'
import type { Report } from './messages.ts'

export type HeadlessApplication = Awaited<ReturnType<typeof openHeadless>>

interface HeadlessOptions {
  readonly env?: NodeJS.ProcessEnv
  readonly launchArguments?: readonly string[]
  readonly service?: Partial<LocalServiceOptions>
}

/**
 * The real main process in a process of its own, with the page's own logic in this one and no browser. Folders, user
 * data and the local service are as real as in a journey, and go with the test.
 */
export const startHeadless = (options: HeadlessOptions = {}) =>
  openHeadless(options, { program: inject('headlessProgram'), killSwitch: createKillSwitch(), atEnd: onTestFinished })

/** The same for whoever is no test. */
export async function openHeadless(
  { env = {}, launchArguments = [], service: serviceOptions = {} }: HeadlessOptions,
  {
    program,
    killSwitch,
    atEnd,
  }: {
    readonly program: string
    readonly killSwitch?: ReturnType<typeof createKillSwitch>
    /** Gets what ends and removes everything. */
    readonly atEnd: (end: () => Promise<void>) => void
  },
) {
  const root = realpathSync(mkdtempSync(path.join(tmpdir(), 'headless-')))
  let running: MainProcess | undefined
  let finished = false
  atEnd(async () => {
    finished = true
    await kill()
    await service?.stop()
    rmSync(root, { recursive: true, force: true, maxRetries: 5 })
  })
  const folder = (...names: string[]): string => {
    mkdirSync(path.join(root, ...names), { recursive: true })
    return path.join(root, ...names)
  }
  const storage = createPageStorage()
  const dialogs: Extract<Report, { kind: 'dialog' }>[] = []
  const startService = () => startLocalService({ dataFolder: folder('service'), ...serviceOptions })
  let service: Awaited<ReturnType<typeof startService>> | undefined
  let page: App

  /** `programFolder`: one that `installProgram()` has filled, in place of the shared build. */
  async function launch(programFolder?: string): Promise<App> {
    if (finished) throw new Error('This test is over: nothing starts any more.')
    running = startMainProcess({
      program: programFolder === undefined ? program : installedEntry(programFolder),
      ...(programFolder !== undefined && { execPath: installedExecutable(programFolder) }),
      launchArguments,
      env: {
        HEADLESS_ROOT: root,
        HOME: folder('home'),
        TMPDIR: folder('temp'),
        TESSARY_CLOUD_BASE_URL: service!.baseUrl,
        TESSARY_LOCAL_SERVICE: '1',
        TESSARY_CLOUD_TASK_POLL_INTERVAL_MS: '100',
        ...killSwitch?.env,
        ...env,
      },
      onDialog: (dialog) => dialogs.push(dialog),
    })
    await running.opened
    const bridge = createPageBridge(running.transport).tessaryDesktop
    const { settings } = await bridge.getSettings()
    page = createApp(bridge, storage, settings)
    // Without a drawing there is nothing to wait for.
    page.stage.subscribe(() => page.stage.getSnapshot().shown?.registerSurface(Promise.resolve()))
    return page
  }

  async function kill(): Promise<void> {
    running?.kill()
    await running?.ended
  }

  service = await startService()
  const { account = '', password = '' } = service
  await launch()

  return {
    /** What the main page knows and does: new after each launch. */
    get page() {
      return page
    },
    get service() {
      return service!
    },
    firstAccount: { account, password },
    home: folder('home'),
    userData: folder('userData'),
    recycleBin: path.join(root, 'recycle-bin'),
    /** Makes a folder in the user's home. */
    folder: (...names: string[]) => folder('home', ...names),
    launch,
    kill,
    /** Does something that kills the main process after a durable step, by the names in `kill-switch.js`. */
    async killAfter(step: string, letGo: () => Promise<unknown>): Promise<void> {
      await killSwitch!.killAfter(step, letGo)
      await running!.ended
    },
    /** Of the main process, in milliseconds, since this was asked last. */
    longestPause: () => running!.longestPause(),
    /** Quits from the tray, as a user does: the shown canvas is saved first. */
    async quit(): Promise<void> {
      running!.tell({ kind: 'click-tray', label: '退出Tessary Hub' })
      await running!.ended
    },
    async restartService(): Promise<void> {
      await service!.stop()
      service = await startService()
    },
    /** The answer to the next system dialog; one without an answer is cancelled. */
    answerDialog: (answer: Exclude<FakeDialogAnswer, Error>) => running!.tell({ kind: 'answer-dialog', answer }),
    /** The system dialogs so far. */
    dialogs,
  }
}

function createPageStorage(): Storage {
  const items = new Map<string, string>()
  return {
    get length() {
      return items.size
    },
    key: (index) => [...items.keys()][index] ?? null,
    getItem: (key) => items.get(key) ?? null,
    setItem: (key, value) => void items.set(key, value),
    removeItem: (key) => void items.delete(key),
    clear: () => items.clear(),
  }
}
