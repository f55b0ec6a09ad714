/*
 * Maps each phase of a canvas capture to the type of the page's answer, so code that knows the
 * phase can look up what comes back.
 */
import type { SceneItemKind } from '#shared/canvas/scene/types.ts'
import type { MediaCatalogFacts } from '../catalogue/types.ts'
import type { CanvasRevision } from '../formats/creation-context.ts'
import type { PrivateReference } from '../formats/main-canvas.ts'
import type { QueryCaptureRequest } from '../formats/query-capture.ts'
import type { SafeCanvasSummary } from '../formats/safe-canvas-summary.ts'
import type { NodeFacts } from './build-source.ts'
import type { QuerySource } from './types.ts'

/** What the page answers in each phase; nothing to a release. */
export interface QueryCaptureAnswers {
  /**
   * The fields of the begin request come back within the answer, next to what the page adds.
   */
  readonly begin: Extract<QueryCaptureRequest, { phase: 'begin' }>['request'] & {
    readonly binding: {
      readonly runtimeKey: string
      readonly canvasRevision: CanvasRevision
      readonly catalogRevision: string
      readonly descriptorDigest: string
    }
    /**
     * These carry no public reference yet; buildQuerySource takes the same entries with one added
     * to each.
     */
    readonly entries: readonly PrivateReference[]
    readonly summary: SafeCanvasSummary
  }
  readonly complete: {
    readonly source: QuerySource
    readonly mediaCatalogFacts: MediaCatalogFacts
    readonly userInteractionRevision?: number
  }
  readonly detail: {
    /**
     * Has the shape that a node detail session takes as its facts, where both parts are compared
     * with the capture.
     */
    readonly facts: { readonly node: NodeFacts; readonly selected: boolean }
    readonly userInteractionRevision?: number
  }
  /**
   * Sends a digest for each object, not the facts themselves.
   */
  readonly 'graph-facts': {
    readonly facts: readonly {
      readonly kind: SceneItemKind
      readonly queryRef: string
      readonly factsDigest: string
    }[]
  }
  readonly release: null
}
