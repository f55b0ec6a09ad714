/*
 * Describes the records that pass between a canvas source, a query session and its reader. A
 * source pairs private ids with descriptors; a request with a filter selects among them, and a
 * page carries the descriptors alone. References and cursors link the records, while digests tie
 * pages, cursors and exported sessions to one snapshot. All members are readonly, and sessions
 * hand out frozen copies.
 */
import type { RunScope } from '#shared/kit/runtime-scopes.ts'
import type { UnknownRecord } from '#shared/kit/values.ts'
import type { CanvasRevision } from '../formats/creation-context.ts'
import type { PrivateReference, QueryObjectKind, QueryScope } from '../formats/main-canvas.ts'

export type { QueryScope }

// The assistant reads a canvas through these records and never sees a private id.

export interface QuerySourceBinding {
  readonly scope: QueryScope
  readonly canvasRevision: CanvasRevision
  readonly catalogRevision: string
  readonly descriptorDigest: string
  /**
   * Covers the node, group and edge lists, so that any change in them makes another snapshot.
   */
  readonly sourceDigest: string
  /**
   * Left out of the snapshot digest: checking the same canvas again keeps its cursors usable.
   */
  readonly checkedAt: number
}

export interface NodeDescriptor {
  readonly nodeRef: string
  readonly kind: string
  readonly title: string
  readonly status: string
  readonly nodeDigest: string
  /**
   * Searched together with the title by the text filter.
   */
  readonly contentSignal: string
  /**
   * The group filter looks here and not in the group's `memberRefs`.
   */
  readonly groupRefs: readonly string[]
  readonly editableSummary: unknown
  /**
   * The relation filter reads `incoming` and `outgoing` from it and asks only whether they are
   * truthy, so a count of 0 is the same as false.
   */
  readonly relationSummary: UnknownRecord
  readonly presentation: unknown
  readonly availability: unknown
}

export interface GroupDescriptor {
  readonly groupRef: string
  readonly title: string
  readonly category: string | null
  readonly locked: boolean
  readonly collapsed: boolean
  readonly memberCount: number
  readonly groupDigest: string
}

export interface EdgeDescriptor {
  readonly edgeRef: string
  /** One of the two sources is set. */
  readonly sourceNodeRef: string | null
  /**
   * When this is set, the group's first matched member stands for the source end in placing the
   * link.
   */
  readonly sourceGroupRef: string | null
  readonly targetNodeRef: string
  readonly sourcePort: string
  readonly targetPort: string
  readonly relationshipState: string
  readonly edgeDigest: string
}

/**
 * The id serves to check the descriptor's reference; pages take the descriptor only.
 */
export interface QueryNodeEntry {
  readonly privateId: string
  readonly descriptor: NodeDescriptor
}
export interface QueryGroupEntry {
  readonly privateId: string
  readonly descriptor: GroupDescriptor
  /**
   * Their order decides which members share a page, as they are cut in runs of 32.
   */
  readonly memberRefs: readonly string[]
}
export interface QueryEdgeEntry {
  readonly privateId: string
  readonly descriptor: EdgeDescriptor
  readonly sourcePortId: string
  readonly targetPortId: string
}

export interface QuerySource {
  readonly schema: 'canvas-v3-assistant-query-source-v1'
  readonly binding: QuerySourceBinding
  readonly readAt: number
  /**
   * Must be later than `readAt`. A binding checked at this very moment is still accepted.
   */
  readonly expiresAt: number
  readonly snapshotDigest: string
  /** In canvas order, which is the order of every result. */
  readonly nodes: readonly QueryNodeEntry[]
  readonly groups: readonly QueryGroupEntry[]
  readonly edges: readonly QueryEdgeEntry[]
}

export interface QueryCursorFacts {
  readonly snapshotDigest: string
  readonly queryDigest: string
  /**
   * Counts matched nodes, not all nodes of the canvas.
   */
  readonly nodeOffset: number
  /**
   * Counts pages of links and groups within the node window, not single relations.
   */
  readonly relationOffset: number
}

/** Mints the opaque references of one capture: the same one for the same object, never its id. */
export interface QueryReferenceOwner {
  /**
   * Must answer the same each time: `queryRef` asks twice and fails on a difference.
   */
  readonly ref: (kind: QueryObjectKind, privateId: string) => string
  readonly cursor: (facts: QueryCursorFacts) => string
}

/** A capture's private table from references to ids. Its seed never leaves the main process. */
export interface ExportedQueryReferences {
  readonly schema: 'assistant-canvas-query-references-v2'
  readonly scope: RunScope
  readonly captureId: string
  readonly seed: string
  readonly references: readonly (PrivateReference & { readonly ref: string })[]
  readonly cursors: readonly (QueryCursorFacts & { readonly cursor: string })[]
  readonly recordDigest: string
}

/**
 * An absent member sets no restriction; those present must all hold.
 */
export interface QueryFilter {
  readonly kinds?: readonly string[]
  readonly statuses?: readonly string[]
  readonly titleOrContentSignal?: string
  readonly groupRef?: string
  readonly relation?: 'incoming' | 'outgoing' | 'connected' | 'isolated'
}

export interface QueryRequest {
  readonly schema: 'assistant-canvas-node-capability-v1'
  readonly scope: QueryScope
  /**
   * Optional on a first request, required beside a cursor.
   */
  readonly snapshotDigest?: string
  readonly canvasRevision?: CanvasRevision
  readonly cursor?: string
  /**
   * From 1 to 32, and unchanged along a chain of cursors.
   */
  readonly limit: number
  readonly filter: QueryFilter
  readonly order: 'canvas-order'
}

export interface QueryPage {
  readonly schema: 'assistant-canvas-node-capability-v1'
  readonly scope: QueryScope
  readonly canvasRevision: CanvasRevision
  readonly catalogRevision: string
  readonly descriptorDigest: string
  readonly readAt: number
  readonly snapshotDigest: string
  /**
   * Empty on the further relation pages of a window, so that nodes are not sent twice.
   */
  readonly descriptors: readonly NodeDescriptor[]
  /**
   * Holds at most one group, with one run of its members.
   */
  readonly groups: readonly (GroupDescriptor & {
    readonly memberOffset: number
    readonly memberRefsPage: readonly string[]
    readonly nextMemberCursor?: string
  })[]
  readonly edges: readonly EdgeDescriptor[]
  readonly nextCursor?: string
  /**
   * True exactly when there is no `nextCursor`.
   */
  readonly complete: boolean
  readonly limits: Readonly<Record<'nodes' | 'groupMembers' | 'edges' | 'responseUtf8Bytes' | 'contentSignal', number>>
  /**
   * Totals of the whole result, not of this page; a group spread over several pages counts once.
   */
  readonly counts: Readonly<
    Record<'canvasNodeCount' | 'matchedNodeCount' | 'relatedGroupCount' | 'relatedEdgeCount', number>
  >
  readonly pageDigest: string
}

export interface QuerySessionState {
  readonly schema: 'canvas-v3-assistant-query-session-v1'
  readonly source: QuerySource
  /**
   * Without the snapshot digest, which the source beside them supplies.
   */
  readonly cursors: readonly (Omit<QueryCursorFacts, 'snapshotDigest'> & { readonly cursor: string })[]
  readonly stateDigest: string
}

export interface CanvasQuerySession {
  readonly read: (request: QueryRequest, current: QuerySourceBinding) => QueryPage
  /**
   * Later reads may issue more cursors, which an earlier export does not hold.
   */
  readonly exportState: () => QuerySessionState
}
