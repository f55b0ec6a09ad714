/*
 * Runs the main process against a fake desktop that a parent process steers over the IPC channel.
 * Incoming orders go to `obey`, which turns them into calls on the fake machine or on the page of
 * the adopted window. Answers, events, shown dialogs and the opening of the window travel back
 * through `report`. Orders for the page need a window, so a test first waits for the `opened`
 * report that `adopt` sends.
 */
import { monitorEventLoopDelay } from 'node:perf_hooks'
import type { DesktopHost } from '#desktop/host.ts'
import { createFakeHost } from '#desktop/testing/fake-host.ts'
import type { FakeWindow } from '#desktop/testing/fake-window.ts'
import { CANVAS_STORAGE_CHANNELS } from '#shared/bridge/canvas-storage.ts'
import { BRIDGE_OWN_CHANNELS } from '#shared/bridge/shell.ts'
import { errorCode, errorMessage } from '#shared/kit/errors.ts'
import type { Order, Report } from './messages.ts'

/**
 * A message between processes cannot answer a synchronous call, so these are called once when the
 * window opens and their answers are sent ahead.
 */
const SYNC_CALLS = [BRIDGE_OWN_CHANNELS.isTrustedDocument.name, CANVAS_STORAGE_CHANNELS.sourceAttestationKey.name]

const report = (message: Report): void => void process.send?.(message)

/** Stands in for the real desktop host when the main process is built for tests: its page is the test itself. */
export function createDesktopHost(): DesktopHost {
  const host = createFakeHost({ root: process.env['HEADLESS_ROOT'] })
  const { machine, application, windows, dialogs } = host
  const shutdownWork = new Set<() => unknown>()
  const pauses = monitorEventLoopDelay({ resolution: 5 })
  let window: FakeWindow | undefined

  // The `async` wrapper turns a synchronous throw into a rejection, and `allSettled` waits for the
  // rest even when one piece of work fails. Without a recorded exit status the process ends with
  // 0.
  async function end(): Promise<void> {
    await Promise.allSettled(Array.from(shutdownWork, async (work) => work()))
    process.exit(machine.exitStatus ?? 0)
  }

  function obey(order: Order): void {
    if (order.kind === 'answer-dialog') machine.dialogAnswers.push(order.answer)
    else if (order.kind === 'click-tray') machine.trays.at(-1)?.click(order.label)
    else if (order.kind === 'send') window?.page.post(order.name, ...order.args)
    else if (order.kind === 'longest-pause') {
      // The histogram counts in nanoseconds: 12,000,000 becomes 12 ms. Measuring begins with the
      // first such order, and the reset makes the next answer cover only the time after this one.
      report({ kind: 'answer', id: order.id, value: pauses.max / 1_000_000 })
      pauses.enable()
      pauses.reset()
    } else if (order.kind === 'subscribe') {
      window?.page.subscribe(order.name, (payload) => report({ kind: 'event', name: order.name, payload }))
    } else {
      const { id, name, args } = order
      window?.page.request(name, ...args).then(
        (value) => report({ kind: 'answer', id, value }),
        (error: unknown) => report({ kind: 'failure', id, message: errorMessage(error), code: errorCode(error) }),
      )
    }
  }

  application.onShutdown(() => void end())
  // A test that is gone, even by a kill, takes its main process with it.
  process.on('message', obey).on('disconnect', () => process.exit(1))

  function adopt(opened: FakeWindow): FakeWindow {
    window = opened
    // Whoever opens the window has not attached its listeners yet.
    setImmediate(() => {
      opened.paintFirstFrame()
      const syncAnswers = Object.fromEntries(SYNC_CALLS.map((name) => [name, opened.page.callSync(name)]))
      report({ kind: 'opened', syncAnswers })
    })
    return opened
  }

  const watched =
    <Options extends object, Answer>(dialog: string, ask: (options: Options) => Answer) =>
    (options: Options): Answer => {
      // The parent is a live window object that has no place in a message, so only the report goes
      // without it; the fake dialog still receives the full options.
      const { parent: _window, ...shown } = options as Options & { parent?: unknown }
      report({ kind: 'dialog', dialog, options: shown })
      return ask(options)
    }

  return {
    ...host,
    application: {
      ...application,
      // Takes the place of the fake's own registration: work is collected here, and the single
      // handler registered above runs it all before exiting.
      onShutdown(work) {
        shutdownWork.add(work)
        return () => void shutdownWork.delete(work)
      },
    },
    dialogs: {
      openFiles: watched('openFiles', dialogs.openFiles),
      openFolder: watched('openFolder', dialogs.openFolder),
      saveFile: watched('saveFile', dialogs.saveFile),
      showMessage: watched('showMessage', dialogs.showMessage),
    },
    windows: {
      ...windows,
      open: (options) => adopt(windows.open(options) as FakeWindow),
      openHidden(options) {
        // Other hidden windows are returned without being adopted, so they send no `opened` report
        // and do not take the page's orders. A URL that cannot be parsed counts as one of them.
        const opened = windows.openHidden(options) as FakeWindow
        // The main window of a self-test is a hidden one.
        return URL.parse(options.url)?.searchParams.has('selfTest') ? adopt(opened) : opened
      },
    },
  }
}
