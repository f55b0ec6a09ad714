/*
 * Describes the image models on offer in three stages. ImageCatalogSnapshot holds the service's
 * list for one account and app, ImageCatalogChoices narrows it to what the page shows too, and
 * ImageSelectionProof names one picked model, spec and shape. Digests link the stages: the choices
 * embed the whole snapshot, and a proof carries catalogDigest and uiSnapshotDigest, which tie it
 * to the two lists it was drawn from.
 */
import type { ImageRunProtocol } from '#shared/models/protocols/image-run/core.ts'
import type { ImageRunCapability } from '#shared/models/protocols/image-run/request.ts'

export interface CatalogImageSpec {
  readonly specId: string
  readonly aspectRatios: readonly string[]
  /**
   * A decimal kept as text: a sale price of 0.1 is held as '0.1'.
   */
  readonly maxUserChargePoints: string
}

export interface CatalogImageModel {
  readonly modelId: string
  readonly defaultSpecId: string
  readonly capability: ImageRunCapability
  readonly specs: readonly CatalogImageSpec[]
}

export interface ImageCatalogSnapshot {
  readonly schema: 'main-image-catalog-snapshot-v1' | 'main-image-catalog-snapshot-v2'
  readonly accountDigest: string
  readonly appId: string
  readonly observedAt: number
  readonly models: readonly CatalogImageModel[]
  readonly catalogDigest: string
  /** Exactly in the second schema. */
  readonly protocol?: Extract<ImageRunProtocol, 'image-run-v2'>
  readonly snapshotDigest: string
}

export interface QualifiedImageModel {
  readonly modelItemId: string
  readonly modelId: string
  readonly modelChoiceId: string
  readonly label: string
  readonly isDefault: boolean
  /**
   * Refers to an entry of specs below; a model whose default spec is not common to both sides is
   * left out altogether.
   */
  readonly defaultSpecChoiceId: string
  readonly specs: readonly {
    readonly specId: string
    readonly specChoiceId: string
    readonly label: string
    readonly aspectRatios: readonly string[]
  }[]
}

/** The image models and specs that both the service's catalogue and the page offer. */
export interface ImageCatalogChoices {
  readonly schema: 'main-image-catalog-choices-v1'
  readonly snapshot: ImageCatalogSnapshot
  readonly uiSnapshotDigest: string
  readonly models: readonly QualifiedImageModel[]
  /**
   * Absent when no single default stands out, or when the user's preference matches nothing listed
   * here.
   */
  readonly defaultSelection?: {
    readonly modelChoiceId: string
    readonly specChoiceId: string
    readonly aspectRatio: string
  }
  readonly choicesDigest: string
}

export interface ImageSelectionProof {
  readonly appId: string
  readonly modelId: string
  readonly modelItemId: string
  readonly specId: string
  readonly aspectRatio: string
  readonly catalogDigest: string
  readonly uiSnapshotDigest: string
}
