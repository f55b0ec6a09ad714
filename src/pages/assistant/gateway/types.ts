import type { PageCatalogModel } from '#shared/generation/catalog/page-catalog.ts'
import type { CanvasRevision, CreationContext } from '#shared/assistant/formats/creation-context.ts'
import type { SummaryEdge } from '#shared/assistant/formats/safe-canvas-summary.ts'
import type {
  MediaCatalogFacts,
  MediaConfigurationBundle,
  SafeMediaCatalogSnapshot,
} from '#shared/assistant/catalogue/types.ts'
import type {
  AssistantGenerationDelivery,
  AssistantGenerationReservation,
  DeliveryOutcome,
} from '#shared/assistant/generation/types.ts'
import type { CanvasScope } from '#shared/kit/runtime-scopes.ts'
import type { SceneInteraction, SceneSnapshot, SelectionTarget } from '#shared/canvas/scene/types.ts'
import type { CanvasDraft, DraftViewport, Point, Size } from '#shared/canvas/types.ts'
import type { UnknownRecord } from '#shared/kit/values.ts'

/** The scene's revisions and selection at one moment. */
export interface CanvasContextProjection {
  readonly contentRevision: number
  readonly geometryRevision: number
  readonly sceneRevision: number
  readonly interactionKind: SceneInteraction['kind']
  readonly selection: {
    readonly nodeIds: readonly string[]
    readonly edgeIds: readonly string[]
    readonly groupIds: readonly string[]
    readonly primaryTarget: SelectionTarget | null
    readonly selectionRevision: number
  }
}

/** One moment of the shown canvas: its parts agree with each other. */
export interface CanvasContextSource {
  /** The page's private key; requests and summaries carry its public form. */
  readonly workflowScopeKey: string
  readonly runtimeKey: string
  readonly projection: CanvasContextProjection
  readonly draft: CanvasDraft
  readonly snapshot: SceneSnapshot
}

export interface CanvasContextBinding {
  readonly runtimeKey: string
  readonly workflowScopeKey: string
  readonly canvasRevision: CanvasRevision
}

export interface FocusInsets {
  readonly top: number
  readonly right: number
  readonly bottom: number
  readonly left: number
}

export interface AuthorizedTransitionRequest {
  readonly workflowScopeKey: string
  readonly actionTypes: readonly string[]
  readonly expectedActionTypes: readonly string[]
  readonly requiredActionTypes?: readonly string[]
  readonly beforeDraft: CanvasDraft
  readonly afterDraft: CanvasDraft
  readonly authorizationStatus: 'authorized' | (string & {})
  readonly preflightStatus: 'passed' | (string & {})
  readonly confirmationGranted: boolean
  readonly requiresConfirmation: boolean
  readonly executionKey: string
  readonly proposalId: string
  readonly transactionId: string
  /** Puts an inserted object back to its old place among its neighbours. */
  readonly restoreInsertedOrder?: boolean
}

export interface ScopeMismatch {
  readonly status: 'scope-mismatch'
  readonly expectedWorkflowScopeKey: string
  readonly receivedWorkflowScopeKey: string
  readonly reason: 'disposed' | 'workflow-scope-mismatch'
}

export interface TransitionRejection {
  readonly status: 'rejected'
  readonly transactionId: string
  readonly reason: string
  readonly stage: 'sync' | 'adapter' | 'scene'
}

interface CommittedIdentity {
  readonly transactionId: string
  readonly executionKey: string
  readonly baseRevision: number
  readonly nextRevision: number
}

export type TransitionResult =
  | (CommittedIdentity & {
      readonly status: 'committed'
      readonly changedIds: readonly string[]
      readonly contentChanged: boolean
      readonly geometryChanged: boolean
      readonly selectionChanged: boolean
      readonly viewportChanged: boolean
      readonly activeEditorChanged: boolean
      readonly draft: CanvasDraft
    })
  /** The scene holds the change; the draft may not. */
  | (CommittedIdentity & { readonly status: 'committed-sync-failed'; readonly reason: string; readonly stage: 'sync' })
  | TransitionRejection
  | {
      readonly status: 'busy'
      readonly transactionId: string
      readonly executionKey: string
      readonly reason: 'active-gesture'
    }
  | {
      readonly status: 'duplicate'
      readonly transactionId: string
      readonly executionKey?: string
      readonly reason: string
      readonly draft: CanvasDraft
    }
  | { readonly status: 'unsupported'; readonly unsupportedActionTypes: readonly string[] }
  | ScopeMismatch

export interface UndoIdentity {
  readonly canvasTransactionId: string
  readonly executionKey: string
  readonly undoTransactionId: string
}

export type UndoTransitionResult =
  | (UndoIdentity &
      (
        | {
            readonly status: 'undone' | 'undo-readback'
            readonly baseRevision: number
            readonly nextRevision: number
            readonly changedIds: readonly string[]
            readonly draft: CanvasDraft
            /** Given by an undo that wrote a receipt of its own. */
            readonly receiptExecutionKey?: string
            readonly receiptId?: string
          }
        | { readonly status: 'transaction-not-found' | 'duplicate-undo' | 'execution-key-mismatch' | 'history-stale' }
        | { readonly status: 'busy'; readonly reason: 'active-gesture' }
        | {
            readonly status: 'rejected'
            readonly reason: string
            readonly stage: 'scene' | 'sync'
            /** Both given once the undo has been committed, so that nobody takes it for undone work. */
            readonly baseRevision?: number
            readonly nextRevision?: number
          }
      ))
  | ScopeMismatch

/** The workspace's hooks into the canvas that the page shows. */
export interface AssistantCanvasHost {
  readonly getDraft: () => CanvasDraft
  /** Writes what open editors hold into the draft, and leaves them open. */
  readonly prepareDraft?: () => CanvasDraft
  readonly pendingTargetClarificationRef: { current: UnknownRecord | null }
  readonly getCurrentCanvasTargetIds?: () => readonly string[]
  readonly getAssistantCanvasScope?: () => CanvasScope | null
  readonly getAssistantContextSource?: () => CanvasContextSource | null
  readonly getAssistantContextProjection?: () => CanvasContextProjection | null
  readonly getAssistantContextBinding?: () => CanvasContextBinding | null
  readonly commitAuthorizedSceneDraft?: (
    request: Omit<AuthorizedTransitionRequest, 'workflowScopeKey'>,
  ) => TransitionResult
  readonly getCanvasSize?: () => Size
  readonly canvasSize: Size
  readonly focusInsets: FocusInsets
  readonly getInsertionPoint?: () => Point | undefined
  readonly getViewport: () => DraftViewport
  readonly audioModelOptions: readonly PageCatalogModel[]
  readonly imageModelOptions: readonly PageCatalogModel[]
  readonly videoModelOptions: readonly PageCatalogModel[]
}

/** A canvas taken at one moment, frozen all the way down. */
export interface AssistantCanvasCapture {
  readonly source?: CanvasContextSource
  readonly scope: CanvasScope
  readonly draft: CanvasDraft
  readonly runtime: SceneSnapshot
  readonly projection: CanvasContextProjection
  readonly mediaCatalogFacts: MediaCatalogFacts
  readonly mediaBundle: MediaConfigurationBundle
  readonly geometry: { readonly canvasSize: Size; readonly focusInsets: FocusInsets }
  readonly workflowScopeKey: string
}

export interface CanvasBinding extends CanvasRevision {
  readonly status: 'current'
  readonly interactionKind: string
  readonly selectedNodeIds: readonly string[]
  readonly selectedEdgeIds: readonly string[]
  readonly selectedGroupIds: readonly string[]
  readonly nodes: readonly SelectedNodeFrame[]
  readonly visibleEdges: readonly SummaryEdge[]
  readonly viewport: DraftViewport
  readonly scopeDigest: string
  readonly workflowScopeKey: string
  /** Only while the canvas is idle. */
  readonly creationContext?: CreationContext
  readonly contextDigest: string
  readonly nodeConfigurationCapabilities: SafeMediaCatalogSnapshot
  readonly preservedSceneDigest?: string
}

export interface SelectedNodeFrame extends Point, Size {
  readonly id: string
  readonly type: string
  readonly logicalX: number
  readonly logicalY: number
  readonly locked: boolean
}

/** Carries out the deliveries of paid runs on the shown canvas. */
export interface GenerationDeliveryRunner {
  readonly run: (delivery: AssistantGenerationDelivery) => Promise<DeliveryOutcome>
  readonly waitForIdle: () => Promise<{ readonly ready: boolean; readonly waited: boolean }>
  readonly acceptTask: (accepted: {
    readonly reservation: AssistantGenerationReservation
    readonly taskId: string
  }) => boolean
  readonly pauseTask: (reservation: AssistantGenerationReservation) => boolean
  readonly dispose: () => void
}

/** The only way by which the assistant changes the scene of a shown canvas. */
export interface CanvasRuntimeGateway {
  readonly contractMarker: string
  readonly runtimeKey: string
  readonly workflowScopeKey: string
  readonly commitAuthorizedTransition: (
    request: AuthorizedTransitionRequest,
    options?: { readonly preparedDraft?: CanvasDraft },
  ) => TransitionResult
  readonly undoAuthorizedTransition: (
    request: UndoIdentity & { readonly workflowScopeKey: string; readonly recovery?: unknown },
  ) => UndoTransitionResult
  readonly adoptMetadataDraft: (request: {
    readonly workflowScopeKey: string
    readonly draft: CanvasDraft
  }) => { readonly status: 'adopted'; readonly draft: CanvasDraft } | TransitionRejection | ScopeMismatch
  readonly installFrameArtifacts: (delivery: unknown) => boolean
  readonly runGenerationDeliveryV2: GenerationDeliveryRunner['run']
  readonly waitForGenerationIdle: GenerationDeliveryRunner['waitForIdle']
  readonly acceptGenerationTaskV1: GenerationDeliveryRunner['acceptTask']
  readonly pauseGenerationTaskV1: GenerationDeliveryRunner['pauseTask']
  /** The next save writes the canvas even if nothing has changed since it was opened. */
  readonly markUnsaved: () => void
  readonly captureContextProjection: () => CanvasContextProjection | null
  readonly captureContextSource: () => CanvasContextSource | null
  readonly getCurrentContextBinding: () => CanvasContextBinding | null
  readonly dispose: () => void
}
