import type { DesktopBridge } from '#shared/bridge/index.ts'
import type { PackageProgress } from '#shared/bridge/packages.ts'
import type { PackagePathAnswer } from '#shared/bridge/personal-canvases.ts'
import { createStore } from '#shared/kit/store.ts'
import type { Toasts } from '#pages/ui/toasts.tsx'
import type { RunEvidence } from '../stage/run-evidence.ts'
import type { HandedCanvas, ShownCanvas } from '../stage/shown-canvas.ts'
import type { Stage } from '../stage/stage.ts'
import { succeeded } from '../state/succeeded.ts'
import { type CanvasEntry, PERSONAL_SPACE_NAME } from './entries.ts'
import type { createPersonalCommands } from './personal-commands.ts'

export interface PackageCommandNeeds {
  readonly bridge: DesktopBridge
  readonly stage: Stage
  readonly toasts: Toasts
  readonly runEvidence: RunEvidence
  readonly personal: Pick<ReturnType<typeof createPersonalCommands>, 'importPackage'>
  readonly shownAs: (entry: CanvasEntry) => ShownCanvas | null
}

function chosenPath(answer: PackagePathAnswer): string | null {
  if (answer.ok) return answer.capabilityId
  if (answer.cancelled) return null
  throw new Error(answer.error ?? '文件选择失败。')
}

const locatorOf = (entry: CanvasEntry) =>
  entry.kind === 'personal'
    ? ({ storageKind: 'personal', canvasId: entry.record.canvasId } as const)
    : ({ storageKind: 'project', canvasId: entry.workflow.id, projectId: entry.project.folderPath } as const)

/** Handing canvases to others and taking theirs. Each answers false when the user backed out. */
export function createPackageCommands(needs: PackageCommandNeeds) {
  const { bridge, stage, toasts, runEvidence, personal, shownAs } = needs
  const progress = createStore<PackageProgress | null>(null)
  bridge.onPackageProgress(progress.set)

  /** The file may not change before the main process has read it: its first word says that it has. */
  function untilRead(work: Promise<unknown>): Promise<void> {
    return new Promise((settle) => {
      const unsubscribe = progress.subscribe(finish)
      function finish() {
        unsubscribe()
        settle()
      }
      work.then(finish, finish)
    })
  }

  async function requestExport(entry: CanvasEntry, outputCapabilityId: string) {
    const locator = locatorOf(entry)
    const shown = shownAs(entry)
    const send = async () => {
      await runEvidence.reportBeforeExport(locator, shown)
      return bridge.exportCanvasPackage({ locator, outputCapabilityId })
    }
    if (!shown) return send()
    if (!(await shown.saveAll())) throw new Error('画布未保存，请重试。')
    let answer: ReturnType<typeof send> | undefined
    await shown.autosave.exclusively(() => untilRead((answer = send())))
    return answer!
  }

  return Object.freeze({
    progress,

    async exportCanvas(entry: CanvasEntry): Promise<boolean> {
      const outputCapabilityId = chosenPath(await bridge.selectExportTarget('canvas', entry.title))
      if (!outputCapabilityId) return false
      progress.set(null)
      const { outputName, recoveryId, packageId } = succeeded(await requestExport(entry, outputCapabilityId))
      // What fails here is done at the next start.
      await bridge.acknowledgeCanvasExport({ transactionId: recoveryId, packageId }).catch(() => {})
      toasts.show({ tone: 'success', text: `已导出“${outputName}”。` })
      return true
    },

    async importCanvas(): Promise<boolean> {
      const sourceCapabilityId = chosenPath(await bridge.selectPackageSource('canvas'))
      if (!sourceCapabilityId) return false
      progress.set(null)
      const imported: HandedCanvas | null = await personal.importPackage(sourceCapabilityId)
      if (!imported) return false
      void stage.enter(PERSONAL_SPACE_NAME, async () => imported)
      return true
    },

    /** Ends the exports that a crash cut off after their file was in place, and names what nobody can settle. */
    async finishExports(): Promise<void> {
      const { recoveries } = await bridge.listCanvasExportRecoveries()
      for (const { status, recoveryId, packageId = '', outputName = '' } of recoveries) {
        if (status === 'awaiting-renderer-ack') {
          await bridge.acknowledgeCanvasExport({ transactionId: recoveryId, packageId })
        } else if (status === 'blocked-evidence') {
          const text = `上次导出“${outputName}”时中断，文件之后又有变化，请检查保存位置。`
          toasts.show({ tone: 'warning', text })
        }
      }
    },
  })
}
