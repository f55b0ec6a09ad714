import type { JournalEntry, RuntimeJournal } from '#main/platform/files/journal.ts'
import type { JournalRecord } from '#main/platform/files/journal-records.ts'
import type { Steps } from '#shared/kit/steps.ts'
import type { CloudInputTokenBudget, CloudProcessStreamCapability } from '#shared/models/cloud/assistant-context.ts'
import type { RunScope } from '#shared/kit/runtime-scopes.ts'
import type { UnknownRecord } from '#shared/kit/values.ts'
import type { AcceptedToolIdentity } from '../records/tools/accepted-identity.ts'

// What the parts of a cloud run write alike. Each family of tool records keeps its own fields in one member of
// `ProviderProcessToolRecord`, typed by its folder; everybody else sees it as an opaque record.

export interface ProviderProcessRunIdentity {
  readonly scope: RunScope
  readonly requestId: string
  readonly clientRunId: string
  readonly requestDigest: string
  readonly capability: CloudProcessStreamCapability
  readonly createdAt: number
  readonly generationKey?: string
  readonly modelCallRef?: string
}

/** What a run was started with, frozen with it; every grant and plan is bound to its digest. */
export interface ProviderStartDescriptor {
  readonly toolCatalogVersion?: 'assistant-tool-capability-catalog-v1' | 'assistant-tool-capability-catalog-v2'
  readonly nodeCapabilityDescriptorDigest?: string
  readonly nodeCapabilityCatalogRevision?: string
  readonly nodeCapabilityScopeDigest?: string
  readonly appId: string
  readonly modelId: string
  readonly taskType: 'assistant.chat'
  readonly prompt: string
  readonly actionContract: string
  readonly toolDeclarations: readonly UnknownRecord[]
  readonly toolNames: readonly string[]
  readonly actionPermissions: readonly string[]
  readonly safeCanvasSummary: UnknownRecord
  readonly assistantModeId?: string
  readonly toolGrantDigest?: string
  readonly contextTokens?: number
  readonly inputTokenBudget?: CloudInputTokenBudget
  readonly requestBodyDigest?: string
  readonly modelCallRef?: string
  readonly finalItemId?: string
}

/** The owner of a change that one tool call makes to the canvas. */
export interface ToolOwnerIdentity extends AcceptedToolIdentity {
  readonly actionId: string
  readonly executionKey: string
  readonly intentDigest: string
  readonly actionGrantDigest: string
}

/** A sealed outcome of a call that never reached the page. */
export type OutcomeReference = AcceptedToolIdentity & { readonly outcomeDigest: string }

/** The handle on a prepared action outside its owner; it carries no authority. */
export interface CanvasActionReference {
  readonly scope: RunScope
  readonly actionRef: string
  readonly executionKey: string
  readonly intentDigest: string
  readonly actionGrantDigest: string
}

export type ToolExecutionState = 'requested' | 'executing' | 'succeeded' | 'failed' | 'rejected' | 'cancelled'
export type ToolSubmissionState = 'not-ready' | 'ready' | 'submitting' | 'submitted'

/** The public entry of one tool call. The members after `owner` are there for private reads alone. */
export interface ProviderProcessToolRecord {
  readonly toolCallId: string
  readonly requestSequence: number
  readonly nameDigest: string
  readonly executionState: ToolExecutionState
  readonly submissionState: ToolSubmissionState
  readonly receiptId?: string
  readonly resultItemId?: string
  readonly resultDigest?: string
  readonly owner: UnknownRecord & { readonly state: string; readonly schema?: string }
  readonly preclaim?: UnknownRecord
  readonly ownerExecution?: UnknownRecord
  readonly ownerExecutionV2?: UnknownRecord
  readonly preclaimExecutionV2?: UnknownRecord
  readonly ownerQueryV2?: UnknownRecord
  readonly ownerRetainedV2?: UnknownRecord
}

export interface ProviderProcessRunState {
  readonly generation: number
  readonly identity: ProviderProcessRunIdentity
  readonly inputAdmission: { readonly requestBodyDigest: string; readonly snapshot?: UnknownRecord } | null
  readonly providerRunId: string
  readonly phase: string
  readonly detached: { readonly reasonCode: string; readonly phase: string } | null
  readonly cancelIntent: { readonly state: 'none' | 'requested' | 'confirmed' }
  readonly finalization: {
    readonly phase: 'none' | 'provider-terminal' | 'projecting' | 'message-committed' | 'finalized'
    readonly disposition?: 'clarification'
    readonly modelCallRef?: string
    readonly itemId?: string
    readonly evidenceDigest?: string
  }
  readonly afterSequence: number
  readonly eventDigest: string
  readonly projectedSequence: number
  readonly projectedDigest: string
  readonly startAttempts: number
  readonly resumeAttempts: number
  /** "local" when the run was ended here, whatever the service still did with it. */
  readonly terminal: {
    readonly type: 'terminal' | 'error' | 'cancel' | 'local'
    readonly reasonCode?: string
  } | null
  readonly tools: readonly ProviderProcessToolRecord[]
}

/** The entry while a journal is folded. Nested values are replaced, never changed: states of a prefix share them. */
export type FoldedTool = {
  toolCallId: string
  requestSequence: number
  nameDigest: string
  executionState: ToolExecutionState
  submissionState: ToolSubmissionState
  ownerState: string
} & { [field: string]: unknown }

export type FoldState = Omit<
  { -readonly [Key in keyof ProviderProcessRunState]: ProviderProcessRunState[Key] },
  'identity' | 'tools'
> & {
  /** Null until the run is prepared. */
  identity: ProviderProcessRunIdentity | null
  tools: Map<string, FoldedTool>
}

/**
 * Applies a record of its family, or answers false. A record that does not fit throws: then the journal is unreadable.
 * What takes long is done in steps.
 */
export type FoldRecord = (
  state: FoldState,
  record: JournalRecord,
  scope: RunScope,
  priorRecords: () => readonly JournalRecord[],
  startDescriptor?: ProviderStartDescriptor,
) => boolean | Steps<boolean>

/** The longest part of a journal that was folded before, so that only what is new is folded. */
export interface FoldPrefixCache {
  readonly begin: (records: readonly JournalRecord[]) => {
    readonly startIndex: number
    readonly state: FoldState | undefined
  }
  readonly finish: (records: readonly JournalRecord[], state: FoldState, startIndex: number) => void
}

/** A family of tool records: how they fold, how their entry is shown and which operations write them. */
export interface RecordFamily {
  readonly foldRecord?: FoldRecord
  /** Shows an entry of its own; any other it leaves to `next`. Families are asked in the order of their list. */
  readonly projectTool?: (
    tool: FoldedTool,
    includePrivate: boolean,
    next: () => ProviderProcessToolRecord,
  ) => ProviderProcessToolRecord
  readonly operations?: (ports: ProcessStorePorts) => Readonly<Record<string, ProcessStoreOperation>>
}

/** What a read of the process store answers: a journal that does not fold is "corrupt", not a failure. */
export type ReadAnswer<Value> = ({ readonly status: 'ok' } & Value) | { readonly status: 'missing' | 'corrupt' }

export type ProcessStoreOperation = (input: unknown, hooks?: object) => Promise<unknown>

/** One model call of a run. A later one proves that the question of the call before it was answered. */
export interface GenerationEntry {
  readonly generation: number
  readonly generationKey: string
  readonly identity: ProviderProcessRunIdentity
  readonly generationProof?: Readonly<Record<string, string>>
  /** Made up for a run that was written before there was a ledger. */
  readonly legacy?: true
}

/** The journal of one generation of a run. */
export interface RoutedRun {
  readonly journal: RuntimeJournal
  readonly ownerDigest: string
  readonly scope: RunScope
  readonly generation: number
  readonly generationKey: string
  readonly entry?: GenerationEntry
}

/** What the process store hands to the stores of the families. They never call its public operations meanwhile. */
export interface ProcessStorePorts {
  readonly withCurrent: <Result>(
    scope: RunScope,
    requestId: string,
    operation: (routed: RoutedRun) => Promise<Result>,
  ) => Promise<Result>
  readonly withHistory: <Result>(
    scope: RunScope,
    operation: (routes: readonly RoutedRun[]) => Promise<Result>,
  ) => Promise<Result>
  readonly readRoutedCurrent: (routed: RoutedRun) => Promise<ProviderProcessRunState | null>
  readonly readRoutedPrivateCurrent: (routed: RoutedRun) => Promise<ProviderProcessRunState | null>
  readonly readRoutedRecordsCurrent: (routed: RoutedRun) => Promise<readonly JournalRecord[]>
  readonly readRoutedDescriptorCurrent: (routed: RoutedRun) => Promise<ProviderStartDescriptor | undefined>
  /** These fold the new records onto a copy of the state first, and write only what folds. */
  readonly appendCurrent: (
    routed: RoutedRun,
    kind: string,
    payload: unknown,
    occurredAt: number,
  ) => Promise<ProviderProcessRunState>
  readonly appendManyCurrent: (routed: RoutedRun, entries: readonly JournalEntry[]) => Promise<ProviderProcessRunState>
  /** The guard runs inside the journal's lock, just before the write: it answers the record's time, or throws. */
  readonly appendGuardedCurrent: (
    routed: RoutedRun,
    kind: string,
    payload: unknown,
    guard: () => number,
  ) => Promise<ProviderProcessRunState>
  readonly clock?: () => number
}
