/*
 * Assembles the objects that a page finds on its global scope. One mutable `secrets` object is
 * made per page load and shared by every group of methods: the storage switch writes the grant and
 * epoch into it, and the channel methods read them when they send. Plain forwarded channels come
 * first, and the groups with checks or state of their own then replace the entries of the same
 * name. The background canvas object is added only for a trusted document started with a valid
 * nonce.
 */
import { CANVAS_STORAGE_CHANNELS } from '#shared/bridge/canvas-storage.ts'
import type { BridgeMethods } from '#shared/bridge/channel.ts'
import { CLOSE_DECISIONS, type CloseSaveDisplayed } from '#shared/bridge/close-save.ts'
import { BRIDGE_CHANNELS, type DesktopBridge } from '#shared/bridge/index.ts'
import { BRIDGE_OWN_CHANNELS, type BackgroundCanvasAction } from '#shared/bridge/shell.ts'
import type { PageTransport } from '#shared/bridge/transport.ts'
import { asRecord, isOneOf, trimmedText } from '#shared/kit/values.ts'
import { assistantMethods } from './assistant-requests.ts'
import { channelMethods, type BridgeSecrets } from './channel-methods.ts'
import { droppedSourceMethod } from './dropped-source.ts'
import { performanceContextMethods } from './performance-context.ts'
import { storageSwitchMethods } from './storage-switch.ts'

const BACKGROUND_CANVAS_SWITCH = '--tessary-background-canvas='

type Forwarded = BridgeMethods<typeof BRIDGE_CHANNELS>
type OwnRequests = BridgeMethods<typeof BRIDGE_OWN_CHANNELS>

export interface PageGlobals {
  readonly tessaryDesktop: DesktopBridge
  readonly tessaryBackgroundCanvas?: Readonly<Record<BackgroundCanvasAction, () => Promise<unknown>>>
}

/** The frozen objects that one page load gets. */
export function createPageBridge(transport: PageTransport): PageGlobals {
  const secrets: BridgeSecrets = { grantId: '', epoch: 0, rendererSessionId: crypto.randomUUID() }
  const own = channelMethods(BRIDGE_OWN_CHANNELS, transport, secrets)
  const storage = channelMethods(CANVAS_STORAGE_CHANNELS, transport, secrets)
  const forwarded = channelMethods(BRIDGE_CHANNELS, transport, secrets)
  const trusted = own.isTrustedDocument()
  const nonce = trusted ? backgroundCanvasNonce(transport.launchArguments) : null
  // Trust is settled once per page load, and an untrusted document never asks for the key.
  const attestationKey = trusted ? storage.sourceAttestationKey() : ''

  // The order of the spreads counts: a later group overrides the plain forwarded method of the
  // same name, so moving `forwarded` down would undo the checks.
  const tessaryDesktop = Object.freeze<DesktopBridge>({
    ...forwarded,
    ...checkedCloseMessages(forwarded),
    ...storageSwitchMethods(storage, secrets),
    ...assistantMethods(transport, secrets),
    ...performanceContextMethods(forwarded),
    registerDroppedMaterialSource: droppedSourceMethod({
      main: storage,
      secrets,
      attestationKey,
      pathOfFile: transport.pathOfFile,
    }),
    onAssistantCompanionVisibility(listener) {
      const unsubscribe = forwarded.onAssistantCompanionVisibility(listener)
      // Asked only after subscribing, so that an event sent in reply finds the listener in place.
      own.askCompanionVisibility()
      return unsubscribe
    },
  })
  return nonce ? { tessaryBackgroundCanvas: backgroundCanvas(own, nonce), tessaryDesktop } : { tessaryDesktop }
}

function backgroundCanvasNonce(launchArguments: readonly string[]): string | null {
  // Two arguments with the switch are refused altogether rather than one of them being picked, so
  // `others` must be empty.
  const [only, ...others] = launchArguments.filter((argument) => argument.startsWith(BACKGROUND_CANVAS_SWITCH))
  const nonce = only?.slice(BACKGROUND_CANVAS_SWITCH.length) ?? ''
  return others.length === 0 && /^[0-9a-f]{64}$/.test(nonce) ? nonce : null
}

function backgroundCanvas(own: OwnRequests, nonce: string): PageGlobals['tessaryBackgroundCanvas'] {
  // The page gets functions with the nonce bound inside them, never the nonce itself.
  const step = (action: BackgroundCanvasAction) => () => own.backgroundCanvas({ nonce, action })
  return Object.freeze({ bootstrap: step('bootstrap'), ready: step('ready'), failed: step('failed') })
}

function checkedCloseMessages(
  forwarded: Forwarded,
): Pick<Forwarded, 'reportAppCloseSaveDisplayed' | 'completeAppCloseSaveDecision'> {
  return {
    reportAppCloseSaveDisplayed(report) {
      const presentation = readPresentation(report)
      // A report that fails the check is dropped without an error, and the page is not told.
      if (presentation) forwarded.reportAppCloseSaveDisplayed(presentation)
    },
    completeAppCloseSaveDecision(answer) {
      const presentation = readPresentation(answer)
      if (!presentation || !isOneOf(answer.decision, CLOSE_DECISIONS)) return
      // The message is rebuilt from the checked members, so anything else the page put into its
      // answer stays behind.
      forwarded.completeAppCloseSaveDecision({ decision: answer.decision, ...presentation })
    },
  }
}

function readPresentation(value: unknown): CloseSaveDisplayed | null {
  const { requestId, presentationId } = asRecord(value)
  // Counting starts at 1, and the number must be a safe integer: 0, 1.5 and the string '1' are all
  // refused. A request id of ' r ' goes on as 'r', while one of blanks alone makes the whole
  // presentation null.
  const counted = typeof presentationId === 'number' && Number.isSafeInteger(presentationId) && presentationId >= 1
  return counted && trimmedText(requestId) ? { requestId: trimmedText(requestId), presentationId } : null
}
