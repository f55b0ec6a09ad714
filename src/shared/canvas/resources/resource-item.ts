import { trimmedText } from '#shared/kit/values.ts'
import type { ArtifactVersion, ContentKind, MediaAsset, MediaKind, TableNodeData } from '../types.ts'
import type { ResourceContentCategory } from './classifiers.ts'
import type { ReferenceItem } from './reference-items.ts'

export type ResourceContentType = ContentKind | 'mixed' | 'file'

/** One entry of the resource panel. It is worked out from the draft and the project folder, never stored. */
export interface CanvasResourceItem {
  readonly id: string
  readonly itemSource: 'run' | 'current' | 'version' | 'project' | 'canvas'
  readonly contentType: ResourceContentType
  readonly title: string
  readonly summary: string
  readonly output: string
  /** 0 when unknown. */
  readonly completedAt: number
  readonly assets: readonly MediaAsset[]
  readonly primaryAsset?: MediaAsset
  readonly references: readonly ReferenceItem[]
  readonly versions: readonly ArtifactVersion[]
  readonly resourceSource: 'generated' | 'project' | 'canvas'
  readonly resourceStatus: 'generated' | 'onCanvas' | 'favorite' | 'unimported'
  readonly sourceNodeId?: string
  readonly sourceNodeKind?: MediaKind
  readonly sourceNodeMissing: boolean
  readonly sourcePath?: string
  readonly sourceFileName?: string
  readonly sourceTitle: string
  readonly prompt?: string
  readonly modelTitle?: string
  readonly artifactRoundIndex?: number
  readonly runTitle?: string
  readonly projectDirectory?: string
  readonly projectDirectoryRole?: string
  readonly projectDirectoryRoleLabel?: string
  readonly resourceContentCategory?: ResourceContentCategory
  readonly resourceContentCategoryLabel?: string
  readonly resourceNote?: string
  readonly resourceTags?: readonly string[]
  readonly tableData?: TableNodeData
}

/** One file of the project folder, as the project's resource index gives it. */
export interface ProjectResourceRecord {
  readonly id: string
  readonly path: string
  readonly relativePath?: string
  readonly fileName?: string
  readonly kind?: string
  readonly mimeType?: string
  readonly sizeBytes?: number
  readonly width?: number
  readonly height?: number
  readonly thumbnailPath?: string
  readonly modifiedAt?: number
  readonly directory?: string
  readonly directoryRole?: string
  readonly directoryRoleLabel?: string
  readonly contentCategory?: string
  readonly contentCategoryLabel?: string
  readonly textPreview?: string
  readonly favorite?: boolean
  readonly note?: string
  readonly tags?: readonly string[]
}

/** What an item without assets, references or versions starts from. */
export const BARE_ITEM = Object.freeze({
  assets: [],
  completedAt: 0,
  output: '',
  references: [],
  sourceNodeMissing: false,
  versions: [],
} satisfies Partial<CanvasResourceItem>)

/** Lines of a description, each a label and its value; a line without a value is left out. */
export function labelledLines(...lines: readonly (readonly [label: string, value: string | undefined])[]): string {
  return lines.flatMap(([label, value]) => (trimmedText(value) ? label + trimmedText(value) : [])).join('\n')
}
