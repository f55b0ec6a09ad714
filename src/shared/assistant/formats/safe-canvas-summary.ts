/*
 * Declares the shape of a canvas summary and the schema string that marks it; nothing here builds
 * or checks one. Nodes appear in two views, one with place and size and one with names, status and
 * link counts, and nodeRef is the member common to both. Only the schema, the text and the node
 * selection are required, so a reader must cope without the rest, including the revision members,
 * which Partial makes optional.
 */
import type { CanvasRevision, CreationContext } from './creation-context.ts'

export const SAFE_CANVAS_SUMMARY_SCHEMA = 'assistant-safe-canvas-summary-v1'

export interface SummaryNode {
  readonly nodeRef: string
  readonly type: string
  readonly locked: boolean
  readonly x: number
  readonly y: number
  readonly width: number
  readonly height: number
}

export interface SummaryEdge {
  readonly id: string
  readonly source: string
  /**
   * The member is required but may be null, so a reader has to handle an edge without a named
   * handle.
   */
  readonly sourceHandle: string | null
  readonly target: string
  readonly targetHandle: string | null
  readonly type: string
}

export interface OverviewNode {
  readonly alias: string
  readonly contentSignal: string
  readonly displayName: string
  readonly downstreamCount: number
  readonly upstreamCount: number
  readonly kind: string
  readonly nodeRef: string
  readonly selected: boolean
  readonly status: string
  readonly typeLabel: string
}

export interface CanvasOverview {
  readonly nodeCount: number
  readonly edgeCount: number
  readonly nodes: readonly OverviewNode[]
  readonly typeCounts: readonly { readonly count: number; readonly type: string }[]
  /**
   * When this is true, do not take the length of nodes for nodeCount.
   */
  readonly truncated: boolean
}

/** What a model may know of a canvas: no path, no address, no private model id. */
export interface SafeCanvasSummary extends Partial<CanvasRevision> {
  readonly schema: typeof SAFE_CANVAS_SUMMARY_SCHEMA
  readonly summary: string
  readonly selectedNodeCount: number
  readonly selectedNodeRefs: readonly string[]
  /** Everything below is missing when the page could not read its selection. */
  readonly scopeDigest?: string
  readonly interactionKind?: string
  readonly selectedEdgeCount?: number
  readonly selectedEdgeRefs?: readonly string[]
  readonly selectedGroupCount?: number
  readonly selectedGroupRefs?: readonly string[]
  readonly nodes?: readonly SummaryNode[]
  readonly visibleEdges?: readonly SummaryEdge[]
  readonly viewport?: { readonly x: number; readonly y: number; readonly scale: number }
  readonly contextDigest?: string
  readonly creationContext?: CreationContext
  readonly nodeCapabilityReadProtocol?: string
  /**
   * Typed as unknown, so a reader has to narrow it before use.
   */
  readonly nodeConfigurationCapabilities?: unknown
  readonly nodeCapabilityDescriptorProtocol?: string
  readonly nodeCapabilityDescriptorBindingV2?: unknown
  readonly nodeCapabilityDescriptorV1?: unknown
  readonly canvasOverview?: CanvasOverview
}
