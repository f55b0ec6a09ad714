import type { MediaKind } from '#shared/canvas/types.ts'
import type { ImageFacts } from '#shared/models/inputs/input-constraints.ts'
import type { NodeExecutionRequest, ReferenceAsset } from '#shared/generation/requests/types.ts'
import type { MediaFileFacts } from '#main/media/inputs/media-metadata.ts'
import type { OwnedMediaSource } from '#main/media/inputs/original-media-bytes.ts'

/** A reference of a request after the storage authority has resolved it: with its bytes, or with a public address. */
export type ResolvedReference = Pick<ReferenceAsset, 'id' | 'type'> & Partial<ReferenceAsset> & OwnedMediaSource

/** As much of a node's run request as selection, capture and compilation look at. */
export interface RunRequest extends Pick<NodeExecutionRequest, 'source' | 'recoverOnly'> {
  readonly node: Pick<
    NodeExecutionRequest['node'],
    'id' | 'kind' | 'nodeView' | 'modelMode' | 'input' | 'generationSettings'
  >
  readonly referenceAssets?: readonly ResolvedReference[]
  readonly incomingNodeTitles?: readonly string[]
}

export interface RunIdentity {
  readonly executionRequestId: string
  readonly generationAttemptId: string
}

/** A reference that the service holds and has confirmed. */
export interface PinnedReference extends MediaFileFacts {
  readonly sourceIndex: number
  readonly sourceAssetId: string
  readonly assetId: string
  readonly kind: MediaKind
  readonly imageFacts?: ImageFacts
}
