import type { DraftGraph } from '#shared/canvas/connections/reference-graph.ts'
import type { ReferenceConnection } from '#shared/canvas/connections/reference-rules.ts'
import type { ConnectionVerdict, ReferenceVerdict } from '#shared/canvas/connections/verdict.ts'
import type { GroupReferenceCard, ReferenceItem } from '#shared/canvas/resources/reference-items.ts'
import type { CanvasResourceItem } from '#shared/canvas/resources/resource-item.ts'
import type { CanvasSceneSession } from '#shared/canvas/scene/session/scene-session.ts'
import type { MediaKind } from '#shared/canvas/types.ts'
import type { PageCatalogModel } from '#shared/generation/catalog/page-catalog.ts'
import type { MaterialImport, importMaterialFiles } from '#pages/canvas/document/material-import.ts'
import type { MentionGroup, MentionItem } from '../mention-items.ts'
import type { NumberedReference, ReferenceSelection } from '../reference-views.ts'

/** Every member is read when it is used, so any may be a getter. */
export interface ComposerOptions {
  readonly bridge: CanvasSceneSession
  readonly imageModelOptions?: readonly PageCatalogModel[]
  readonly videoModelOptions?: readonly PageCatalogModel[]
  readonly audioModelOptions?: readonly PageCatalogModel[]
  readonly projectFolderPath: string
  /** The favourite resources. */
  readonly v2ArtifactItems?: readonly CanvasResourceItem[]
  readonly onSceneChange?: (changedIds: readonly string[]) => void
  readonly onTemporaryObjectUrls?: (urls: MaterialImport['temporaryObjectUrls']) => void
  readonly importFiles?: typeof importMaterialFiles
  /** The node's picture cannot even be drawn, so it is not offered. */
  readonly isUnreadable?: (nodeId: string) => boolean
}

export interface UploadContext {
  /** The upload still belongs to the panel that started it. */
  readonly isCurrent: () => boolean
  readonly reportFailure: (sentence: string) => void
}

/** What a node's model takes. */
export interface ReferenceIntake {
  readonly referenceCapacity: number
  readonly acceptedKinds: readonly MediaKind[]
  readonly canAddReferences: boolean
  /** The filter of the upload dialog. */
  readonly uploadAccept: string
}

/** Walks the whole canvas: read it when a picker or menu opens, not on every render. */
export interface ReferenceContext extends ReferenceIntake {
  readonly canvasItems: readonly ReferenceItem[]
  readonly currentItems: readonly NumberedReference[]
  readonly groupItems: readonly GroupReferenceCard[]
  readonly favoriteItems: readonly CanvasResourceItem[]
  readonly mentionGroups: readonly MentionGroup[]
  readonly selectedSelections: readonly ReferenceSelection[]
}

export type Outcome = 'changed' | 'unchanged' | 'failed'
export type ConnectionRole = 'source' | 'target'
export type MentionedItem = Pick<MentionItem, 'id' | 'selection'> &
  Partial<Pick<MentionItem, 'mentionText' | 'title' | 'sourceFileName'>>

/** Turns each way of adding or removing references into one change of the graph. A refusal changes nothing. */
export interface ReferenceComposer {
  readonly addMention: (targetId: string, item: MentionedItem, prompt?: string) => 'accepted' | 'rejected'
  readonly addSelections: (targetId: string, selections: readonly ReferenceSelection[]) => boolean
  readonly setSelections: (targetId: string, selections: readonly ReferenceSelection[]) => Outcome
  readonly upload: (targetId: string, files: readonly File[], context: UploadContext) => Promise<boolean>
  readonly remove: (targetId: string, sourceNodeId: string) => boolean
  readonly removeEdges: (edgeIds: readonly string[]) => boolean
  readonly connect: (sourceId: string, targetId: string) => boolean
  readonly buildConnectionDraft: (draft: DraftGraph, sourceId: string, targetId: string) => ReferenceConnection | null
  readonly resolveConnection: (sourceId: string, targetId: string) => ReferenceVerdict
  /** Whether the source could feed a new node of the kind. */
  readonly resolveConnectionByKind: (sourceId: string, kind: string) => ConnectionVerdict
  readonly getConnectionRoles: (nodeId: string) => readonly ConnectionRole[]
  readonly getIntake: (targetId: string) => ReferenceIntake
  readonly getContext: (targetId: string, favorites?: readonly CanvasResourceItem[]) => ReferenceContext
  readonly getUploadAccept: (targetId: string, baseFilter?: string) => string
  readonly dispose: () => void
}
