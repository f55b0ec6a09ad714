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
import { onTestFinished } from 'vitest'
import type { UnknownRecord } from '#shared/kit/values.ts'
import { startServiceProcess } from '../../tools/setup/local-service.js'
import { OUT } from '../../tools/setup/project.js'
import { savePicture, startVirtualScreen } from '../../tools/setup/screen.js'
import { processesUsing } from './processes.ts'
import { until } from './until.ts'

export type ServiceProcess = Awaited<ReturnType<typeof startServiceProcess>>
export type Application = Awaited<ReturnType<typeof startApplication>>

export interface ApplicationOptions {
  readonly env?: NodeJS.ProcessEnv
  /** For the command line of the local service. */
  readonly serviceOptions?: readonly string[]
  readonly screen?: { readonly width: number; readonly height: number }
  /** Without it the user prefers reduced motion: on a software GPU one running node's glow takes four cores. */
  readonly motion?: boolean
}

interface Running {
  readonly process: ChildProcess
  readonly ended: Promise<unknown>
  browser?: Browser
  page?: Page
}

/** For tables of many rounds: the smallest window, which is the cheapest to draw, and tasks that take no time. */
export const BRISK = {
  screen: { width: 1280, height: 720 },
  serviceOptions: ['--task-ms', '0'],
} as const satisfies ApplicationOptions

const SCREENS = path.join(OUT, 'screens')

/** The built application with its own screen, folders and local service; all of it is gone when the test ends. */
export async function startApplication(options: ApplicationOptions = {}) {
  const root = realpathSync(mkdtempSync(path.join(tmpdir(), 'journey-')))
  const folder = (...names: string[]) => {
    mkdirSync(path.join(root, ...names), { recursive: true })
    return path.join(root, ...names)
  }
  const [home, userData, automation] = [folder('home'), folder('user-data'), folder('automation')]
  const endpointFile = path.join(automation, 'endpoint')
  const screen = process.platform === 'linux' ? await startVirtualScreen(options.screen) : null
  let service = await startServiceProcess(folder('service'), options.serviceOptions)
  const firstAccount = { account: service.account!, password: service.password!, inviteCode: service.inviteCode }
  const pageErrors: string[] = []
  let running: Running | undefined
  let orders = 0

  function spawnProgram(): Running {
    const child = spawn(
      process.execPath,
      ['--enable-source-maps', path.join(OUT, 'main', 'start.js'), `--user-data-dir=${userData}`],
      {
        env: {
          ...process.env,
          ...screen?.env,
          ...service.env,
          HOME: home,
          TMPDIR: folder('tmp'),
          TESSARY_AUTOMATION_DIR: automation,
          TESSARY_CLOUD_TASK_POLL_INTERVAL_MS: '250',
          ...options.env,
        },
        stdio: ['ignore', 'inherit', 'inherit'],
      },
    )
    return { process: child, ended: once(child, 'exit') }
  }

  /** Finds the main page: after a start, a relaunch, or when the window was opened anew. */
  async function attach(): Promise<Page> {
    const current = running!
    if (!current.browser?.isConnected()) {
      current.browser = await until('the browser', () =>
        chromium.connectOverCDP(readFileSync(endpointFile, 'utf8').trim()),
      )
    }
    const pages = () => current.browser!.contexts().flatMap((context) => context.pages())
    const page = await until('the main page', () => pages().find((each) => each.url().includes('/dist/index.html')))
    if (page !== current.page) {
      page.setDefaultTimeout(30_000)
      page.on('pageerror', (error) => pageErrors.push(error.stack ?? error.message))
      // The application answers the browser's own close question itself.
      page.on('dialog', () => {})
      await page.emulateMedia({ reducedMotion: options.motion ? 'no-preference' : 'reduce' })
    }
    await page.waitForFunction(() => 'tessaryDesktop' in window)
    return (current.page = page)
  }

  function launch(): Promise<Page> {
    rmSync(endpointFile, { force: true })
    running = spawnProgram()
    return attach()
  }

  /** Process ids of everything that runs on this application's user data. */
  const processes = (): number[] => processesUsing(userData).map(({ pid }) => pid)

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
    if (screen) await savePicture(screen.capture(), path.join(SCREENS, `${name}.png`))
  }

  async function kill(): Promise<void> {
    running?.process.kill('SIGKILL')
    await ended()
  }

  onTestFinished(async ({ task }) => {
    if (task.result?.state === 'fail')
      await photographScreen(`failed-${task.name.replaceAll(/\W+/g, '-').slice(0, 60)}`)
    running?.process.kill('SIGKILL')
    // A relaunched application is no child of ours, but it runs on this test's own user data.
    await until('the last process to end', () => processes().map((pid) => process.kill(pid, 'SIGKILL')).length === 0)
    await Promise.all([service.stop(), screen?.stop()])
    rmSync(root, { recursive: true, force: true, maxRetries: 5 })
  })

  await launch()

  return {
    get page(): Page {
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
    async restartService(): Promise<void> {
      await service.stop('SIGKILL')
      service = await startServiceProcess(folder('service'), options.serviceOptions)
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
  }
}
