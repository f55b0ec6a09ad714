import type { HostApplication, HostFrame, HostWindow } from '#desktop/host.ts'
import { UPDATE_CHANNELS } from '#shared/bridge/updates.ts'
import type { Release } from '#shared/kit/disposal.ts'
import { errorCode } from '#shared/kit/errors.ts'
import { pause } from '#shared/kit/waiting.ts'
import type { Registrar } from '#main/platform/requests/trusted-ipc.ts'
import type { UpdateAckOptions } from '../types.ts'
import { type ReadyAckNeeds, writeUpdateReadyAck } from './ready-ack.ts'

/** The page repeats its notice at its start only. */
const LATER_ATTEMPTS = 5
const LATER_ATTEMPT_PAUSE_MS = 1_000

export interface ReadyNoticeNeeds extends Omit<ReadyAckNeeds, 'userDataFolder'> {
  readonly registrar: Pick<Registrar, 'on'>
  readonly application: Pick<HostApplication, 'folder' | 'on'>
  readonly getMainWindow: () => Pick<HostWindow, 'isDestroyed' | 'page'> | null
  readonly readLaunchOptions: (launchArguments: readonly string[]) => UpdateAckOptions | null
}

/**
 * Acknowledges an installed version as soon as its interface is up. When the user has started that version before the
 * helper does, the helper's start only hands over its switches, and the version that runs acknowledges with those.
 */
export function registerUpdateReadyAckIpc(needs: ReadyNoticeNeeds): Release {
  const { application } = needs
  let demanded = needs.launchOptions
  /** The document whose interface is up. */
  let readyDocument: HostFrame | null = null

  function acknowledge(): void {
    if (!demanded) return
    try {
      writeUpdateReadyAck({ ...needs, userDataFolder: application.folder('userData'), launchOptions: demanded })
      demanded = null
    } catch (error) {
      process.stderr.write(`[app-update-ack] ${errorCode(error) ?? 'UPDATE_READY_ACK_WRITE_FAILED'}\n`)
    }
  }

  async function acknowledgeLater(handedOver: UpdateAckOptions): Promise<void> {
    demanded = handedOver
    const isOpen = () => demanded === handedOver && readyDocument?.isDetached() === false
    for (let left = LATER_ATTEMPTS; left > 0 && isOpen(); left -= 1) {
      acknowledge()
      if (isOpen()) await pause(LATER_ATTEMPT_PAUSE_MS)
    }
  }

  const stopHearingPage = needs.registrar.on(UPDATE_CHANNELS.notifyReady, ({ sender, frame }) => {
    const window = needs.getMainWindow()
    if (!window || window.isDestroyed() || sender.isDestroyed() || sender !== window.page) return
    readyDocument = frame
    acknowledge()
  })
  const stopHearingStarts = application.on('second-launch', (launchArguments) => {
    const handedOver = needs.readLaunchOptions(launchArguments)
    if (handedOver) void acknowledgeLater(handedOver)
  })
  return () => {
    stopHearingPage()
    stopHearingStarts()
  }
}
