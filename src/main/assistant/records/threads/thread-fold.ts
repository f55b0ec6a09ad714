/*
 * Rebuilds a thread's state by replaying its journal records in order. A fold starts from an
 * earlier state or from nothing, and `apply` hands each record to the reducer of its kind, then
 * moves the thread's cursor on. Reducers change only the draft: they replace its record and
 * message log and write into maps that the draft owns. `finish` freezes the draft into the new
 * state and ends the fold. A record that contradicts the ones before it throws TAIL_INVALID.
 */
import { canonicalJson, digest } from '#shared/kit/canonical-json.ts'
import type { UnknownRecord } from '#shared/kit/values.ts'
import type { PresentationArtifact } from '#shared/assistant/runtime/thread-terms.ts'
import { automaticTitleFromMessage } from '#shared/assistant/runtime/thread-titles.ts'
import { cursorAt, type JournalCursor, type JournalRecord } from '#main/platform/files/journal-records.ts'
import { createKeyedLog } from '../keyed-log.ts'
import { isPromptArtifact } from './clean-presentation.ts'
import { threadStoreError } from './fields.ts'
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
  ThreadRunBinding,
} from './types.ts'

interface QueueChange {
  readonly submission: AssistantSubmission
  /** The whole order after the change. */
  readonly queueOrder: readonly string[]
}

interface LifecycleChange {
  readonly queueDisposition: 'require-empty' | 'cancel-all'
  readonly canceledSubmissions: readonly AssistantSubmission[]
  readonly now: number
}

export interface ModelTitleCommit {
  readonly threadId: string
  readonly title: string
  readonly source: 'model'
  readonly runId: string
  readonly modelCallRef: string
  readonly toolCallId: string
  readonly receiptId: string
  readonly expectedRevision: number
  readonly now: number
}

export interface PresentationCommit extends StoredMessage {
  readonly threadId: string
  readonly messageId: string
  readonly artifact: PresentationArtifact
  readonly sourceRunId: string
  readonly modelCallRef: string
  readonly toolCallId: string
  readonly receiptId: string
  readonly expectedRevision: number
}

export interface ThreadRecordPayloads {
  readonly 'message-appended': StoredMessage
  readonly 'active-submission-appended': StoredMessage & { readonly submission: AssistantSubmission }
  readonly 'active-submission-media-appended': StoredMessage & {
    readonly submission: AssistantSubmission
    readonly media: SubmissionMedia
  }
  readonly 'thread-renamed': { readonly title: string; readonly now: number }
  readonly 'thread-model-title-committed': ModelTitleCommit
  readonly 'thread-presentation-artifact-appended': PresentationCommit
  readonly 'run-bound': ThreadRunBinding
  readonly 'run-settled': { readonly runId: string; readonly resolvedSubmissions: readonly AssistantSubmission[] }
  readonly 'submission-appended': QueueChange
  readonly 'submission-updated': QueueChange
  readonly 'run-submissions-canceled': { readonly canceledSubmissions: readonly AssistantSubmission[] }
  readonly 'checkpoint-prepared': { readonly checkpoint: PreparedCheckpoint }
  readonly 'checkpoint-finalized': { readonly checkpointId: string; readonly result: CheckpointFinalization }
  readonly 'thread-archived': LifecycleChange
  readonly 'thread-delete-pending': LifecycleChange
  readonly 'thread-deleted': { readonly now: number }
}

export type ThreadRecordKind = keyof ThreadRecordPayloads

/** A working copy that owns its tables. */
interface ThreadDraft {
  /**
   * These two are replaced as a whole on a change, while the maps below are written in place.
   */
  record: AssistantThread
  messages: DerivedThreadState['messages']
  readonly bindings: Map<string, ThreadRunBinding>
  readonly checkpoints: Map<string, ContextCheckpoint>
  readonly submissions: Map<string, AssistantSubmission>
  readonly submissionMedia: Map<string, SubmissionMedia>
  readonly titleCommitByAction: Map<string, UnknownRecord>
  readonly artifactById: Map<string, PresentationArtifact>
  readonly presentationCommitByAction: Map<string, UnknownRecord>
}

/**
 * Returns the error without throwing it, so that the `throw` at the call site lets the compiler
 * narrow types after it.
 */
const tailInvalid = (text: string) => threadStoreError('TAIL_INVALID', text)

/**
 * The key names the tool call, not its outcome: title and receipt stay out, so the same call leads
 * to the same entry whatever title it carried.
 */
export function titleSuggestionActionKey(
  action: Pick<ModelTitleCommit, 'runId' | 'modelCallRef' | 'toolCallId'>,
): string {
  const { runId, modelCallRef, toolCallId } = action
  return digest('assistant-thread-title-suggestion-action-v1', { runId, modelCallRef, toolCallId })
}

/**
 * Has its own digest label, so a title action and a card action with the same three ids are hashed
 * as different things.
 */
export function presentationActionKey(
  action: Pick<PresentationCommit, 'sourceRunId' | 'modelCallRef' | 'toolCallId'>,
): string {
  const { sourceRunId, modelCallRef, toolCallId } = action
  return digest('assistant-thread-presentation-action-v1', { sourceRunId, modelCallRef, toolCallId })
}

/**
 * Replaces the record because a reopened draft starts with the frozen record of the earlier state.
 * Merging can't remove a member, which is why settling a run takes another way.
 */
function change(draft: ThreadDraft, members: Partial<AssistantThread>): void {
  draft.record = { ...draft.record, ...members }
}

/** A card is presented once; a copied thread may bring the same one again. */
function indexArtifacts(draft: ThreadDraft, { message }: StoredMessage): void {
  for (const artifact of message.presentationArtifacts ?? []) {
    if (!isPromptArtifact(artifact)) continue
    const known = draft.artifactById.get(artifact.artifactId)
    // The two cards may come from different journal records, so they are compared by canonical
    // text, not by reference.
    if (known && canonicalJson(known) !== canonicalJson(artifact)) {
      throw tailInvalid('presentation artifact identity has conflicting content')
    }
    // By now the content is known to be equal. A second message with card "a" therefore passes if
    // its source is 'thread-copy' and throws otherwise.
    if (known && message.source !== 'thread-copy') {
      throw tailInvalid('presentation artifact was committed more than once')
    }
    draft.artifactById.set(artifact.artifactId, artifact)
  }
}

function addMessage(draft: ThreadDraft, { message, messageDigest }: StoredMessage, cursor: JournalCursor): void {
  // Callers pass whole payloads, which may also hold a submission or commit details; only these
  // two members enter the log.
  const stored = Object.freeze({ message, messageDigest })
  // The log returned by `append` has to be kept, as the draft would otherwise still point to the
  // earlier one.
  draft.messages = draft.messages.append(stored)
  indexArtifacts(draft, stored)
  // Null means that the message gives no new title, and the present one stays.
  const title = automaticTitleFromMessage(draft.record, message)
  // `messageTail` stays at the last record that brought a message, while `cursor` moves on with
  // every record.
  change(draft, { messageTail: cursor, ...(title !== null && { title }) })
}

/** Each replaces the entry of its id, which keeps its place. */
function putSubmissions(draft: ThreadDraft, submissions: readonly AssistantSubmission[], leaveQueue: boolean): void {
  for (const submission of submissions) draft.submissions.set(submission.submissionId, submission)
  // With false the order is left alone, either because it does not change or because the caller
  // sets it next, as `putQueued` does.
  if (!leaveQueue) return
  // With the queue a, b, c and submissions a and c, only b remains, and the order of the rest is
  // kept.
  const gone = new Set(submissions.map(({ submissionId }) => submissionId))
  change(draft, { queueOrder: Object.freeze(draft.record.queueOrder.filter((id) => !gone.has(id))) })
}

/**
 * The new order is taken from the payload and not worked out here, so the journal's writer decides
 * where a submission stands.
 */
function putQueued(draft: ThreadDraft, { submission, queueOrder }: QueueChange): void {
  putSubmissions(draft, [submission], false)
  change(draft, { queueOrder })
}

function finalized(checkpoint: ContextCheckpoint, result: CheckpointFinalization): FinalizedCheckpoint {
  // The prepared checkpoint is spread first so that the new state and compaction replace its own.
  // Optional members that are undefined leave no key behind.
  const { mode, status, omissionCount, finalizedAt, modelCallRef, usageEventId, summary } = result
  return Object.freeze<FinalizedCheckpoint>({
    ...checkpoint,
    state: 'finalized',
    compaction: Object.freeze({
      mode,
      status,
      ...(modelCallRef !== undefined && { modelCallRef }),
      ...(usageEventId !== undefined && { usageEventId }),
      omissionCount,
    }),
    ...(summary && { summary }),
    finalizedAt,
  })
}

/**
 * Mapping over the record kinds makes the compiler demand a reducer for each kind in the payload
 * table, with the matching payload type.
 */
type Reducers = {
  readonly [Kind in ThreadRecordKind]: (
    draft: ThreadDraft,
    payload: ThreadRecordPayloads[Kind],
    cursor: JournalCursor,
  ) => void
}

const REDUCERS: Reducers = {
  'message-appended': addMessage,
  'active-submission-appended'(draft, payload, cursor) {
    addMessage(draft, payload, cursor)
    putSubmissions(draft, [payload.submission], false)
  },
  'active-submission-media-appended'(draft, payload, cursor) {
    addMessage(draft, payload, cursor)
    putSubmissions(draft, [payload.submission], false)
    // Media are filed under the message id, unlike submissions, which go by their own id.
    draft.submissionMedia.set(payload.message.messageId, payload.media)
  },
  'thread-renamed': (draft, { title }) => change(draft, { title, titleSource: 'manual' }),
  'thread-model-title-committed'(draft, commit) {
    change(draft, {
      title: commit.title,
      titleSource: 'model',
      titleSuggestion: Object.freeze({ status: 'accepted' }),
    })
    // The whole commit is kept, so a later reader can find by its action what was committed.
    draft.titleCommitByAction.set(titleSuggestionActionKey(commit), commit as unknown as UnknownRecord)
  },
  'thread-presentation-artifact-appended'(draft, commit, cursor) {
    addMessage(draft, commit, cursor)
    draft.presentationCommitByAction.set(presentationActionKey(commit), commit as unknown as UnknownRecord)
  },
  'run-bound'(draft, { runId, runDigest, bindingDigest, now }) {
    // Run ids keep their binding order both in this map and in `runIds`, and the newest one
    // becomes the active run.
    draft.bindings.set(runId, Object.freeze({ runId, runDigest, bindingDigest, now }))
    change(draft, { runIds: Object.freeze([...draft.record.runIds, runId]), activeRunId: runId })
  },
  'run-settled'(draft, { resolvedSubmissions }) {
    // `activeRunId` must be absent when no run is active, so the record is rebuilt without it.
    // `change` could only set it to undefined.
    const { activeRunId: _settled, ...record } = draft.record
    draft.record = record
    putSubmissions(draft, resolvedSubmissions, true)
  },
  'submission-appended': putQueued,
  'submission-updated': putQueued,
  'run-submissions-canceled': (draft, { canceledSubmissions }) => putSubmissions(draft, canceledSubmissions, false),
  'checkpoint-prepared': (draft, { checkpoint }) => void draft.checkpoints.set(checkpoint.checkpointId, checkpoint),
  'checkpoint-finalized'(draft, { checkpointId, result }) {
    const prepared = draft.checkpoints.get(checkpointId)
    // Preparation must come earlier in the journal, since the result alone lacks the scope, budget
    // and sources.
    if (!prepared) throw tailInvalid('thread journal finalizes an unknown checkpoint')
    draft.checkpoints.set(checkpointId, finalized(prepared, result))
    // The next assembly builds on a finished one: a prepared checkpoint may still come to nothing.
    change(draft, { contextCheckpointId: checkpointId })
  },
  'thread-archived'(draft, { canceledSubmissions }) {
    // The canceled submissions come with the record and are stored as given; their ids also leave
    // the queue.
    change(draft, { state: 'archived' })
    putSubmissions(draft, canceledSubmissions, true)
  },
  'thread-delete-pending'(draft, { canceledSubmissions }) {
    change(draft, { state: 'delete-pending' })
    putSubmissions(draft, canceledSubmissions, true)
  },
  'thread-deleted': (draft) => change(draft, { state: 'deleted' }),
}

/**
 * Copies the maps, since readers may still hold the earlier state. The entries themselves are
 * shared. The copying is done once per fold, however many records follow.
 */
function openDraft(state: DerivedThreadState): ThreadDraft {
  return {
    record: state.record,
    messages: state.messages,
    bindings: new Map(state.bindings),
    checkpoints: new Map(state.checkpoints),
    submissions: new Map(state.submissions),
    submissionMedia: new Map(state.submissionMedia),
    titleCommitByAction: new Map(state.titleCommitByAction),
    artifactById: new Map(state.artifactById),
    presentationCommitByAction: new Map(state.presentationCommitByAction),
  }
}

function createDraft(record: JournalRecord): ThreadDraft {
  // The created thread lies one level down in the payload, under the same name as the journal
  // record. Its cursor is taken from the journal record itself.
  const { record: thread } = record.payload as unknown as { readonly record: AssistantThread }
  return {
    record: { ...thread, cursor: cursorAt(record) },
    messages: createKeyedLog<StoredMessage>(({ message }) => message.messageId),
    bindings: new Map(),
    checkpoints: new Map(),
    submissions: new Map(),
    submissionMedia: new Map(),
    titleCommitByAction: new Map(),
    artifactById: new Map(),
    presentationCommitByAction: new Map(),
  }
}

/** Folds the records of a thread's journal into a working copy, which is never seen before it is done. */
export function openThreadFold(state: DerivedThreadState | null) {
  // Without an earlier state the draft stays null until a 'thread-created' record arrives.
  let draft = state && openDraft(state)
  return Object.freeze({
    apply(record: JournalRecord): void {
      // Creation is handled apart from the reducers because they need a draft to work on.
      if (record.kind === 'thread-created') {
        if (draft) throw tailInvalid('thread journal creates its thread twice')
        draft = createDraft(record)
        return
      }
      if (!draft) throw tailInvalid('thread journal does not begin with its thread')
      // Only own keys count, so a kind such as "toString" is not mistaken for a reducer.
      if (!Object.hasOwn(REDUCERS, record.kind)) throw tailInvalid('thread journal holds an unknown record')
      // The compiler can't pair a kind known only at run time with its payload, hence the casts.
      // Payload shapes are not checked here.
      const reduce = REDUCERS[record.kind as ThreadRecordKind] as Reducers[ThreadRecordKind]
      const cursor = cursorAt(record)
      // A throw can leave the draft half changed, for example with a message appended but its card
      // refused, so a failed fold must not be finished.
      reduce(draft, record.payload as never, cursor)
      // Runs after the reducer, which still sees the previous cursor. Time never goes back: with
      // `updatedAt` 50, a record from 40 leaves it at 50.
      change(draft, { cursor, updatedAt: Math.max(draft.record.updatedAt, record.occurredAt) })
    },
    finish(): DerivedThreadState | null {
      if (!draft) return null
      // The maps are handed over without a copy. Freezing does not lock a Map's contents, so the
      // fold has to let go of them.
      const done = Object.freeze<DerivedThreadState>({ ...draft, record: Object.freeze(draft.record) })
      // From here on a second `finish` returns null, and the reducers can no longer reach the
      // published maps.
      draft = null
      return done
    },
  })
}
