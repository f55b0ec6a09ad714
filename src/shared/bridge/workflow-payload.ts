export const WORKFLOW_FILE_SUFFIX = '.kelpflow.json'
export const UNTITLED_CANVAS = '未命名画布'

/** On a disk that keeps no attributes a Mac lays a companion "._name" beside each file: that is no canvas. */
export const isCanvasFileName = (name: string): boolean => name.endsWith(WORKFLOW_FILE_SUFFIX) && !name.startsWith('._')

/** The code of a failure that lies in the content of a canvas file, so that its backup may take its place. */
export const CANVAS_FILE_DAMAGED = 'CANVAS_FILE_DAMAGED'
/** The code of a save that the disk refused. Its message is the user's. */
export const CANVAS_DISK_REFUSED = 'CANVAS_DISK_REFUSED'

/** Further fields that the page writes are carried unchanged. */
export interface WorkflowHeader {
  readonly id: string
  readonly title: string
  /** The canvas file's own name: normally the id followed by `WORKFLOW_FILE_SUFFIX`. */
  readonly fileName: string
  /** Milliseconds since the epoch. */
  readonly updatedAt: number
  readonly [field: string]: unknown
}

export interface WorkflowDraft {
  /** The first-generation lists: required, and empty in new canvases. */
  readonly nodes: readonly unknown[]
  readonly edges: readonly unknown[]
  /** The absolute path of the folder that holds the canvas file. */
  readonly projectRoot?: string
  /** The canvas document as stored; `normalizeCanvasDraft` reads it. */
  readonly v2Canvas?: unknown
  readonly [field: string]: unknown
}

/** The content of a canvas file. */
export interface WorkflowPayload {
  readonly version: 1
  readonly workflow: WorkflowHeader
  readonly draft: WorkflowDraft
}

export type WorkflowSummary = Pick<WorkflowHeader, 'id' | 'title' | 'fileName' | 'updatedAt'>

export const JSON_PIECE_LENGTH = 262_144

/** How a canvas travels to be saved: merely joining 20 MB of text would hold the main process for too long. */
export function workflowJsonPieces(payload: WorkflowPayload): string[] {
  const json = JSON.stringify(payload)
  const pieces: string[] = []
  for (let start = 0; start < json.length;) {
    const limit = start + JSON_PIECE_LENGTH
    const end = (json.codePointAt(limit - 1) ?? 0) > 0xffff ? limit + 1 : limit
    pieces.push(json.slice(start, end))
    start = end
  }
  return pieces
}
