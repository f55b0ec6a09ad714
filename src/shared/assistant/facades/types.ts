/*
 * Declares what the assistant facades take and return; nothing here runs. One captured canvas is
 * the common input of the planners and of the run-side generation compiler, which bind a node
 * reference and digest to the saved draft through it. Generation yields a request with a summary,
 * mutation yields a ready plan or a rejection told apart by status, and the outcome types take a
 * paid run's plan through reservation, expectation and check.
 */
import type { VerificationEvidence, ExecutionReceipt } from '#shared/canvas/assistant/types.ts'
import type { CanvasDraft, CanvasDraftNode, MediaKind } from '#shared/canvas/types.ts'
import type { GenerationCompilation, SavedGenerationRequest } from '#shared/generation/requests/from-saved.ts'
import type { NodeExecutionRequest } from '#shared/generation/requests/types.ts'
import type { UnknownRecord } from '#shared/kit/values.ts'
import type {
  MediaCatalogFacts,
  MediaConfigurationBundle,
  NodeConfigurationRequest,
  NodeConfigurationResolution,
  SafeMediaCatalogSnapshot,
} from '../catalogue/types.ts'
import type {
  AssistantGenerationReservation,
  AssistantGenerationSavedExpectation,
  AssistantRunIdentity,
  AssistantRunResult,
  WorkflowPlacement,
} from '../generation/types.ts'
import type { GraphBinding } from '../planners/graph-change-plan.ts'
import type { MutationChange } from '../plans/types.ts'
import type { NodeFacts } from '../query/build-source.ts'
import type { NodeDetailInput, NodeDetailSession } from '../query/node-detail.ts'
import type { QueryReferenceOwner, QuerySource } from '../query/types.ts'

// What the main process computes from a saved canvas exactly as the page does from the live one: one table of pure
// operations for each purpose.

/** The checked node capability descriptor of a capture. */
export type CapabilityDescriptor = UnknownRecord & { readonly mediaConfiguration?: SafeMediaCatalogSnapshot }

/**
 * The members must belong together: a binding needs the object in draft, its entry in querySource
 * and an equal reference from referenceOwner, and is null when one of them is missing.
 */
export interface CapturedCanvas {
  /** As saved. */
  readonly draft: CanvasDraft
  readonly querySource: QuerySource
  readonly descriptor: CapabilityDescriptor
  readonly referenceOwner: QueryReferenceOwner
  readonly runtimeKey: string
  readonly workflowScopeKey: string
  /** Needed for a change that depends on what the models accept. */
  readonly mediaCatalogFacts?: MediaCatalogFacts
}

/** What a card says of a generation before it has a price. */
export interface UnquotedSummary {
  /**
   * Passed on as given, while the model, spec and voice labels are trimmed and cut to 160
   * characters.
   */
  readonly nodeTitle: string
  readonly modelTitle: string
  /**
   * The label of the chosen spec, else its raw id, else a fixed default.
   */
  readonly specLabel: string
  /** As the user reads the voice that the node names. */
  readonly voiceLabel?: string
  /**
   * At most 1,000 characters; a blank source gives a fixed sentence instead.
   */
  readonly inputSummary: string
  readonly cost: { readonly quoteKind: 'unavailable' }
  /**
   * Set to true or left out, never false.
   */
  readonly replacesExistingOutput?: boolean
}

export interface OwnedNodeCompilation {
  readonly kind: MediaKind
  readonly inputSignature: string
  /** Its caller gives it an identity. */
  readonly request: Omit<NodeExecutionRequest, 'executionIdentity'>
  readonly confirmationSummary: UnquotedSummary
}

/**
 * Adds the id because the caller came with a reference, not an id.
 */
export interface AssistantCompilation extends OwnedNodeCompilation {
  readonly nodeId: string
}

export interface GenerationFacade {
  readonly readCanvasV3GenerationInputSignatureFromSaved: (draft: CanvasDraft, nodeId: string) => string
  readonly compileCanvasV3ManualGenerationFromSaved: (saved: SavedGenerationRequest) => GenerationCompilation
  readonly compileCanvasV3AssistantGenerationRequestV2: (
    input: CapturedCanvas & {
      /**
       * Optional in CapturedCanvas; the intersection makes it required here.
       */
      readonly mediaCatalogFacts: MediaCatalogFacts
      readonly nodeRef: string
      /**
       * Must match both the capture's entry for nodeRef and the digest of the node as the draft
       * holds it, or the call throws.
       */
      readonly nodeDigest: string
    },
  ) => AssistantCompilation
  readonly compileCanvasV3GenerationRequestFromOwnedNode: (input: {
    readonly draft: CanvasDraft
    readonly descriptor: CapabilityDescriptor
    readonly mediaCatalogFacts: MediaCatalogFacts
    readonly workflowScopeKey: string
    readonly nodeId: string
    /**
     * Ignored for an image. For another kind, its absence drops the commit binding from the
     * request.
     */
    readonly resultPolicy?: 'media-result-v1'
    /**
     * Counts only for a transcription, and only beside resultPolicy.
     */
    readonly textResultPolicy?: 'text-result-v1'
    readonly voiceConsent?: 'prepare'
    readonly title: string
  }) => OwnedNodeCompilation
}

/** The form into which every plan of a paid run is put before its outcome is checked. */
export interface GenerationActionPlan {
  readonly primitiveIntent: {
    readonly inputSignature: string
    readonly workflowScopeKey: string
    readonly generationPlan: {
      readonly planDigest: string
      readonly nodeId: string
      readonly kind: MediaKind
      /**
       * Only executionRequestId and generationAttemptId go into the reservation.
       */
      readonly executionIdentity: AssistantRunIdentity
      /**
       * Just the result policy is read from the binding; a plan without a binding reserves without
       * a policy.
       */
      readonly request: Partial<Pick<NodeExecutionRequest, 'generationCommitBinding'>>
      readonly workflowPlacement?: WorkflowPlacement
    }
  }
}

export interface OutcomeFacade {
  readonly canvasV3GenerationReservationFromPlanV2: (
    plan: GenerationActionPlan,
    startedAt: number,
  ) => AssistantGenerationReservation
  /**
   * False also when the node id is missing or doubled in the draft, or when the node's inputs no
   * longer give the plan's signature.
   */
  readonly verifyCanvasV3AssistantGenerationReservedSavedV2: (input: {
    readonly draft: CanvasDraft
    readonly actionPlan: GenerationActionPlan
  }) => boolean
  readonly buildCanvasV3AssistantGenerationSavedExpectationV2: (input: {
    readonly originalDraft: CanvasDraft
    readonly actionPlan: GenerationActionPlan
    readonly result: AssistantRunResult
    readonly taskId: string
    readonly outcomeDigest: string
  }) => AssistantGenerationSavedExpectation
  readonly verifyCanvasV3AssistantGenerationSavedOutcomeV2: (input: {
    readonly draft: CanvasDraft
    readonly expected: AssistantGenerationSavedExpectation
  }) => boolean
}

export interface PlanRejection {
  readonly status: 'rejected'
  readonly reason: string
  /**
   * Edge ids from the node update, object keys from the graph mutation; empty when a target could
   * not be bound.
   */
  readonly affectedIds: readonly string[]
}

interface ReadyPlan {
  readonly status: 'ready'
  readonly requiresConfirmation: boolean
  /**
   * The difference between beforeDraft and afterDraft, computed once planning has succeeded.
   */
  readonly changes: readonly MutationChange[]
  readonly actionTypes: readonly string[]
  readonly beforeDraft: CanvasDraft
  readonly afterDraft: CanvasDraft
}

export interface SavedNodeUpdatePlan extends ReadyPlan {
  readonly affectedEdgeIds: readonly string[]
  readonly affectedCellReferenceTargets: readonly unknown[]
}

export interface SavedGraphPlan extends ReadyPlan {
  /**
   * As the plan returns them; they can outnumber the target keys, since the scope may have been
   * widened.
   */
  readonly bindings: readonly GraphBinding[]
  /**
   * The caller's own operation object, not a copy.
   */
  readonly operation: UnknownRecord
}

export interface MutationFacade {
  readonly rebuildCanvasV3AssistantConfigurationBundleV2: (
    facts: MediaCatalogFacts,
    snapshot: SafeMediaCatalogSnapshot,
  ) => MediaConfigurationBundle
  readonly resolveCanvasV3AssistantNodeConfigurationV1: (
    input: MediaCatalogFacts & {
      readonly kind: MediaKind | 'text'
      readonly configuration?: NodeConfigurationRequest
    },
  ) => NodeConfigurationResolution
  /** As a receipt's evidence holds it for a created node. */
  readonly canvasV3AssistantNodeConfigurationDigestFromNodeV1: (node: CanvasDraftNode) => string
  readonly canvasV3AssistantCreatedNodeDigestV1: (node: CanvasDraftNode) => string
  readonly resolveAssistantExecutionReceiptEvidence: (input: {
    readonly draft: CanvasDraft
    readonly receipt: ExecutionReceipt
  }) => { readonly current: boolean; readonly evidence?: VerificationEvidence }
  /**
   * Rejects with target-binding-invalid when nodeRef and nodeDigest do not fit the same entry of
   * the capture.
   */
  readonly planCanvasV3AssistantSavedNodeUpdateV2: (
    input: CapturedCanvas & {
      readonly nodeRef: string
      readonly nodeDigest: string
      readonly operation: UnknownRecord
    },
  ) => SavedNodeUpdatePlan | PlanRejection
  /**
   * Plans once for the given keys and, if the scope proves incomplete, once more with the reported
   * ids added.
   */
  readonly planCanvasV3AssistantSavedGraphMutationV2: (
    input: CapturedCanvas & {
      /** "node:" and a node id each. */
      readonly targetKeys: readonly string[]
      readonly operation: UnknownRecord
      readonly layoutPlacementPolicy?: 'preserve-unselected-v1'
    },
  ) => SavedGraphPlan | PlanRejection
}

export interface NodeDetailFacts {
  readonly schema: string
  readonly identity: unknown
  readonly captureId: string
  /**
   * The word capture, a hyphen, then 36 characters that are lower-case hex digits or hyphens.
   */
  readonly detailId: string
  readonly nodeRef: string
  /**
   * Checked against the keys id, definitionId, status, frame and content.
   */
  readonly node: NodeFacts
  readonly selected: boolean
}

export interface DetailFacade {
  readonly cleanAssistantCanvasNodeDetailFactsV2: (facts: unknown) => NodeDetailFacts
  /**
   * nodeRef is omitted because it comes from the facts, which are checked again here even though
   * they are typed.
   */
  readonly createAssistantCanvasNodeDetailFromFactsV2: (
    input: Omit<NodeDetailInput, 'facts' | 'nodeRef' | 'transcriptText'> & { readonly facts: NodeDetailFacts },
  ) => NodeDetailSession
  readonly createCanvasV3AssistantNodeDetailSession: (input: NodeDetailInput) => NodeDetailSession
}

/**
 * The closed vocabulary of the catalogue; the question mark used in the table is gone by the time
 * a field carries one of these.
 */
export type ActionFieldType =
  | 'boolean'
  | 'finite-number'
  | 'node-kind'
  | 'selector'
  | 'string'
  | 'string-array'
  | 'table-rows'

export interface ActionCatalogField {
  readonly name: string
  readonly type: ActionFieldType
}

export interface ActionCatalogEntry {
  readonly actionId: string
  readonly description: string
  readonly riskLevel: string
  readonly requiredFields: readonly ActionCatalogField[]
  readonly optionalFields: readonly ActionCatalogField[]
  /**
   * Keyed by field name; empty when the entry limits no field to listed values.
   */
  readonly enums: Readonly<Record<string, readonly string[]>>
  readonly compactExample: UnknownRecord
  readonly verification: readonly string[]
}

export interface PortableFacade {
  readonly AGENT_V2_CANVAS_ACTION_CATALOG: readonly ActionCatalogEntry[]
  /**
   * Throws ASSISTANT_CANVAS_ACTION_INVALID for an action that cannot be normalized.
   */
  readonly normalizeAgentV2CanvasAction: (action: unknown) => UnknownRecord & { readonly type: string }
}
