/*
 * The contract between the agent loop and the run store, in types alone. A ledger is read as a
 * snapshot, and most writes answer with the ledger's snapshot and a flag beside it. Appending
 * writes carry the version that the caller expects, so a caller reads first and then writes from
 * what it saw. Where several ledgers have to agree with one another, an evidence read hands them
 * out together from a single load.
 */
import type { MAIN_HARNESS_PROTOCOL } from '#shared/assistant/runtime/run-terms.ts'
import type { RunScope, ThreadScope } from '#shared/kit/runtime-scopes.ts'
import type { JournalCursor } from '#main/platform/files/journal-records.ts'
import type { MutationConfirmationState } from '../confirmations/types.ts'
import type { DraftsByDigest } from '../generation/stored-drafts.ts'
import type { MainGenerationState } from '../generation/types.ts'
import type { GoalInputMessage, GoalInputRequest, GoalInputs } from '../goals/types.ts'
import type { TaskObservation } from '../journal/task-observation.ts'
import type { HarnessJournalSnapshot } from '../journal/types.ts'
import type {
  HarnessModelSession,
  MODEL_SESSION_PROTOCOL,
  MODEL_TURN_PROTOCOL,
  ModelTurnRecords,
} from '../model/types.ts'
import type { MediaPreparationFailure, MessageMediaPreparation } from '../media/types.ts'
import type { AssistantRun } from '../runs/types.ts'
import type { Snapshot } from './snapshot.ts'

// The operations that the agent loop adds to the run store. Every write says whether the very same record stood there.

interface OnRun {
  readonly scope: RunScope
}

/**
 * Widens the answer of a read by the flag, so that a caller handles a first write and a repeated
 * one through the same shape.
 */
type Written<Answer> = Answer & { readonly duplicate: boolean }

export interface AppendHarnessEvent extends OnRun {
  /**
   * The reducer takes an event only with the version right after the journal's own: version 5 fits
   * a journal at 4 and no other. Read the journal before appending.
   */
  readonly expectedVersion: number
  /** As `storeDrafts` writes it. */
  readonly eventJson: string
  /**
   * The journal's reducer refuses a time that is negative or not a safe integer.
   */
  readonly now: number
  /** The canvases that the text names by digest. */
  readonly drafts?: DraftsByDigest
}

/**
 * `snapshotOf` puts facts such as the protocol beside the state and makes the text from the state
 * alone, so `snapshotJson` does not contain the protocol.
 */
export interface JournalAnswer extends Snapshot<HarnessJournalSnapshot> {
  readonly protocol: typeof MAIN_HARNESS_PROTOCOL
}

/** What proves a tool call's source, all from one verified load. */
export interface ToolSourceEvidence {
  /**
   * Separate reads of these three could pair a journal with model turns from a later moment, and
   * the proof would then rest on a state that never existed.
   */
  readonly run: AssistantRun
  readonly journal: HarnessJournalSnapshot
  readonly modelTurns: ModelTurnRecords
}

export interface JournalMethods {
  readonly readHarnessJournal: (input: OnRun) => Promise<JournalAnswer>
  readonly appendHarnessEvent: (input: AppendHarnessEvent) => Promise<Written<JournalAnswer>>
  readonly readHarnessToolSourceEvidence: (input: OnRun) => Promise<ToolSourceEvidence>
  /** Null for a run that does not exist. */
  readonly readThreadRunObservation: (input: {
    /**
     * Takes the thread's scope and the run's id apart, whereas the other reads here take the scope
     * of a run.
     */
    readonly threadScope: ThreadScope
    readonly runId: string
    /**
     * A cursor holds a sequence and the last digest, so it names one exact state of the journal
     * and not merely its length.
     */
    readonly expectedCursor: JournalCursor
  }) => Promise<TaskObservation | null>
}

export interface TurnsAnswer extends Snapshot<ModelTurnRecords> {
  readonly protocol: typeof MODEL_TURN_PROTOCOL
}

/** `dataJson` is the canonical text of the record. */
export interface WriteTurnRecord extends OnRun {
  readonly dataJson: string
  readonly now: number
}

/**
 * Preparing and accepting a turn take the same input and give the same answer, so they share one
 * signature and differ only in the method called.
 */
type WriteTurn = (input: WriteTurnRecord) => Promise<Written<TurnsAnswer>>

export interface TurnRecordMethods {
  readonly readHarnessModelTurns: (input: OnRun) => Promise<TurnsAnswer>
  readonly prepareHarnessModelTurn: WriteTurn
  readonly acceptHarnessModelTurn: WriteTurn
}

export interface SessionAnswer extends Snapshot<HarnessModelSession> {
  readonly protocol: typeof MODEL_SESSION_PROTOCOL
}

export interface AppendSessionEvent extends OnRun {
  /** Of the session that the event follows. */
  readonly expectedVersion: number
  /** Canonical. */
  readonly eventJson: string
  readonly now: number
}

export interface ModelSessionMethods {
  readonly readHarnessModelSession: (input: OnRun) => Promise<SessionAnswer>
  readonly appendHarnessModelSession: (input: AppendSessionEvent) => Promise<Written<SessionAnswer>>
}

/**
 * Holds the requests and the applications together, because the pending message is found by
 * comparing the two: it is the request at the index that equals the number of applications.
 */
export type GoalInputAnswer = Written<Snapshot<GoalInputs>>

export interface GoalApplicationInput extends OnRun {
  readonly sourceMessageId: string
  readonly expectedGoalRevision: number
  readonly kernelVersion: number
  readonly now: number
}

export interface GoalSupport {
  /** The running task takes another message. */
  readonly canSupplement: boolean
  /**
   * The type has no `false`: test for `true` and take absence as a no.
   */
  readonly canRefreshGenerationQuote?: true
}

export interface GoalMethods {
  readonly acceptHarnessGoalInput: (
    input: OnRun & {
      readonly message: GoalInputMessage
      readonly now: number
    },
  ) => Promise<GoalInputAnswer>
  readonly applyHarnessGoalInput: (input: GoalApplicationInput) => Promise<GoalInputAnswer>
  readonly readHarnessGoalInputs: (input: OnRun) => Promise<Snapshot<GoalInputs>>
  /**
   * Answers for a single message, so null is a regular result here, while the read of the whole
   * ledger answers with a snapshot.
   */
  readonly readHarnessGoalInputReceipt: (
    input: OnRun & {
      readonly sourceMessageId: string
    },
  ) => Promise<GoalInputRequest | null>
  readonly readHarnessGoalContinuationSupport: (input: OnRun) => Promise<GoalSupport>
}

/**
 * Beginning and finishing give the same bare snapshot as the read. The caller learns the resulting
 * state, without a flag for a repeated call.
 */
type PreparationAnswer = Promise<Snapshot<MessageMediaPreparation>>

/** Everything that decides whether a task may still fail for its preparation, all from one load. */
export interface PreparationEvidence {
  readonly run: AssistantRun
  readonly preparation: MessageMediaPreparation
  readonly session: HarnessModelSession
  readonly journal: HarnessJournalSnapshot
}

export interface MessagePreparationMethods {
  readonly readHarnessMessageMediaPreparationEvidence: (input: OnRun) => Promise<PreparationEvidence>
  readonly readHarnessMessageMediaPreparation: (input: OnRun) => PreparationAnswer
  readonly beginHarnessMessageMediaPreparation: (
    input: OnRun & { readonly remoteAttachmentRefDigests: readonly string[]; readonly now: number },
  ) => PreparationAnswer
  readonly finishHarnessMessageMediaPreparation: (
    input: OnRun & {
      /**
       * These two are the only ways to finish. The outcome matters beyond this ledger, since the
       * journal's reducer calls `assertReady` before it takes a `turn-started` event.
       */
      readonly status: 'ready' | 'failed'
      /** Null exactly when it is ready. */
      readonly reason: MediaPreparationFailure | null
      readonly now: number
    },
  ) => PreparationAnswer
}

/**
 * The event's text and its canvases travel apart. When a run is loaded, the canvases are read
 * before the journal and put back into the events, so a canvas that the event names has to be
 * stored by the time its record is read.
 */
export interface AppendGeneration extends OnRun {
  readonly expectedVersion: number
  /** As `storeDrafts` writes it. */
  readonly eventJson: string
  /** What the event names and the run may not hold yet. */
  readonly drafts?: DraftsByDigest
  readonly now: number
}

export interface GenerationMethods {
  readonly readHarnessGenerations: (input: OnRun) => Promise<Snapshot<MainGenerationState>>
  readonly appendHarnessGeneration: (
    input: AppendGeneration,
  ) => Promise<Snapshot<MainGenerationState> & { readonly duplicate: boolean }>
}

export interface AppendMutationConfirmation extends OnRun {
  readonly expectedVersion: number
  /** Canonical. */
  readonly eventJson: string
  readonly now: number
}

export interface MutationConfirmationMethods {
  readonly appendHarnessMutationConfirmation: (
    input: AppendMutationConfirmation,
  ) => Promise<Written<Snapshot<MutationConfirmationState>>>
  readonly readHarnessMutationConfirmations: (input: OnRun) => Promise<Snapshot<MutationConfirmationState>>
}
