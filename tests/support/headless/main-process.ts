import { fork } from 'node:child_process'
import { once } from 'node:events'
import { inject } from 'vitest'
import { defer, type Deferred } from '#shared/kit/waiting.ts'
import type { PageTransport } from '#shared/bridge/transport.ts'
import { installedEntry, installedExecutable } from './installed-program.ts'
import type { Order, Report } from './messages.ts'

export interface MainProcess {
  readonly transport: PageTransport
  readonly tell: (order: Order) => void
  /** Rejects when the process ends before its window is open. */
  readonly opened: Promise<void>
  readonly kill: () => void
  readonly ended: Promise<unknown>
}

export interface MainProcessOptions {
  readonly env: NodeJS.ProcessEnv
  /** A program that `installProgram()` has put there. */
  readonly programFolder?: string
  readonly launchArguments?: readonly string[]
  readonly onDialog: (dialog: Extract<Report, { kind: 'dialog' }>) => void
}

const ENDED = 'The main process has ended.'

/** Starts the main process. This process is the page in its window. */
export function startMainProcess(options: MainProcessOptions): MainProcess {
  const { env, launchArguments = [], programFolder, onDialog } = options
  const program = programFolder === undefined ? inject('headlessProgram') : installedEntry(programFolder)
  const child = fork(program, launchArguments, {
    ...(programFolder !== undefined && { execPath: installedExecutable(programFolder) }),
    env: { ...process.env, ...env },
    execArgv: ['--enable-source-maps'],
    serialization: 'advanced',
  })
  const ended = once(child, 'exit')
  const window = defer()
  const requests = new Map<number, Deferred<unknown>>()
  const listeners = new Map<string, ((payload: unknown) => void)[]>()
  let syncAnswers: Readonly<Record<string, unknown>> = {}
  let requestCount = 0

  function tell(order: Order): void {
    if (child.connected) child.send(order)
  }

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
    if (report.kind === 'event') for (const listener of listeners.get(report.name) ?? []) listener(report.payload)
    if (report.kind === 'dialog') onDialog(report)
  })
  child.on('exit', (status, signal) => {
    window.reject(new Error(`The main process ended before its window was open (${signal ?? status}).`))
    for (const { reject } of requests.values()) reject(new Error(ENDED))
    requests.clear()
  })

  const transport: PageTransport = {
    request(name, ...args) {
      const id = (requestCount += 1)
      const answer = defer<unknown>()
      if (child.connected) requests.set(id, answer)
      else answer.reject(new Error(ENDED))
      tell({ kind: 'request', id, name, args })
      return answer.promise
    },
    send: (name, ...args) => tell({ kind: 'send', name, args }),
    callSync: (name) => syncAnswers[name],
    subscribe(name, listener) {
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
  return { transport, tell, opened: window.promise, kill: () => child.kill('SIGKILL'), ended }
}

/** What a user drops, picks or pastes: the page hands it over as it would a `File`. */
export class DroppedFile {
  readonly path: string
  constructor(path: string) {
    this.path = path
  }
}
