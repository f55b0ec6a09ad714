import { HOST_UNAVAILABLE, type HostApplication, type HostWindow } from '#desktop/host.ts'
import { errorCode, errorMessage } from '#shared/kit/errors.ts'
import type { AppTray } from '../window/tray.ts'
import type { Launch } from './launch.ts'

const MISSING_BROWSER = '显示窗口需要 Chrome、Edge 或 Chromium。请安装其中一个，然后重新打开。'
const FAILED_START = '启动没有完成。已经保存的内容不受影响，请重新打开。'

export interface LifecycleNeeds {
  readonly application: Pick<HostApplication, 'on' | 'whenReady' | 'quit' | 'exit'>
  readonly launch: Launch
  readonly appTray: Pick<AppTray, 'createAppTray' | 'markAppQuitRequested' | 'shouldCloseToTrayOnWindowClose'>
  readonly getMainWindow: () => HostWindow | null
  readonly createMainWindow: () => unknown
  readonly focusMainWindow: () => void
  /** Tells the user that the windows are gone, and answers whether to open one again. */
  readonly askToReopen: () => Promise<boolean>
  /** A packaged program has no console, so a window says why it does not start. Null where nobody would see it. */
  readonly tellFailure: ((reason: string) => Promise<unknown>) | null
  /** Registers every request handler, so that all exist before the first page loads. */
  readonly registerIpc: () => void | Promise<void>
  /** Reads what a measurement names, and throws when it cannot be made. */
  readonly loadPerformanceSource?: () => Promise<void>
}

export async function registerPrimaryAppLifecycle(needs: LifecycleNeeds): Promise<void> {
  const { application, launch, appTray } = needs
  application.on('before-quit', appTray.markAppQuitRequested)
  application.on('all-windows-closed', () => {
    // Without its tray icon there would be no way back to it, on any system.
    if (launch.canvasPerformance || !appTray.shouldCloseToTrayOnWindowClose()) application.quit()
  })
  try {
    await startUp(needs)
  } catch (error) {
    const reason = failureLine(error)
    process.stderr.write(`${reason}\n`)
    const advice = errorCode(error) === HOST_UNAVAILABLE ? MISSING_BROWSER : FAILED_START
    await needs.tellFailure?.(`${advice}\n\n${reason}`).catch(() => {})
    application.exit(1)
  }
}

function failureLine(error: unknown): string {
  const code = errorCode(error)
  // The host's own sentence says what to install.
  if (code === HOST_UNAVAILABLE) return errorMessage(error)
  return `Canvas performance source initialization failed${code ? ` (${code})` : ''}.`
}

async function startUp(needs: LifecycleNeeds): Promise<void> {
  const { application, launch } = needs
  await application.whenReady()
  if (launch.canvasPerformance) await needs.loadPerformanceSource?.()
  await needs.registerIpc()
  needs.createMainWindow()
  needs.appTray.createAppTray()
  application.on('engine-lost', () => void recoverFromEngineLoss(needs))
  if (!launch.isNormal) return
  // Only now: an earlier second launch would open a window before the handlers exist, and then a second one.
  application.on('second-launch', () => needs.focusMainWindow())
  application.on('activate', () => {
    // Hidden windows may work on.
    if (!needs.getMainWindow()) needs.createMainWindow()
  })
}

async function recoverFromEngineLoss({
  application,
  launch,
  askToReopen,
  focusMainWindow,
}: LifecycleNeeds): Promise<void> {
  if (!launch.isNormal) application.exit(1)
  else if (await askToReopen()) focusMainWindow()
  else application.quit()
}
