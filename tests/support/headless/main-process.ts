/*
 * Starts the main process as a forked child and gives the test a page transport that speaks to it.
 * Calls become orders sent over IPC, and the child's reports settle the waiting promises or reach
 * the listeners. Requests and answers are matched by a running number, since several may be under
 * way at once. When the child exits, whatever still waits is rejected, so that no test hangs on a
 * dead process.
 */
import { fork } from 'node:child_process'
import { once } from 'node:events'
import { defer, type Deferred } from '#shared/kit/waiting.ts'
import type { PageTransport } from '#shared/bridge/transport.ts'
import type { Order, Report } from './messages.ts'

export interface MainProcess {
  readonly transport: PageTransport
  readonly tell: (order: Order) => void
  /** Rejects when the process ends before its window is open. */
  readonly opened: Promise<void>
  /** In milliseconds, since it was asked last. */
  readonly longestPause: () => Promise<number>
  readonly kill: () => void
  readonly ended: Promise<unknown>
}

export interface MainProcessOptions {
  readonly env: NodeJS.ProcessEnv
  /** The file that `buildHeadlessProgram()` has answered, or its copy. */
  readonly program: string
  /** What runs it, unless it is what runs this process. */
  readonly execPath?: string
  readonly launchArguments?: readonly string[]
  readonly onDialog: (dialog: Extract<Report, { kind: 'dialog' }>) => void
}

const ENDED = 'The main process has ended.'

/** Starts the main process. This process is the page in its window. */
export function startMainProcess(options: MainProcessOptions): MainProcess {
  const { env, execPath, launchArguments = [], onDialog, program } = options
  const child = fork(program, launchArguments, {
    ...(execPath !== undefined && { execPath }),
    env: { ...process.env, ...env },
    execArgv: ['--enable-source-maps'],
    serialization: 'advanced',
  })
  // Attached right after the fork, so that even an immediate exit is noticed. It resolves with the
  // exit status and the signal.
  const ended = once(child, 'exit')
  const window = defer()
  const requests = new Map<number, Deferred<unknown>>()
  const listeners = new Map<string, ((payload: unknown) => void)[]>()
  let syncAnswers: Readonly<Record<string, unknown>> = {}
  let requestCount = 0

  // Orders to a process that is gone are dropped silently; only `ask` tells its caller about it.
  function tell(order: Order): void {
    if (child.connected) child.send(order)
  }

  // The entry is removed before it is settled, so each request is settled once. A number that is
  // no longer known is ignored.
  function finish(id: number, settle: (request: Deferred<unknown>) => void): void {
    const request = requests.get(id)
    requests.delete(id)
    if (request) settle(request)
  }

  child.on('message', (report: Report) => {
    if (report.kind === 'opened') {
      syncAnswers = report.syncAnswers
      window.resolve()
    }
    if (report.kind === 'answer') finish(report.id, ({ resolve }) => resolve(report.value))
    if (report.kind === 'failure')
      finish(report.id, ({ reject }) => reject(Object.assign(new Error(report.message), { code: report.code })))
    // Subscribing and unsubscribing replace the array instead of changing it, so a listener that
    // removes itself here does not make the loop skip the next one.
    if (report.kind === 'event') for (const listener of listeners.get(report.name) ?? []) listener(report.payload)
    if (report.kind === 'dialog') onDialog(report)
  })
  child.on('exit', (status, signal) => {
    // This matters only for an early end: after `opened` the promise is already settled.
    window.reject(new Error(`The main process ended before its window was open (${signal ?? status}).`))
    for (const { reject } of requests.values()) reject(new Error(ENDED))
    requests.clear()
  })

  // The request is registered before its order goes out, so its answer will find it. Once the
  // channel is closed it is rejected at once, because the exit handler may already have run and
  // would not come back for it.
  function ask(orderOf: (id: number) => Order): Promise<unknown> {
    const id = (requestCount += 1)
    const answer = defer<unknown>()
    if (child.connected) requests.set(id, answer)
    else answer.reject(new Error(ENDED))
    tell(orderOf(id))
    return answer.promise
  }

  const transport: PageTransport = {
    request: (name, ...args) => ask((id) => ({ kind: 'request', id, name, args })),
    send: (name, ...args) => tell({ kind: 'send', name, args }),
    // Answers from what the `opened` report brought; before that report, every name gives
    // undefined.
    callSync: (name) => syncAnswers[name],
    subscribe(name, listener) {
      // The process is told once per name. The list stays in the map even when its last listener
      // has left, so a later listener sends no second order, which would deliver each event twice.
      if (!listeners.has(name)) tell({ kind: 'subscribe', name })
      listeners.set(name, [...(listeners.get(name) ?? []), listener])
      return () =>
        void listeners.set(
          name,
          listeners.get(name)!.filter((other) => other !== listener),
        )
    },
    pathOfFile: (file) => (file instanceof DroppedFile ? file.path : ''),
    launchArguments: [],
  }
  const longestPause = async () => (await ask((id) => ({ kind: 'longest-pause', id }))) as number
  return { transport, tell, opened: window.promise, longestPause, kill: () => child.kill('SIGKILL'), ended }
}

/** What a user drops, picks or pastes: the page hands it over as it would a `File`. */
export class DroppedFile {
  readonly path: string
  constructor(path: string) {
    this.path = path
  }
}
