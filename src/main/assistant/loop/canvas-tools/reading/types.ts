import type { CapabilityDescriptor } from '#shared/assistant/facades/types.ts'
import type { CreationContext } from '#shared/assistant/formats/creation-context.ts'
import type { ExportedQueryReferences, QueryScope, QuerySource } from '#shared/assistant/query/types.ts'
import type { ToolSource } from '#shared/assistant/formats/tool-source.ts'
import type { WorkflowPlacement } from '#shared/assistant/generation/types.ts'
import type { GraphObjectBinding, GraphObjectKind, ResolvedGraphTarget } from '#shared/assistant/plans/graph-objects.ts'
import type { TableEvidence } from '#shared/assistant/plans/table-plan.ts'
import type { RunScope } from '#shared/kit/runtime-scopes.ts'
import type { UnknownRecord } from '#shared/kit/values.ts'
import type { HarnessJournalState } from '#main/assistant/records/journal/types.ts'
import type { HarnessToolDefinition } from '#main/assistant/records/tools/types.ts'

/** An object that the page says it holds. A port's id is its owner's, a NUL and its own. */
export interface InventoryEntry {
  readonly kind: 'node' | 'group' | 'edge' | 'port'
  readonly privateId: string
}

export interface CaptureInventory {
  readonly captureId: string
  readonly sourceDigest: string
  readonly scope: RunScope
  readonly queryScope: QueryScope
  readonly readAt: number
  readonly expiresAt: number
  readonly binding: {
    readonly runtimeKey: string
    readonly canvasRevision: Readonly<
      Record<'sceneRevision' | 'contentRevision' | 'geometryRevision' | 'selectionRevision', number>
    >
    readonly catalogRevision: string
    readonly descriptorDigest: string
  }
  readonly entries: readonly InventoryEntry[]
}

export interface CapturedNodeFacts {
  readonly node: {
    readonly id: string
    readonly definitionId: string
    readonly status: string
    readonly frame: unknown
    readonly content: UnknownRecord
  }
  readonly selected: boolean
}

/** One canvas as its page showed it to one tool call, checked and immutable. */
export interface HarnessQueryCapture {
  readonly inventory: CaptureInventory
  readonly descriptor: CapabilityDescriptor
  readonly creationContext?: CreationContext
  /** Holds the seed of the private references: never leaves the main process. */
  readonly references: ExportedQueryReferences
  readonly source: QuerySource
  readonly nodeFacts?: CapturedNodeFacts
  readonly nodeDetails?: readonly {
    readonly nodeId: string
    readonly facts: CapturedNodeFacts
    readonly userInteractionRevision?: number
  }[]
  readonly graphFacts?: readonly {
    readonly kind: GraphObjectKind
    readonly queryRef: string
    readonly factsDigest: string
  }[]
  readonly mediaCatalogFacts?: UnknownRecord
  readonly userInteractionRevision?: number
  /** Exactly in a capture for a change. */
  readonly mutationBinding?: CreationContext
}

export interface GraphFactTarget {
  readonly kind: GraphObjectKind
  readonly queryRef: string
}

export interface CaptureOptions {
  readonly nodeId?: string
  readonly signal?: AbortSignal
  readonly detailTargets?: (capture: HarnessQueryCapture) => readonly string[]
  readonly graphTargets?: (source: QuerySource) => readonly GraphFactTarget[]
  readonly forMutation?: boolean
}

export interface HarnessQueryDomain {
  readonly capture: (source: ToolSource, options?: CaptureOptions) => Promise<HarnessQueryCapture>
  readonly presentRead?: (source: ToolSource, capture: RetainedCapture, nodeId?: string) => Promise<void>
}

export interface ReadNodeBinding {
  readonly nodeRef: string
  readonly nodeId: string
  readonly kind: string
}

export interface NodeProof {
  readonly nodeId: string
  readonly nodeDigest: string
  readonly captureId: string
  readonly querySourceDigest: string
}

export interface ObservedTable {
  readonly nodeId: string
  readonly nodeDigest: string
  readonly captureId: string
  readonly factsDigest: string
  readonly entries: TableEvidence['entries']
}

interface ReadPage {
  /** All that the model receives. */
  readonly public: UnknownRecord
  readonly nodeBindings: readonly ReadNodeBinding[]
  readonly nextCursor?: string
  readonly nextInternalCursor?: string
}

export interface DetailPage extends ReadPage {
  readonly nodeId: string
  readonly tableBindings?: ObservedTable
}

/** Every page of one node's detail, computed at once. */
export interface DetailRead extends DetailPage {
  readonly pages: readonly DetailPage[]
  readonly index: number
  readonly nodeProof: NodeProof
}

export interface FindPage extends ReadPage {
  readonly request: UnknownRecord
  /** The session without its source, which the capture holds. */
  readonly state: UnknownRecord
  readonly details?: readonly DetailRead[]
}

export interface GraphPage extends ReadPage {
  readonly objectBindings: readonly GraphObjectBinding[]
}

/** Every page of the objects that were found, computed at once. */
export interface GraphRead extends GraphPage {
  readonly pages: readonly GraphPage[]
  readonly index: number
}

/** As much of a capture as later pages need. */
export type RetainedCapture =
  | (Omit<HarnessQueryCapture, 'inventory' | 'nodeFacts' | 'nodeDetails' | 'mediaCatalogFacts' | 'graphFacts'> & {
      readonly inventory: Omit<CaptureInventory, 'entries'>
    })
  | {
      readonly inventory: Omit<CaptureInventory, 'entries'>
      readonly nodeReadProof: NodeProof
      readonly userInteractionRevision?: number
    }

export type NodeReadSchema = `assistant-main-node-read-v${1 | 2 | 3 | 4 | 5}`

/** What a read keeps in its preparation. Later pages, recovery and references come from it, never from the canvas. */
export interface NodeReadSnapshot {
  readonly schema: NodeReadSchema
  readonly source: ToolSource
  readonly capture: RetainedCapture
  readonly page: FindPage | DetailRead | GraphRead
}

/** A canvas node that a reference names. Members beside `nodeId` depend on what published it. */
export interface ResolvedNode {
  readonly nodeId: string
  readonly nodeRef?: string
  readonly kind?: string
  readonly layoutOrigin?: WorkflowPlacement
  /** Of a node that the task created, as it was then. */
  readonly dataDigest?: string
}

export interface TableReferences extends Omit<ObservedTable, 'entries'> {
  readonly entries: TableEvidence['entries']
  readonly sourceCalls: readonly string[]
}

/**
 * From a reference that an earlier result of the run published to the object. Each call proves the publishing result
 * again. A reference grants nothing, and says nothing about the object as it is now.
 */
export interface ReferenceResolvers {
  readonly resolveNode: (state: HarnessJournalState, nodeRef: string) => Promise<ResolvedNode>
  readonly resolveGraphObject: (
    state: HarnessJournalState,
    ref: string,
    kind: GraphObjectKind,
  ) => Promise<ResolvedGraphTarget>
  readonly resolveGraphObjects: (
    state: HarnessJournalState,
    requested: readonly { readonly ref: string; readonly kind: GraphObjectKind }[],
  ) => Promise<readonly ResolvedGraphTarget[]>
  readonly resolveTable: (
    state: HarnessJournalState,
    nodeRef: string,
    refs: readonly string[],
  ) => Promise<TableReferences>
}

/** All tools of a run take the resolvers of `canvas_read_node`: frames and transcripts resolve only there. */
export type NodeReadTool = HarnessToolDefinition & ReferenceResolvers
