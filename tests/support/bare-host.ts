/*
 * Starts the desktop host inside the calling process, over one temporary folder that holds its
 * user data and the pages written for it. Windows get `REMOTE_CONTROL` as their bridge script
 * unless the options replace it, and `run` depends on that script to execute a body and send back
 * the result. `dispose` comes last, as it ends the host and deletes the folder.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import { createDesktopHost } from '#desktop/create-host.ts'
import type { DesktopHost, HostWindow, WindowOptions } from '#desktop/host.ts'
import { defer } from '#shared/kit/waiting.ts'

/** The real desktop host in this process, with no application on it. */
export interface BareHost {
  readonly host: DesktopHost
  readonly folder: string
  readonly exited: Promise<number>
  /** Writes a document and gives its address. */
  readonly page: (markup?: string) => string
  readonly open: (options?: Partial<WindowOptions>) => Promise<HostWindow>
  /** Runs the body of an asynchronous function in a page that has `REMOTE_CONTROL`; `bridge` is its transport. */
  readonly run: (window: HostWindow, body: string) => Promise<unknown>
  readonly dispose: () => Promise<void>
}

/**
 * The body becomes an async function, so it may use `await` and must `return` its answer. A
 * failure comes back as a 'failed: ...' string: `run` then resolves with that text and does not
 * reject.
 */
export const REMOTE_CONTROL = `hostTransport.subscribe('run', ({ id, body }) => {
  new (async () => {}).constructor('bridge', body)(hostTransport).then(
    (value) => hostTransport.send('ran ' + id, value),
    (error) => hostTransport.send('ran ' + id, 'failed: ' + error),
  )
})`

export function startBareHost({ scripted = false } = {}): BareHost {
  const folder = mkdtempSync(join(tmpdir(), 'tessary-host-'))
  // Ending the process only settles this promise, so the caller's process lives on and can read
  // the exit code.
  const exited = defer<number>()
  const host = createDesktopHost({
    launchArguments: [`--user-data-dir=${folder}`],
    automationFolder: scripted ? folder : null,
    endProcess: exited.resolve,
  })
  // Shared by pages and runs: after a first window on page-1.html, the next run gets id 2 and is
  // answered on 'ran 2'.
  let counter = 0

  function page(markup = ''): string {
    const file = join(folder, `page-${(counter += 1)}.html`)
    writeFileSync(file, `<!doctype html><meta charset="utf-8"><body>${markup}`)
    return pathToFileURL(file).href
  }

  return {
    host,
    folder,
    exited: exited.promise,
    page,
    async open(options) {
      const defaults = {
        url: page(),
        title: 'Bare host',
        size: { width: 900, height: 600 },
        bridgeScript: REMOTE_CONTROL,
      }
      const window = host.windows.open({ ...defaults, ...options })
      window.show()
      await Promise.all([window.loaded, window.bounds()])
      return window
    },
    run(window, body) {
      const id = (counter += 1)
      window.page.send('run', { id, body })
      return new Promise((resolve) => host.messages.listen(`ran ${id}`, (_event, value) => resolve(value)))
    },
    async dispose() {
      host.application.exit(0)
      await exited.promise
      rmSync(folder, { recursive: true, force: true, maxRetries: 5 })
    },
  }
}
