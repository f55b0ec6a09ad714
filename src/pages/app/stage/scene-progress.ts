import type { SceneRevisions } from '#shared/canvas/scene/types.ts'

export interface SavedScene {
  /** Of the saved file. */
  readonly updatedAt: number
  readonly revisions: SceneRevisions
}

/** How far the scenes of a page had come when it last saved them, by the key of their canvas. */
export interface SceneProgress {
  readonly note: (scopeKey: string, saved: SavedScene) => void
  /** Undefined for a canvas that the page has not saved before. */
  readonly continuedFrom: (scopeKey: string, updatedAt: number) => SceneRevisions | undefined
}

/**
 * A change that the assistant has planned names the revisions that it fits. They go on when the user opens the canvas
 * again, so that a plan still fits a canvas that nobody has changed, and never one that only happens to have come as far.
 */
export function createSceneProgress(): SceneProgress {
  const scenes = new Map<string, SavedScene>()
  return Object.freeze<SceneProgress>({
    note: (scopeKey, saved) => void scenes.set(scopeKey, saved),
    continuedFrom(scopeKey, updatedAt) {
      const known = scenes.get(scopeKey)
      if (!known || known.updatedAt === updatedAt) return known?.revisions
      // Somebody else has written the file since.
      const { contentRevision, geometryRevision, sceneRevision } = known.revisions
      return {
        contentRevision: contentRevision + 1,
        geometryRevision: geometryRevision + 1,
        sceneRevision: sceneRevision + 1,
      }
    },
  })
}
