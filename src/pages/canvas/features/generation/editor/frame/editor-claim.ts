/*
 * Tells the input controller when an editing surface newly opens. The caller keeps the returned
 * key and passes it back as previousKey, so a surface that stays open is claimed once and a switch
 * to another is claimed again.
 */
import type { CanvasInputController } from '#pages/canvas/engine/input/canvas-input-controller.ts'

export interface OpenEditingSurfaces {
  readonly productionNodeId?: string | null
  readonly tableNodeId?: string | null
  readonly textNodeId?: string | null
  readonly renaming?: boolean
}

export interface EditorClaim extends OpenEditingSurfaces {
  readonly controller: Pick<CanvasInputController, 'getUserInteractionRevision' | 'markUserInteractionStarted'> | null
  /** What the call before this one answered. */
  readonly previousKey: string
  readonly onClaimed?: (nodeId: string, revision: number) => void
}

/**
 * If several surfaces are open, the first in this order gives the key. Renaming has a key but no
 * node, so its claim reports an empty node id.
 */
function openSurface({ productionNodeId, tableNodeId, textNodeId, renaming }: OpenEditingSurfaces) {
  if (productionNodeId) return { key: `production:${productionNodeId}`, nodeId: productionNodeId }
  if (tableNodeId) return { key: `table:${tableNodeId}`, nodeId: tableNodeId }
  if (textNodeId) return { key: `text:${textNodeId}`, nodeId: textNodeId }
  return { key: renaming ? 'rename' : '', nodeId: '' }
}

/** Opening an editing surface counts as the user's interaction, so the assistant leaves the view alone. */
export function claimEditorInteraction({ controller, previousKey, onClaimed, ...surfaces }: EditorClaim): string {
  const { key, nodeId } = openSurface(surfaces)
  if (key && key !== previousKey && controller) {
    // Read before the interaction is marked, so onClaimed receives the revision from before this
    // claim.
    const revision = controller.getUserInteractionRevision()
    controller.markUserInteractionStarted()
    onClaimed?.(nodeId, revision)
  }
  return key
}
