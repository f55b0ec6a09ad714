import type { DesktopBridge } from '#shared/bridge/index.ts'
import type { CanvasLocator } from '#shared/bridge/packages.ts'
import type {
  OpenedPersonalCanvas,
  PersonalAnswer,
  PersonalCanvasRecovery,
  RecoveryChoice,
} from '#shared/bridge/personal-canvases.ts'
import { isOneOf } from '#shared/kit/values.ts'
import { workflowJsonPieces, type WorkflowPayload } from '#shared/bridge/workflow-payload.ts'
import type { CanvasIdentity } from '#pages/canvas/core/workspace-host.ts'
import type { RunEvidence } from '../stage/run-evidence.ts'
import type { HandedCanvas } from '../stage/shown-canvas.ts'
import { succeeded } from '../state/succeeded.ts'
import type { Library } from './library.ts'

function handed({
  canvas,
  payload,
  storageActivationId,
  isOwnVersion,
  recoveryId,
}: OpenedPersonalCanvas): HandedCanvas {
  const { canvasId, rootPath, workflowFileName, primaryDigest } = canvas
  return {
    identity: { storageKind: 'personal', canvasId, rootPath, workflowId: payload.workflow.id, workflowFileName },
    payload,
    storageActivationId,
    isOwnVersion,
    awaited: recoveryId ? { transactionId: recoveryId, primaryDigest } : undefined,
  }
}

/** The requests about personal canvases. Each throws the sentence of its failure and keeps the library true. */
export function createPersonalCommands(bridge: DesktopBridge, library: Library, runEvidence: RunEvidence) {
  async function acknowledgeDelete(transactionId: string, canvasId: string): Promise<void> {
    // The canvas is gone either way; an acknowledgement that fails is repeated by the next listing.
    await bridge.acknowledgeCanvasTransaction({ transactionId, canvasId }).catch(() => {})
  }

  /** Answers the canvas to open, where the choice leads to one. */
  async function recover({ recoveryId }: PersonalCanvasRecovery, choice: RecoveryChoice): Promise<HandedCanvas | null> {
    const { canvas, payload, storageActivationId, ...rest } = succeeded(
      await bridge.resolveCanvasRecovery(recoveryId, choice),
    )
    return canvas && payload && storageActivationId
      ? handed({ canvas, payload, storageActivationId, recoveryId: rest.recoveryId })
      : null
  }

  /** Null when a new user names no place for personal canvases. */
  function made(answer: PersonalAnswer<OpenedPersonalCanvas>): HandedCanvas | null {
    if (!answer.ok && answer.status === 'cancelled') return null
    const created = succeeded(answer)
    library.notePersonalCanvas(created.canvas)
    return handed(created)
  }

  return Object.freeze({
    create: async () => made(await bridge.createPersonalCanvas()),

    importPackage: async (sourceCapabilityId: string) => made(await bridge.importCanvasPackage({ sourceCapabilityId })),
    takeCopy: async (source: CanvasLocator) => made(await bridge.copyProjectCanvasToPersonal({ source })),

    /** Asks the user for the folder of canvases that the listing did not find. */
    async locate(): Promise<void> {
      const answer = await bridge.locatePersonalCanvases()
      if (!answer.ok && answer.status === 'cancelled') return
      succeeded(answer)
      await library.refreshPersonal()
    },

    async fetch(canvasId: string): Promise<HandedCanvas> {
      const open = () => {
        const record = library.getSnapshot().personal.canvases.find((canvas) => canvas.canvasId === canvasId)
        if (!record) throw new Error('画布不存在或无法严格复读。')
        return bridge.openPersonalCanvas({ canvasId, primaryDigest: record.primaryDigest })
      }
      const answer = await open()
      if (answer.ok) return handed(answer)
      // A canvas whose creation was cut off is listed like any other, and opening it finishes the creation.
      const notice = library.getSnapshot().personal.recoveries.find((each) => each.recoveryId === answer.recoveryId)
      const finished = notice?.kind === 'post-commit' && (await recover(notice, 'preserve-primary'))
      if (finished) return finished
      // The main process writes results into closed canvases, so the listed digest can be an old one.
      await library.refreshPersonal()
      return handed(succeeded(await open()))
    },

    /** Listing first settles a save that was cut off. Null when the canvas no longer reads strictly. */
    async findAgain({ canvasId }: CanvasIdentity): Promise<HandedCanvas | null> {
      await library.refreshPersonal()
      const { status, error, canvases, recoveries } = library.getSnapshot().personal
      if (isOneOf(status, ['failed', 'missing'])) throw new Error(error)
      const record = canvases.find((canvas) => canvas.canvasId === canvasId)
      const isUnsettled = recoveries.some((notice) => notice.canvasId === canvasId && notice.kind === 'post-commit')
      if (isUnsettled) throw new Error('上一次保存还没有核对完成，请稍后重试。')
      if (!record) return null
      return handed(succeeded(await bridge.openPersonalCanvas({ canvasId, primaryDigest: record.primaryDigest })))
    },

    async keepBeside({ canvasId }: CanvasIdentity, payload: WorkflowPayload): Promise<HandedCanvas> {
      const payloadPieces = workflowJsonPieces(payload)
      const kept = succeeded(await bridge.keepPersonalDraft({ source: { canvasId }, payloadPieces }))
      library.notePersonalCanvas(kept.canvas)
      return handed(kept)
    },

    /** For a project's canvas that cannot be saved in its folder. */
    async keep({ rootPath: projectRoot }: CanvasIdentity, payload: WorkflowPayload): Promise<HandedCanvas | null> {
      const payloadPieces = workflowJsonPieces(payload)
      return made(await bridge.keepPersonalDraft({ source: { projectRoot }, payloadPieces }))
    },

    async rename(canvasId: string, title: string): Promise<void> {
      library.notePersonalCanvas(succeeded(await bridge.renamePersonalCanvas(canvasId, title)).canvas)
    },

    async remove(canvasId: string): Promise<undefined> {
      await runEvidence.reportFor(canvasId)
      const answer = await bridge.deletePersonalCanvas(canvasId, { confirmed: true })
      if (answer.ok) await acknowledgeDelete(answer.recoveryId, canvasId)
      await library.refreshPersonal()
      succeeded(answer)
    },

    recover,
    showInFolder: async (canvasId: string) => void succeeded(await bridge.showPersonalCanvas(canvasId)),
  })
}
