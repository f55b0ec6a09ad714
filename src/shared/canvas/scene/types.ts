import type { UnknownRecord } from '#shared/kit/values.ts'
import type { Frame, Point } from '../types.ts'
import type { FrozenMap } from './frozen-map.ts'

// The runtime scene. Everything here is frozen; a record that did not change stays the same object.

export interface PersistenceRef {
  readonly canonicalDefinitionId: string
  readonly canonicalDefinitionVersion: number
  readonly draftId: string
  readonly draftType: string
  readonly sourceIndex: number
}

export interface RuntimeNode {
  readonly id: string
  /** The draft type for nodes made from a draft; the canonical builtin id is accepted everywhere too. */
  readonly definitionId: string
  readonly definitionVersion: number
  readonly frame: Frame
  readonly zIndex: number
  /** The draft node's data. */
  readonly content: UnknownRecord
  readonly resourceRefs: readonly unknown[]
  readonly persistenceRef: PersistenceRef
  readonly status: 'normal' | 'unknown' | 'invalid'
}

export interface RuntimeEdge {
  readonly id: string
  /** A node, or a group that stands for its members. */
  readonly fromNodeId: string
  readonly fromPortId: string
  readonly toNodeId: string
  readonly toPortId: string
  readonly relationshipType?: string
}

export interface RuntimeGroup {
  /** The member shown while the group is collapsed. */
  readonly activeMemberId?: string
  readonly id: string
  readonly frame: Frame
  readonly memberIds: readonly string[]
  readonly collapsed: boolean
  readonly title: string
  readonly category?: string
  readonly surfaceColorId?: string
  readonly zIndex: number
}

export type SceneItemKind = 'node' | 'edge' | 'group'

export interface SelectionTarget {
  readonly kind: SceneItemKind
  readonly id: string
}

export interface SceneSelection {
  readonly nodeIds: ReadonlySet<string>
  readonly edgeIds: ReadonlySet<string>
  readonly groupIds: ReadonlySet<string>
  readonly primaryTarget: SelectionTarget | null
  readonly selectionRevision: number
}

export interface ViewportMetrics {
  readonly width: number
  readonly height: number
  readonly deviceScaleFactor: number
}

/** A world point p is drawn at p × zoom + (x, y). */
export interface SceneViewport extends ViewportMetrics {
  readonly x: number
  readonly y: number
  readonly zoom: number
}

export type SceneInteraction =
  | { readonly kind: 'idle' }
  | { readonly kind: 'panning' | 'zooming' | 'dragging'; readonly gestureId: string }
  | { readonly kind: 'connecting'; readonly gestureId: string; readonly pointerWorld: Point | null }

export interface SceneEditor {
  readonly kind: string
  readonly nodeId: string
}

export interface SceneRevisions {
  readonly contentRevision: number
  readonly geometryRevision: number
  /** Counts the transactions that must reach the saved draft. */
  readonly sceneRevision: number
}

export interface SceneSnapshot extends SceneRevisions {
  readonly activeEditor: SceneEditor | null
  readonly edgesById: FrozenMap<string, RuntimeEdge>
  readonly groupsById: FrozenMap<string, RuntimeGroup>
  readonly interaction: SceneInteraction
  /** In the order of the draft's list. `nodesById.changedKeys(earlier)` costs only what changed. */
  readonly nodesById: FrozenMap<string, RuntimeNode>
  readonly schemaVersion: string
  readonly selection: SceneSelection
  readonly viewport: SceneViewport
}

/** Per collection removals come first, so an id that is removed and upserted moves to the end. */
export interface SceneDelta {
  readonly nodeUpserts?: ReadonlyMap<string, RuntimeNode>
  readonly edgeUpserts?: ReadonlyMap<string, RuntimeEdge>
  readonly groupUpserts?: ReadonlyMap<string, RuntimeGroup>
  readonly nodeRemovals?: readonly string[]
  readonly edgeRemovals?: readonly string[]
  readonly groupRemovals?: readonly string[]
  readonly viewport?: SceneViewport
  readonly selection?: SceneSelection
  readonly interaction?: SceneInteraction
}

/** "product-bridge" is the family of the assistant's changes. */
export type CommandFamily = 'scene' | 'content' | 'geometry' | 'interaction' | 'product-bridge'
/** Saved and undoable; saved only; neither. */
export type Persistence = 'persistent-user' | 'persistent-system' | 'transient'
export type TransactionSource = 'user' | 'assistant' | 'system'
export type CommandCheck = { readonly valid: true } | { readonly valid: false; readonly reason: string }

export interface CommandContext {
  readonly commandIndex: number
  readonly source: TransactionSource
  readonly transactionId: string
}

export interface ChangeFlags {
  readonly geometryChanged: boolean
  readonly contentChanged: boolean
  readonly selectionChanged: boolean
}

export interface SceneCommand extends ChangeFlags {
  readonly id: string
  readonly family: CommandFamily
  readonly persistence: Persistence
  readonly changedIds: readonly string[]
  readonly apply: (snapshot: SceneSnapshot, context?: CommandContext) => SceneSnapshot
  /** Required of a "persistent-user" command. */
  readonly invert?: (before: SceneSnapshot, after: SceneSnapshot) => SceneCommand
  readonly validate?: (snapshot: SceneSnapshot) => CommandCheck
}

export interface SceneTransaction {
  readonly transactionId: string
  /** The `sceneRevision` that the commands were built on. */
  readonly baseRevision: number
  readonly source: TransactionSource
  readonly commands: readonly SceneCommand[]
  readonly executionKey?: string
  /** Edits that name the same step are undone as one. */
  readonly step?: string
}

export interface TransactionReceipt extends ChangeFlags {
  readonly baseRevision: number
  readonly changedIds: readonly string[]
  readonly commands: readonly SceneCommand[]
  readonly draftSyncRequired: boolean
  readonly executionKey?: string
  readonly historyEntryRequired: boolean
  /** The last command's inverse first. */
  readonly inverseCommands: readonly SceneCommand[]
  readonly nextRevision: number
  readonly persistenceClasses: readonly Persistence[]
  readonly source: TransactionSource
  readonly step?: string
  readonly transactionId: string
}

export interface CommittedResult {
  readonly receipt: TransactionReceipt
  readonly snapshot: SceneSnapshot
  readonly status: 'committed'
  readonly transactionId: string
}

export type RejectionReason =
  | 'invalid-transaction'
  | 'empty-transaction'
  | 'stale-base-revision'
  | 'invalid-command'
  | 'command-rejected'
  | 'command-failed'
  | 'inverse-command-failed'
  | 'gesture-already-active'
  | 'gesture-not-active'
  | 'nothing-to-undo'
  | 'nothing-to-redo'

export interface RejectedResult {
  readonly baseRevision: number
  readonly commandId?: string
  readonly currentRevision: number
  readonly detail?: string
  readonly reason: RejectionReason
  readonly status: 'rejected'
  readonly transactionId: string
}

/** A sound transaction that the store did not apply, and never will unless it is dispatched again. */
export interface DeclinedResult {
  readonly currentRevision: number
  readonly executionKey?: string
  readonly reason: 'gesture-active' | 'gesture-holds-ids' | 'transaction-already-applied'
  readonly status: 'busy' | 'conflict' | 'duplicate'
  readonly transactionId: string
}

export type DispatchResult = CommittedResult | RejectedResult | DeclinedResult

export type GestureResult =
  | { readonly status: 'started' | 'canceled'; readonly gestureId: string }
  | {
      readonly status: 'rejected'
      readonly gestureId: string
      readonly reason: 'gesture-already-active' | 'gesture-not-active'
    }

export interface HistorySnapshot {
  readonly canRedo: boolean
  readonly canUndo: boolean
  /** The number of entries that can be undone. */
  readonly cursor: number
  readonly size: number
  /** Oldest first. */
  readonly transactionIds: readonly string[]
}

export interface TransactionActivity extends ChangeFlags {
  readonly source: TransactionSource
  readonly status: 'completed' | 'busy' | 'rejected'
  readonly code: 'CANVAS_REVISION_CHANGED' | 'CANVAS_BUSY' | 'UNKNOWN' | 'NONE'
  readonly sceneRevisionBefore: number
  readonly sceneRevisionAfter: number
  readonly nodeIds: readonly string[]
}

export interface SceneStore {
  readonly getSnapshot: () => SceneSnapshot
  /** Listeners hear of every new snapshot and of the end of a gesture. */
  readonly subscribe: (listener: () => void) => () => void
  readonly observeTransactions: (listener: (activity: TransactionActivity) => void) => () => void
  /**
   * Goes on beside a gesture (previews come this way), except that the assistant is "busy"
   * and a saved change of geometry to something the gesture holds is a "conflict".
   */
  readonly dispatchTransaction: (transaction: SceneTransaction) => DispatchResult
  /** "busy" during any gesture. */
  readonly dispatchImmediate: (transaction: SceneTransaction) => DispatchResult
  readonly beginGesture: (gesture: {
    readonly gestureId: string
    readonly changedIds: Iterable<string>
  }) => GestureResult
  /** The gesture stays open unless its transaction commits. */
  readonly commitGesture: (commit: {
    readonly gestureId: string
    readonly transaction: SceneTransaction
  }) => DispatchResult
  /** Ends the gesture; putting its previews back is the caller's work. */
  readonly cancelGesture: (gestureId: string) => GestureResult
  readonly hasActiveGesture: () => boolean
  readonly canUndo: () => boolean
  readonly canRedo: () => boolean
  readonly getHistorySnapshot: () => HistorySnapshot
  /** The caller syncs the draft after a committed step. */
  readonly undo: (step: { readonly transactionId: string }) => DispatchResult
  readonly redo: (step: { readonly transactionId: string }) => DispatchResult
}
