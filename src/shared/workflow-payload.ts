export const WORKFLOW_FILE_SUFFIX = '.kelpflow.json'
export const UNTITLED_CANVAS = '未命名画布'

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
