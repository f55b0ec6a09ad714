import { type ChildProcess, spawn } from 'node:child_process'
import { once } from 'node:events'
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  realpathSync,
  renameSync,
  rmSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { type Browser, chromium, type Page } from 'playwright-core'
import { onTestFinished, type TestContext } from 'vitest'
import { LAUNCHER_PIPE } from '#desktop/end-requests.ts'
import { APPLICATION_FOLDER, USER_DATA_SWITCH } from '#desktop/folders.ts'
import type { UnknownRecord } from '#shared/kit/values.ts'
import { startServiceProcess } from '../../tools/setup/local-service.js'
import { OUT } from '../../tools/setup/project.js'
import { savePicture, startVirtualScreen } from '../../tools/setup/screen.js'
import { processesUsing } from './processes.ts'
import { noteProgress } from './progress.ts'
import { PATIENCE_MS, until } from './until.ts'

export type ServiceProcess = Awaited<ReturnType<typeof startServiceProcess>>
export type Application = Awaited<ReturnType<typeof startApplication>>

export interface ApplicationOptions {
  /** A packaged program in place of the build. */
  readonly program?: string
  /** The program is not told where to keep its data: then it updates itself as it does for a user. */
  readonly usualFolders?: boolean
  readonly env?: NodeJS.ProcessEnv
  /** For the command line of the local service. */
  readonly serviceOptions?: readonly string[]
  readonly screen?: { readonly width: number; readonly height: number }
  /** Without it the user prefers reduced motion: on a software GPU one running node's glow takes four cores. */
  readonly motion?: boolean
  /** Without it the user has folded the assistant's panel away, so that the canvas has its room. */
  readonly assistant?: boolean
}

interface Running {
  readonly process: ChildProcess
  readonly ended: Promise<unknown>
  browser?: Browser
  /** Of that browser. */
  endpoint?: string
  page?: Page
}

/** For tables of many rounds: the smallest window, which is the cheapest to draw, and tasks that take no time. */
export const BRISK = {
  screen: { width: 1280, height: 720 },
  serviceOptions: ['--task-ms', '0'],
} as const satisfies ApplicationOptions

const SCREENS = path.join(OUT, 'screens')

/** Takes what has to be released in the end. */
export type Keeper = (release: () => Promise<void> | void) => void

/** The built application with its own screen, folders and local service; all of it is gone when the test ends. */
export async function startApplication(options: ApplicationOptions = {}, keep: Keeper = onTestFinished) {
  const root = realpathSync(mkdtempSync(path.join(tmpdir(), 'journey-')))
  const folder = (...names: string[]) => {
    mkdirSync(path.join(root, ...names), { recursive: true })
    return path.join(root, ...names)
  }
  const [home, automation] = [folder('home'), folder('automation')]
  const userData = options.usualFolders ? folder('home', '.config', APPLICATION_FOLDER) : folder('user-data')
  const endpointFile = path.join(automation, 'endpoint')
  if (!options.assistant) {
    writeFileSync(path.join(userData, 'settings.json'), JSON.stringify({ agentChatLayout: { displayMode: 'tray' } }))
  }
  const pageErrors: string[] = []
  let running: Running | undefined
  let orders = 0
  let isOver = false

  // All of it is released in the end, in reverse, also when a start has not come to its end by then.
  keep(() => rmSync(root, { recursive: true, force: true, maxRetries: 5 }))
  const startingScreen = process.platform === 'linux' ? startVirtualScreen(options.screen) : Promise.resolve(null)
  keep(async () => (await startingScreen)?.stop())
  const startService = () => startServiceProcess(folder('service'), options.serviceOptions)
  let startingService = startService()
  keep(async () => (await startingService).stop('SIGKILL'))
  keep(endPrograms)
  if (keep === onTestFinished) onTestFinished(photographFailure)
  const screen = await startingScreen
  let service = await startingService
  const firstAccount = { account: service.account!, password: service.password!, inviteCode: service.inviteCode }

  /** The steps of a test that ran out of time go on. */
  function refuseWhenOver(): void {
    if (isOver) throw new Error('This test is over: nothing starts any more.')
  }

  function spawnProgram(switches: readonly string[] = [], env: NodeJS.ProcessEnv = {}): Running {
    refuseWhenOver()
    const { program = process.execPath } = options
    const script = options.program ? [] : ['--enable-source-maps', path.join(OUT, 'main', 'start.js')]
    const place = options.usualFolders ? [] : [`${USER_DATA_SWITCH}${userData}`]
    const child = spawn(program, [...script, ...place, LAUNCHER_PIPE.switch, ...switches], {
      env: {
        ...process.env,
        ...screen?.env,
        ...service.env,
        HOME: home,
        XDG_CONFIG_HOME: path.join(home, '.config'),
        TMPDIR: folder('tmp'),
        // The same on Windows.
        USERPROFILE: home,
        APPDATA: path.join(home, 'AppData', 'Roaming'),
        LOCALAPPDATA: path.join(home, 'AppData', 'Local'),
        TEMP: folder('tmp'),
        TMP: folder('tmp'),
        TESSARY_AUTOMATION_DIR: automation,
        TESSARY_CLOUD_TASK_POLL_INTERVAL_MS: '250',
        ...options.env,
        ...env,
      },
      // The last one is the launcher's pipe: with this process, even by a kill, the application ends too.
      stdio: ['ignore', 'inherit', 'inherit', 'pipe'],
    })
    child.stdio[LAUNCHER_PIPE.descriptor]!.on('error', () => {})
    return { process: child, ended: once(child, 'exit') }
  }

  /** A page of the browser that was started last, whoever has started it. */
  async function findPage(document: string): Promise<Page | undefined> {
    const current = running!
    const endpoint = readFileSync(endpointFile, 'utf8').trim()
    if (current.endpoint !== endpoint || !current.browser?.isConnected()) {
      await current.browser?.close()
      current.browser = await chromium.connectOverCDP(endpoint)
      current.endpoint = endpoint
    }
    const pages = current.browser.contexts().flatMap((context) => context.pages())
    return pages.find((each) => each.url().includes(document))
  }

  /** Finds the main page: after a start, a relaunch, or when the window was opened anew. */
  async function attach(): Promise<Page> {
    const current = running!
    const page = await until('the main page', () => findPage('/dist/index.html'))
    if (page !== current.page) {
      page.setDefaultTimeout(PATIENCE_MS)
      page.on('pageerror', (error) => pageErrors.push(error.stack ?? error.message))
      // The application answers the browser's own close question itself.
      page.on('dialog', () => {})
      await page.emulateMedia({ reducedMotion: options.motion ? 'no-preference' : 'reduce' })
    }
    await page.waitForFunction(() => 'tessaryDesktop' in window)
    return (current.page = page)
  }

  async function launch(): Promise<Page> {
    rmSync(endpointFile, { force: true })
    running = spawnProgram()
    return attach()
  }

  /** Process ids of everything that runs on this application's user data. */
  const processes = (): number[] => {
    const folders = [userData, ...(options.program ? [path.dirname(options.program)] : [])]
    return [...new Set(folders.flatMap(processesUsing).map(({ pid }) => pid))]
  }

  async function ended(): Promise<void> {
    await running?.ended
    await until('the last process to end', () => processes().length === 0)
  }

  function order(kind: string, content: unknown): void {
    const draft = path.join(automation, 'order.tmp')
    writeFileSync(draft, JSON.stringify(content))
    renameSync(draft, path.join(folder('automation', kind), `${String(++orders).padStart(6, '0')}.json`))
  }

  async function screenshot(name: string): Promise<void> {
    mkdirSync(SCREENS, { recursive: true })
    await running?.page?.screenshot({ path: path.join(SCREENS, `${name}.png`) })
  }

  async function photographScreen(name: string): Promise<void> {
    mkdirSync(SCREENS, { recursive: true })
    const screen = await startingScreen
    if (screen) await savePicture(screen.capture(), path.join(SCREENS, `${name}.png`))
  }

  async function kill(): Promise<void> {
    running?.process.kill('SIGKILL')
    await ended()
  }

  async function photographFailure({ task }: Pick<TestContext, 'task'>): Promise<void> {
    if (task.result?.state !== 'fail') return
    await photographScreen(`failed-${task.name.replaceAll(/\W+/g, '-').slice(0, 60)}`)
  }

  async function endPrograms(): Promise<void> {
    isOver = true
    running?.process.kill('SIGKILL')
    // A relaunched application is no child of ours, but it runs on this test's own user data.
    await until('the last process to end', () => processes().map((pid) => process.kill(pid, 'SIGKILL')).length === 0)
  }

  await launch()

  return {
    get page(): Page {
      noteProgress()
      return running!.page!
    },
    get service(): ServiceProcess {
      return service
    },
    firstAccount,
    home,
    userData,
    serviceData: folder('service'),
    temporaryFolder: folder('tmp'),
    display: screen?.env.DISPLAY,
    recycleBin: folder('automation', 'trash'),
    /** Uncaught errors of the main page so far. */
    pageErrors,
    /** Makes a folder in the user's home. */
    folder: (...names: string[]) => folder('home', ...names),
    launch,
    attach,
    findPage,
    kill,
    /** Quits from the tray, as a user does: the shown canvas is saved first. */
    quit(): Promise<void> {
      order('tray', { label: '退出Tessary Hub' })
      return ended()
    },
    ended,
    processes,
    /** Starts the program a second time and waits until that second process has ended. */
    startSecondInstance: () => spawnProgram().ended,
    /** Runs a self-test on the same user data. Answers the status with which it ended, and its report. */
    async selfTest(mode: 'local' | 'model', env: NodeJS.ProcessEnv = {}) {
      const report = path.join(userData, 'assistant-self-test-last.json')
      rmSync(report, { force: true })
      const places = { TESSARY_AUTOMATION_DIR: folder(`automation-${mode}`) }
      const { process: program, ended: end } = spawnProgram([`--self-test=${mode}`], { ...places, ...env })
      await end
      return { status: program.exitCode, report: JSON.parse(readFileSync(report, 'utf8')) as UnknownRecord }
    },
    /** Measures a canvas beside this application. Answers the status with which that ended, and its report. */
    async measure(switches: Readonly<Record<string, string>>) {
      const output = path.join(folder('measured'), `${String(++orders)}.json`)
      const { process: program, ended: end } = spawnProgram(
        Object.entries({ ...switches, output }).map(([name, value]) => `--canvas-performance-${name}=${value}`),
        { TESSARY_AUTOMATION_DIR: folder('automation-measured') },
      )
      // It watches over itself for up to 8 minutes.
      const watching = setInterval(noteProgress, 10_000)
      await end.finally(() => clearInterval(watching))
      const report = existsSync(output) ? (JSON.parse(readFileSync(output, 'utf8')) as UnknownRecord) : null
      return { status: program.exitCode, report }
    },
    async restartService(): Promise<void> {
      await service.stop('SIGKILL')
      refuseWhenOver()
      startingService = startService()
      service = await startingService
    },
    /** The answer to the next system dialog. */
    answerDialog: (answer: UnknownRecord) => order('answers', answer),
    clickTray: (click: UnknownRecord) => order('tray', click),
    /** What the application has asked of the system: dialogs, opened paths, states of the tray. */
    systemLog(): UnknownRecord[] {
      const file = path.join(automation, 'log.jsonl')
      const lines = existsSync(file) ? readFileSync(file, 'utf8').split('\n').slice(0, -1) : []
      return lines.map((line) => JSON.parse(line) as UnknownRecord)
    },
    screenshot,
    /** The whole screen, with window frames and further windows. */
    photographScreen,
    photographFailure,
  }
}
