import { request, type Result } from './channel.ts'

/** What the user says about a resource. */
export interface ResourceMetadataPatch {
  readonly contentCategory?: string
  readonly contentCategoryLabel?: string
  readonly title?: string
  readonly titleSource?: string
  readonly note?: string
  readonly tags?: readonly string[]
}

export interface ResourceMetadata extends ResourceMetadataPatch {
  readonly itemId?: string
  readonly sourcePath?: string
  readonly firstSeenAt?: number
  readonly contentCategorySource?: string
  /** Only files of a project have it. */
  readonly favorite?: boolean
}

export interface CanvasResourceEntry {
  readonly id: string
  /** Absolute, or below ".tessary/artifacts/" of the canvas root. */
  readonly sourcePath?: string
}

const GRANTED = { grant: 'rootGrantId' } as const

export const RESOURCE_METADATA_CHANNELS = Object.freeze({
  /** Answers the metadata by resource id, and makes an item for each resource that has none yet. */
  syncCanvasResourceMetadata: request<
    [{ readonly items: readonly CanvasResourceEntry[] }],
    Result<{ readonly items: Readonly<Record<string, ResourceMetadata | undefined>> }>
  >('desktop:sync-canvas-resource-metadata', GRANTED),
  updateCanvasResourceMetadata: request<
    [{ readonly item: CanvasResourceEntry; readonly patch: ResourceMetadataPatch }],
    Result<{ readonly item: ResourceMetadata | undefined }>
  >('desktop:update-canvas-resource-metadata', GRANTED),
})
