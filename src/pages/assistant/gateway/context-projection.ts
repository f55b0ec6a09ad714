/*
 * Copies the revisions, the interaction kind and the selection of a scene snapshot into a new
 * frozen object. The id lists and the primary target are copied first because `Object.freeze`
 * works in place and would otherwise freeze the snapshot's own objects.
 */
import type { SceneSnapshot } from '#shared/canvas/scene/types.ts'
import type { CanvasContextProjection } from './types.ts'

export function projectCanvasContext(snapshot: SceneSnapshot): CanvasContextProjection {
  const { contentRevision, geometryRevision, interaction, sceneRevision, selection } = snapshot
  const { edgeIds, groupIds, nodeIds, primaryTarget, selectionRevision } = selection
  return Object.freeze({
    contentRevision,
    geometryRevision,
    sceneRevision,
    interactionKind: interaction.kind,
    selection: Object.freeze({
      edgeIds: Object.freeze([...edgeIds]),
      groupIds: Object.freeze([...groupIds]),
      nodeIds: Object.freeze([...nodeIds]),
      primaryTarget: primaryTarget && Object.freeze({ ...primaryTarget }),
      selectionRevision,
    }),
  })
}
