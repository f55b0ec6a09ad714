/*
 * Describes the measured canvas and the invented ones listed beside it. `handedCanvas` wraps a
 * draft in an identity and a payload that both come from `MEASURED`, so the opened canvas matches
 * the first entry of the list.
 */
import type { ManagedCanvasRecord } from '#shared/bridge/personal-canvases.ts'
import { UNTITLED_CANVAS } from '#shared/bridge/workflow-payload.ts'
import type { CanvasDraft } from '#shared/canvas/types.ts'
import type { HandedCanvas } from '#pages/app/stage/shown-canvas.ts'

/**
 * Path and file name follow from the id: `measured` gives `/measured` and
 * `measured.kelpflow.json`. The times are constant, so they are the same in each run.
 */
const record = (canvasId: string, title: string): ManagedCanvasRecord => ({
  canvasId,
  formatVersion: 1,
  primaryDigest: '',
  rootPath: `/${canvasId}`,
  workflowFileName: `${canvasId}.kelpflow.json`,
  title,
  createdAt: 1,
  updatedAt: 1,
})

export const MEASURED = record('measured', UNTITLED_CANVAS)
const OTHERS = ['片头', '第一集 分镜', '角色设定', '配乐参考', '海报']
/** What the sidebar lists. None of it is a file. */
export const LISTED: readonly ManagedCanvasRecord[] = [
  MEASURED,
  ...OTHERS.map((title, index) => record(`other-${index}`, title)),
]

/** The canvas as the main process would hand it over. */
export function handedCanvas(draft: CanvasDraft): HandedCanvas {
  const { canvasId, rootPath, title, updatedAt, workflowFileName } = MEASURED
  return {
    identity: { storageKind: 'personal', canvasId, rootPath, workflowId: canvasId, workflowFileName },
    payload: {
      version: 1,
      workflow: { id: canvasId, title, fileName: workflowFileName, updatedAt },
      draft: { nodes: [], edges: [], v2Canvas: draft },
    },
    storageActivationId: canvasId,
  }
}
