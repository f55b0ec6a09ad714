export const CREATION_CONTEXT_SCHEMA = 'assistant-canvas-creation-context-v1'
export const SELECTED_LAYOUT_CONTEXT_SCHEMA = 'assistant-selected-layout-context-v2'

export interface CanvasRevision {
  readonly sceneRevision: number
  readonly contentRevision: number
  readonly geometryRevision: number
  readonly selectionRevision: number
}

/** The picture of an idle canvas that a change was planned against. A plan carries it as `binding`. */
export interface CreationContext extends CanvasRevision {
  readonly schema: typeof CREATION_CONTEXT_SCHEMA
  readonly scopeDigest: string
  readonly workflowScopeKey: string
  readonly interactionKind: 'idle'
  readonly viewportDigest: string
  readonly placementDigest: string
  readonly preservedSceneDigest: string
  readonly nodeConfigurationSnapshotDigest: string
  readonly contextDigest: string
}
