import type { CanvasScope, RunScope, ThreadScope } from '#shared/kit/runtime-scopes.ts'
import type { ItemCompletion, TerminalStatus } from '#shared/assistant/runtime/run-terms.ts'
import type { PresentationArtifact } from '#shared/assistant/runtime/thread-terms.ts'
import type { JournalCursor } from '#main/platform/files/journal-records.ts'
import type { ProviderProjectionIdentity } from '../records/streams/projection-identity.ts'
import type { HarnessRunMethods, HarnessThreadMethods } from '../records/harness/store-methods.ts'
import type {
  AssistantRun,
  CallerEventKind,
  DerivedRunState,
  ExecutionReference,
  GoalRevisionTransition,
  LateEventEvidence,
  RunCreation,
  RunItem,
  RunItemStart,
  RunStopIntent,
  RunTerminal,
  RuntimeEvent,
} from '../records/runs/types.ts'
import type {
  AssistantSubmission,
  AssistantThread,
  CheckpointFinalization,
  ContextCheckpoint,
  DerivedThreadState,
  FinalizedCheckpoint,
  PreparedCheckpoint,
  StoredMessage,
  SubmissionMedia,
  ThreadMessage,
} from '../records/threads/types.ts'

// The assistant's memory: one journal for each thread and one for each run. Every write names the cursor that it read
// (`expected`) and fails with a `_CURSOR_CONFLICT` code when the journal has moved on: read again and repeat, a bounded
// number of times. Reads of what does not exist answer null, and make nothing.

export interface Page<Item> {
  readonly items: readonly Item[]
  readonly nextCursor?: string
}

/** `before` takes the `nextCursor` of the page before. */
export interface PageRequest {
  readonly limit: number
  readonly before?: string
}

interface AtCursor {
  readonly expected: JournalCursor
}

interface OfRun {
  readonly scope: RunScope
}

interface OfThread {
  readonly scope: ThreadScope
}

export type RunRecovery =
  | { readonly status: 'ready' | 'terminal'; readonly run: AssistantRun; readonly terminal?: RunTerminal }
  | {
      readonly status: 'waiting-external' | 'recovery-required'
      readonly run?: AssistantRun
      readonly reasonCode: string
    }

/** A piece of an item's text, with its name if it comes from a cloud run's stream. */
export interface ItemPiece {
  readonly delta: string
  readonly providerProjection?: ProviderProjectionIdentity
}

export interface CoreRunStore {
  readonly createRun: (input: { readonly run: RunCreation }) => Promise<AssistantRun>
  readonly bindThread: (
    input: AtCursor & OfRun & { readonly threadBindingDigest: string; readonly now: number },
  ) => Promise<AssistantRun>
  readonly getRun: (input: OfRun) => Promise<AssistantRun | null>
  /** Newest first. */
  readonly listRuns: (input: PageRequest & { readonly threadScope: ThreadScope }) => Promise<Page<AssistantRun>>
  readonly appendEvent: (input: AtCursor & { readonly event: RuntimeEvent<CallerEventKind> }) => Promise<AssistantRun>
  readonly reviseGoal: (
    input: AtCursor & OfRun & { readonly transition: GoalRevisionTransition },
  ) => Promise<AssistantRun>
  readonly readEvents: (input: OfRun & PageRequest) => Promise<Page<RuntimeEvent>>
  readonly verifyModelUsageEvent: (
    input: OfRun & { readonly eventId: string; readonly modelCallRef: string; readonly modelPurpose: string },
  ) => Promise<boolean>
  readonly startItem: (
    input: AtCursor & { readonly goalRevision: number; readonly item: RunItemStart },
  ) => Promise<RunItem>
  readonly appendItemDelta: (
    input: AtCursor &
      OfRun &
      ItemPiece & {
        readonly goalRevision: number
        readonly itemId: string
        /** Counted from 1. */
        readonly deltaIndex: number
        readonly now: number
        /** What comes right after it. Each piece gets a record of its own, and all are flushed together. */
        readonly followedBy?: readonly ItemPiece[]
      },
  ) => Promise<RunItem>
  readonly completeItem: (
    input: AtCursor &
      OfRun & {
        readonly goalRevision: number
        readonly itemId: string
        readonly finalDigest: string
        readonly completion: ItemCompletion
      },
  ) => Promise<RunItem>
  readonly readItems: (input: OfRun & PageRequest) => Promise<Page<RunItem>>
  readonly requestStop: (input: AtCursor & OfRun & { readonly stop: RunStopIntent }) => Promise<AssistantRun>
  readonly addExecutionReference: (
    input: AtCursor & OfRun & { readonly reference: ExecutionReference },
  ) => Promise<AssistantRun>
  readonly addTerminalExecutionReference: (
    input: AtCursor & OfRun & { readonly reference: ExecutionReference },
  ) => Promise<AssistantRun>
  readonly settleTerminal: (input: AtCursor & OfRun & { readonly terminal: RunTerminal }) => Promise<AssistantRun>
  /** Of a run that an earlier version ended, without the proofs that it never had. */
  readonly settleImportedTerminal: (
    input: AtCursor & OfRun & { readonly terminal: RunTerminal },
  ) => Promise<AssistantRun>
  readonly quarantineLateEvent: (input: AtCursor & OfRun & { readonly evidence: LateEventEvidence }) => Promise<{
    readonly status: 'isolated'
    readonly cursor: JournalCursor
    readonly terminal?: RunTerminal
  }>
  readonly verifyTail: (input: OfRun) => Promise<{
    readonly scope: RunScope
    readonly cursor: JournalCursor
    readonly terminalStatus?: TerminalStatus
    readonly verifiedAt: number
  }>
  readonly getBindingProof: (
    input: OfRun,
  ) => Promise<{ readonly runId: string; readonly runDigest: string; readonly bindingDigest: string } | null>
  readonly recover: (input: OfRun) => Promise<RunRecovery>
  readonly withSettlementReservation: <Result>(input: OfRun, operation: () => Promise<Result>) => Promise<Result>
}

export type RunStore = CoreRunStore & HarnessRunMethods

/** What the run store gives to those who add operations of their own to it. */
export interface RunStorePorts {
  readonly ownedRoot: string
  /** Null for a run that does not exist. */
  readonly load: (scope: RunScope) => Promise<DerivedRunState | null>
  /** Folds the record first and writes it only when it fits; `duplicate`: the very same record stood there already. */
  readonly appendMutation: (
    state: DerivedRunState,
    expected: JournalCursor,
    kind: string,
    payload: unknown,
    occurredAt: number,
  ) => Promise<{ readonly state: DerivedRunState; readonly duplicate: boolean }>
  readonly threadStore: ThreadProofPort
}

export type SubmissionTransition =
  | 'choose-queue'
  | 'choose-steer'
  | 'choose-new-thread'
  | 'begin-steer'
  | 'retry-steer'
  | 'begin-new-thread'
  | 'retry-choice'
  | 'complete-choice'
  | 'abort-choice'
  | 'begin-consume'
  | 'complete-consume'
  | 'cancel'

export interface CanvasThreads {
  readonly canvasScope: CanvasScope
  readonly scopeDigest: string
  readonly activeThreadId?: string
  /** The most recently changed first, archived and deleted ones too. */
  readonly threads: readonly AssistantThread[]
  /** Threads whose journal cannot be read. */
  readonly unreadableThreadCount: number
  readonly projectionRevision: number
}

export interface CommittedMessage extends StoredMessage {
  readonly thread: AssistantThread
}

interface ThreadLifecycleInput extends AtCursor, OfThread {
  readonly queueDisposition: 'require-empty' | 'cancel-all'
  readonly now: number
}

export interface ThreadCopyInput extends AtCursor {
  readonly sourceScope: ThreadScope
  readonly targetScope: ThreadScope
  readonly throughMessageId: string
  readonly now: number
}

export interface ThreadCopyExport {
  readonly schema: 'assistant-thread-copy-export-v1'
  readonly kind: 'fork' | 'cross-canvas-copy'
  readonly sourceScope: ThreadScope
  readonly targetScope: ThreadScope
  readonly sourceOwnerDigest: string
  readonly title: string
  readonly throughMessageId: string
  readonly throughMessageDigest: string
  readonly sourceExportDigest: string
  readonly messages: readonly StoredMessage[]
  readonly now: number
}

export interface ThreadImport
  extends OfThread, Pick<AssistantThread, 'title' | 'participantRefs' | 'createdAt' | 'updatedAt'> {
  readonly titleSource: 'automatic' | 'manual'
  readonly messages: readonly ThreadMessage[]
}

export interface CoreThreadStore {
  readonly openCanvas: (input: { readonly canvasScope: CanvasScope }) => Promise<CanvasThreads>
  readonly createThread: (
    input: OfThread & { readonly now: number; readonly title?: string },
  ) => Promise<AssistantThread>
  /** Of an earlier version's conversation. A repeat adds what is still missing. */
  readonly importThread: (input: ThreadImport) => Promise<AssistantThread>
  readonly getThread: (input: OfThread) => Promise<AssistantThread | null>
  readonly verifyTail: (
    input: OfThread,
  ) => Promise<{ readonly scope: ThreadScope; readonly cursor: JournalCursor; readonly verifiedAt: number }>
  readonly listThreads: (input: {
    readonly canvasScope: CanvasScope
    readonly limit: number
    readonly cursor?: string
  }) => Promise<Page<AssistantThread>>
  readonly appendMessage: (input: AtCursor & { readonly message: ThreadMessage }) => Promise<CommittedMessage>
  readonly appendMessageBatch: (
    input: AtCursor & { readonly messages: readonly ThreadMessage[] },
  ) => Promise<{ readonly count: number; readonly thread: AssistantThread }>
  readonly verifyMessageCommit: (
    input: OfThread & {
      readonly messageId: string
      readonly messageDigest: string
      readonly sourceRunId?: string
      readonly body?: string
    },
  ) => Promise<boolean>
  /** The oldest first. */
  readonly readMessages: (input: OfThread & PageRequest) => Promise<Page<ThreadMessage>>
  readonly renameThread: (
    input: AtCursor & OfThread & { readonly title: string; readonly now: number },
  ) => Promise<AssistantThread>
  readonly bindRun: (
    input: AtCursor & OfThread & { readonly runId: string; readonly runDigest: string; readonly now: number },
  ) => Promise<{
    readonly thread: AssistantThread
    readonly runId: string
    readonly runDigest: string
    readonly bindingDigest: string
  }>
  readonly verifyRunBinding: (
    input: OfThread & { readonly runId: string; readonly runDigest: string; readonly bindingDigest: string },
  ) => Promise<boolean>
  readonly settleRunReference: (
    input: AtCursor &
      OfThread & { readonly runId: string; readonly terminalStatus: TerminalStatus; readonly now: number },
  ) => Promise<AssistantThread>
  readonly prepareContextCheckpoint: (
    input: AtCursor & { readonly checkpoint: PreparedCheckpoint },
  ) => Promise<PreparedCheckpoint>
  readonly finalizeContextCheckpoint: (
    input: AtCursor &
      OfRun & { readonly checkpointId: string; readonly result: CheckpointFinalization; readonly now: number },
  ) => Promise<FinalizedCheckpoint>
  readonly getContextCheckpoint: (input: OfRun & { readonly checkpointId: string }) => Promise<ContextCheckpoint | null>
  readonly getLatestContextCheckpoint: (input: OfThread) => Promise<ContextCheckpoint | null>
  readonly appendSubmission: (
    input: AtCursor & { readonly submission: AssistantSubmission },
  ) => Promise<AssistantSubmission>
  readonly updateSubmission: (
    input: AtCursor &
      OfThread & {
        readonly submissionId: string
        readonly transition: SubmissionTransition
        readonly now: number
        /** With "begin-consume". */
        readonly targetRunId?: string
        /** With "begin-new-thread". */
        readonly targetThreadId?: string
      },
  ) => Promise<AssistantSubmission>
  readonly cancelRunSubmissions: (
    input: AtCursor &
      OfThread & {
        readonly mode: 'active-run' | 'active-run-stale' | 'idle'
        readonly now: number
        /** Not with "idle". */
        readonly runId?: string
      },
  ) => Promise<AssistantThread>
  readonly reorderSubmission: (
    input: AtCursor &
      OfThread & {
        readonly submissionId: string
        readonly direction: 'move-up' | 'move-down'
        readonly now: number
      },
  ) => Promise<AssistantSubmission>
  /** In the order in which they were first stored, settled ones too. */
  readonly readSubmissions: (input: OfThread & PageRequest) => Promise<Page<AssistantSubmission>>
  readonly recover: (input: { readonly canvasScope: CanvasScope }) => Promise<{
    readonly status: 'ready' | 'recovery-required'
    readonly canvasScope: CanvasScope
    readonly recoveredThreadIds: readonly string[]
    readonly reasonCode?: string
  }>
  readonly appendActiveSubmission: (
    input: AtCursor & {
      readonly message: ThreadMessage
      readonly submission: AssistantSubmission
      readonly media?: SubmissionMedia
    },
  ) => Promise<CommittedMessage & { readonly submission: AssistantSubmission }>
  readonly readHarnessSubmissionMedia: (
    input: OfThread & { readonly messageId: string },
  ) => Promise<(StoredMessage & { readonly capsule: SubmissionMedia }) | null>
  readonly forkThread: (input: ThreadCopyInput) => Promise<AssistantThread>
  readonly copyThreadToCanvas: (input: ThreadCopyInput) => Promise<AssistantThread>
  readonly exportVisibleThreadCopy: (input: ThreadCopyInput) => Promise<ThreadCopyExport>
  readonly importVisibleThreadCopy: (input: ThreadCopyExport) => Promise<AssistantThread>
  readonly archiveThread: (input: ThreadLifecycleInput) => Promise<AssistantThread>
  readonly deleteThread: (input: ThreadLifecycleInput) => Promise<AssistantThread>
}

/** A title that a model's tool call gave the thread. */
export interface TitleResult {
  readonly thread: AssistantThread
  readonly receiptId: string
  readonly status: 'accepted'
  readonly title: string
}

/** A prompt card that a model's tool call put into the thread. */
export interface PresentationResult extends CommittedMessage {
  readonly artifact: PresentationArtifact
  readonly receiptId: string
  readonly status: 'accepted'
}

interface Absent {
  readonly status: 'absent'
}

interface TitleAction extends OfThread {
  readonly runId: string
  readonly modelCallRef: string
  readonly toolCallId: string
  readonly title: string
}

interface PresentationAction extends OfThread {
  readonly sourceRunId: string
  readonly modelCallRef: string
  readonly toolCallId: string
  readonly kind: 'prompt'
  readonly content: string
  readonly label?: string
}

export interface PresentationOperations {
  readonly suggestThreadTitle: (input: AtCursor & TitleAction & { readonly now: number }) => Promise<TitleResult>
  readonly readTitleSuggestionCommit: (input: TitleAction) => Promise<TitleResult | Absent>
  readonly appendPresentationArtifact: (
    input: AtCursor & PresentationAction & { readonly now: number },
  ) => Promise<PresentationResult>
  readonly readPresentationArtifactCommit: (input: PresentationAction) => Promise<PresentationResult | Absent>
}

export type ThreadStore = CoreThreadStore & PresentationOperations & HarnessThreadMethods

/** What the thread store gives to those who add operations of their own to it. */
export interface ThreadStorePorts {
  /** Null for a thread that does not exist. */
  readonly load: (scope: ThreadScope) => Promise<DerivedThreadState | null>
  /** Folds the record first and writes it only when it fits. */
  readonly appendMutation: (
    state: DerivedThreadState,
    expected: JournalCursor,
    kind: string,
    payload: unknown,
    occurredAt: number,
  ) => Promise<DerivedThreadState>
  readonly runStore: RunProofPort
}

/** The reads of the run store that prove a run to the thread store. */
export type RunProofPort = Pick<
  RunStore,
  'getRun' | 'readEvents' | 'verifyModelUsageEvent' | 'verifyHarnessSubmissionMedia' | 'readHarnessGoalInputReceipt'
>

/** The reads of the thread store that prove a thread to the run store. */
export type ThreadProofPort = Pick<
  ThreadStore,
  'verifyRunBinding' | 'verifyMessageCommit' | 'readHarnessSubmissionMedia' | keyof HarnessThreadMethods
>

/** Says whether the owner of outside work has verified exactly this reference, by answering it. */
export interface ExecutionOwners {
  readonly verify: (
    reference: ExecutionReference,
    run: { readonly scope: RunScope; readonly runDigest: string },
  ) => Promise<ExecutionReference | null> | ExecutionReference | null
}

/** `expected` is not needed here: these writes take the run's own order and its current cursor. */
type AtCurrentCursor<Operation> = Operation extends (input: infer Input) => infer Result
  ? (input: Omit<Input, 'expected'>) => Result
  : never

export type Leased<Result> = Result | { readonly status: 'blocked' }
/** Runs a step of a run's tool work unless the run is missing, stopped or settled; a stop waits for its end. */
export type RunLease = <Result>(input: OfRun, operation: () => Promise<Result>) => Promise<Leased<Result>>

/** The two halves of a copy between folders are for the router alone. */
export type SharedThreadStore = Omit<ThreadStore, 'exportVisibleThreadCopy' | 'importVisibleThreadCopy'>

/** Both journals of each run and its thread, kept in step. */
export interface RuntimeStore {
  readonly threadStore: SharedThreadStore
  readonly runStore: Omit<RunStore, 'requestStop' | 'settleTerminal'> & {
    readonly requestStop: AtCurrentCursor<RunStore['requestStop']>
    readonly settleTerminal: AtCurrentCursor<RunStore['settleTerminal']>
  }
  readonly createAndBindRun: (input: { readonly run: RunCreation; readonly now?: number }) => Promise<{
    readonly thread: AssistantThread
    readonly run: AssistantRun
    readonly bindingDigest: string
  }>
  readonly reconcileRunBinding: (input: OfRun & { readonly now: number }) => Promise<
    | {
        readonly status: 'ready'
        readonly thread: AssistantThread
        readonly run: AssistantRun
        readonly bindingDigest: string
      }
    | { readonly status: 'recovery-required'; readonly reasonCode: 'cross-store-owner-missing' }
  >
  readonly settleRunAndThread: (
    input: OfRun & { readonly terminal: RunTerminal; readonly now?: number },
  ) => Promise<{ readonly thread: AssistantThread; readonly run: AssistantRun }>
  readonly withProviderCanvasClaimLease: RunLease
  readonly withProviderLocalToolExecutionLease: RunLease
  readonly withProviderToolSubmissionLease: RunLease
}

export interface FolderRuntimeStore extends RuntimeStore {
  readonly threadStore: ThreadStore
}
