import type { CanvasBinding } from '../types.ts'

const UNCHANGED = [
  'scopeDigest',
  'workflowScopeKey',
  'contentRevision',
  'selectionRevision',
  'viewportDigest',
  'preservedSceneDigest',
  'nodeConfigurationSnapshotDigest',
] as const

/** Whether the canvas changed by exactly one placement and by nothing else. */
export function isCreationContextAdvancedByOne(
  { creationContext: before }: Pick<CanvasBinding, 'creationContext'>,
  { creationContext: after }: Pick<CanvasBinding, 'creationContext'>,
): boolean {
  return (
    !!before &&
    after?.schema === 'assistant-canvas-creation-context-v1' &&
    after.interactionKind === 'idle' &&
    UNCHANGED.every((key) => after[key] === before[key]) &&
    after.geometryRevision === before.geometryRevision + 1 &&
    after.sceneRevision === before.sceneRevision + 1 &&
    after.placementDigest !== before.placementDigest
  )
}
