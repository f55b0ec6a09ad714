import type { CanvasScope } from '#shared/kit/runtime-scopes.ts'
import type { CanvasDraft } from '#shared/canvas/types.ts'
import type { WorkflowPayload } from './workflow-payload.ts'

/** With what a page opens the storage of a canvas that was prepared for it. */
export type PreparedStorageActivation =
  | { readonly activationId: string; readonly storageKind: 'personal'; readonly canvasId: string }
  | {
      readonly activationId: string
      readonly storageKind: 'project'
      readonly projectFolderPath: string
      readonly workflowFileName: string
    }

/** Handed once to the page of a background canvas. */
export interface BackgroundBootstrap {
  readonly activation: PreparedStorageActivation
  readonly payload: WorkflowPayload
  readonly session: {
    readonly surfaceId: string
    /** As the page itself names its canvas. */
    readonly scope: CanvasScope
    readonly rootPath: string
    readonly title: string
    readonly draft: CanvasDraft
    readonly artifactItems: readonly []
  }
}
