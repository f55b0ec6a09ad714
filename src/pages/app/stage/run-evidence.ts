import type { DesktopBridge } from '#shared/bridge/index.ts'
import type { CanvasLocator, ProjectEvidenceReport } from '#shared/bridge/packages.ts'
import type { RunEvidenceReport } from '#shared/bridge/personal-canvases.ts'
import type { ShownCanvas } from './shown-canvas.ts'
import type { Stage } from './stage.ts'

export interface RunEvidence {
  /** Says now whether work runs on this canvas, if the page holds its grant: a delete needs a fresh report. */
  readonly reportFor: (canvasId: string) => Promise<void>
  /** The same for a canvas that is about to be read; `shown` when the page shows it. */
  readonly reportBeforeExport: (locator: CanvasLocator, shown: ShownCanvas | null) => Promise<void>
  readonly observeProjectCanvas: (
    shown: ShownCanvas | null,
  ) => Omit<ProjectEvidenceReport, 'sourceCapabilityId' | 'workflowFileName'>
}

// A report counts for eight seconds.
const REPORT_EVERY_MS = 5000

export function createRunEvidence(
  bridge: Pick<DesktopBridge, 'reportPersonalRunEvidence' | 'notifyPersonalRunEvidence' | 'reportCanvasRunEvidence'>,
  stage: Stage,
): RunEvidence {
  // The grant stays with the last canvas when the page goes back to the welcome view.
  let grantedCanvasId: string | null = null
  // Beyond whatever an earlier load of the page has reported.
  let revision = Date.now()
  let timer: ReturnType<typeof setInterval> | undefined

  function observe(canvasId: string): RunEvidenceReport {
    const { shown } = stage.getSnapshot()
    const idle = { state: 'terminal', revision: ++revision } as const
    const renderer = shown && isGenerating(shown) ? ({ state: 'active', revision } as const) : idle
    return { canvasId, renderer, removal: idle, assistant: idle }
  }

  stage.subscribe(() => {
    const identity = stage.getSnapshot().shown?.identity
    clearInterval(timer)
    if (!identity) return
    grantedCanvasId = identity.storageKind === 'personal' ? identity.canvasId : null
    if (grantedCanvasId)
      timer = setInterval(() => bridge.notifyPersonalRunEvidence(observe(identity.canvasId)), REPORT_EVERY_MS)
  })

  async function reportFor(canvasId: string): Promise<void> {
    if (canvasId === grantedCanvasId) await bridge.reportPersonalRunEvidence(observe(canvasId))
  }

  return Object.freeze<RunEvidence>({
    reportFor,
    observeProjectCanvas(shown) {
      revision += 1
      return {
        rendererRevision: revision,
        removalRevision: revision,
        assistantRevision: revision,
        renderer: shown && isGenerating(shown) ? 'active' : 'terminal',
        removal: 'terminal',
        assistant: 'terminal',
        ownerEpoch: String(revision),
      }
    },
    async reportBeforeExport(locator, shown) {
      const { canvasId, storageKind } = locator
      if (storageKind === 'personal') return reportFor(canvasId)
      const idle = { state: 'terminal', revision: ++revision } as const
      const renderer = shown && isGenerating(shown) ? ({ state: 'active', revision } as const) : idle
      await bridge.reportCanvasRunEvidence({ locator, renderer, removal: idle, assistant: idle, ownerEpoch: revision })
    },
  })
}

function isGenerating({ session }: ShownCanvas): boolean {
  for (const { content } of session.sceneStore.getSnapshot().nodesById.values()) {
    if (content.runStatus === 'running' || content.runStatus === 'queued') return true
  }
  return false
}
