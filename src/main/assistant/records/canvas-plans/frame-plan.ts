import type { ToolSource } from '#shared/assistant/formats/tool-source.ts'
import type { OriginalVideoSelection } from '#shared/canvas/derived/media-source.ts'
import type { FrameKind } from '#shared/canvas/types.ts'

export const FRAME_PLAN_SCHEMA = 'assistant-main-frame-plan-v1'

/** The canvas that the frames belong to, as the frame records name it. */
export interface FrameTarget {
  readonly storageIdentity: string
  readonly storageKind: 'personal' | 'project'
  readonly canvasId: string
  readonly workflowFileName: string
}

export interface FramePlan {
  readonly schema: typeof FRAME_PLAN_SCHEMA
  readonly source: ToolSource
  readonly nodeId: string
  readonly nodeRef: string
  readonly mode: 'first' | 'last' | 'first-last'
  readonly operationId: string
  readonly sourceSelection: OriginalVideoSelection
  readonly target: FrameTarget
  readonly title: string
  /** Null: nothing is brought into view afterwards. */
  readonly userInteractionRevision: number | null
  readonly planDigest: string
}

export interface FrameBinding {
  readonly nodeId: string
  readonly nodeRef: string
  readonly kind: 'material'
  readonly frameKind: FrameKind
  readonly timeSeconds: number
}
