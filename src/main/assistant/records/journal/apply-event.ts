/*
 * Adds one event to a run's journal, or throws when the state of the run does not allow it. The
 * reducer checks who owns the run, then the event's version, shape and task, replays the journal
 * with the event in it, and applies the rules that depend on the other ledgers. Only after that
 * does it change the draft, so an event refused by these checks leaves no trace. Building the next
 * journal and folding it in are separate exports, which lets other code put its own rules between
 * the two.
 */
import { MAIN_HARNESS_PROTOCOL } from '#shared/assistant/runtime/run-terms.ts'
import { codedError } from '#shared/kit/errors.ts'
import { exactRecord, type Fail } from '#shared/kit/records.ts'
import { isOneOf } from '#shared/kit/values.ts'
import type { JournalCursor } from '#main/platform/files/journal-records.ts'
import { readStoredEvent, restoreDrafts } from '../generation/stored-drafts.ts'
import { isHarnessRun } from '../harness/owned-run.ts'
import { assertReady } from '../media/message-preparation.ts'
import { hasUndispatchedModelRequest } from '../model/call-identity.ts'
import { enabled as approvesTurns } from '../policy/turn-approval.ts'
import { harnessUsesModelWaitRecovery, harnessUsesPreparationProgress } from '../registry/revisions.ts'
import type { DerivedRunState, RunDraft, RunReducer } from '../runs/types.ts'
import { isRejectedWithoutEffect } from '../tools/clean.ts'
import { cleanHarnessEvent, replayHarnessJournal } from './replay.ts'
import {
  type HarnessEventType,
  type HarnessJournalEvent,
  type HarnessJournalSnapshot,
  MAX_JOURNAL_VERSION,
} from './types.ts'

/**
 * Has to equal the key under which `HARNESS_REDUCERS` holds the reducer below, since the two are
 * separate literals.
 */
export const HARNESS_EVENT_KIND = 'harness-event-recorded'

/**
 * 16 MiB, counted in bytes of UTF-8 and not in characters: a text of two-byte letters reaches it
 * at half the length.
 */
const MAX_EVENT_BYTES = 16_777_216
const EMPTY_JOURNAL: HarnessJournalSnapshot = Object.freeze({ version: 0, events: Object.freeze([]) })

/** What a pending goal holds back: the run turns to the new goal first. */
const HELD_BY_GOAL: readonly HarnessEventType[] = ['turn-started', 'tool-started', 'tool-preparation-started']
/** What a stopped run no longer begins. A tool that is at work still records its outcome. */
const REFUSED_AFTER_STOP: readonly HarnessEventType[] = [
  'task-started',
  'turn-started',
  'tool-preparation-started',
  'tool-prepared',
  'tool-started',
]

/**
 * The reason goes into the code, and the message is the same for all: `failJournal('STOPPED')`
 * gives `RUN_STORE_HARNESS_STOPPED`. The return type `never` lets the compiler narrow values after
 * a check.
 */
export function failJournal(reason: string): never {
  throw codedError(`RUN_STORE_HARNESS_${reason}`, 'Main Harness journal contract failed')
}
const badInput: Fail = () => failJournal('INPUT_INVALID')

/**
 * A run without events reads as version 0, so its first event has to be version 1.
 */
export const journalOf = ({ harness }: Pick<DerivedRunState, 'harness'>): HarnessJournalSnapshot =>
  harness ?? EMPTY_JOURNAL

/** The protocol of a new run, or nothing for a run of another kind of runtime. */
export function runtimeProtocol(protocol: unknown, kind: string): typeof MAIN_HARNESS_PROTOCOL | undefined {
  // Absence is allowed, but a protocol that is given must fit: a wrong one, or the right one on a
  // run that is not a `model-task`, throws instead of being dropped.
  if (protocol === undefined) return undefined
  return protocol === MAIN_HARNESS_PROTOCOL && kind === 'model-task'
    ? MAIN_HARNESS_PROTOCOL
    : failJournal('PROTOCOL_INVALID')
}

/**
 * Checks the size and the three outer keys only. The cast at the end claims more than that, and
 * the replay and `cleanHarnessEvent` judge the content afterwards.
 */
function readEvent(eventJson: unknown, drafts: DerivedRunState['originalDrafts']): HarnessJournalEvent {
  if (typeof eventJson !== 'string' || Buffer.byteLength(eventJson) > MAX_EVENT_BYTES) return badInput()
  let stored: unknown
  try {
    stored = readStoredEvent(eventJson)
    exactRecord(stored, ['taskId', 'type', 'payload'], badInput)
  } catch {
    return badInput()
  }
  // Stands outside the `try`, so that a failure to restore a canvas keeps its own error instead of
  // turning into `INPUT_INVALID`.
  return restoreDrafts(stored, drafts) as HarnessJournalEvent
}

/** The journal with one more event, before the place of its record is known. */
export function nextJournal(state: DerivedRunState, version: unknown, eventJson: unknown): HarnessJournalSnapshot {
  const journal = journalOf(state)
  // At version 4 only 5 passes; 4 again or 6 is a conflict. The strict comparison also settles
  // that the unknown value is a number before it is measured against the maximum.
  if (version !== journal.version + 1 || version > MAX_JOURNAL_VERSION) failJournal('VERSION_CONFLICT')
  const event = readEvent(eventJson, state.originalDrafts)
  // A task goes by the id of its run, so an event that belongs to another run cannot be added
  // here.
  if (event.taskId !== state.record.scope.runId) failJournal('IDENTITY_CONFLICT')
  // The spread carries the old `records` along, so they stay one entry behind `events` until
  // `recordHarnessEvent` adds the new one.
  const next = { ...journal, version: journal.version + 1, events: Object.freeze([...journal.events, event]) }
  // Run for its checks alone, and the result is dropped. It throws when the new event does not fit
  // those before it.
  replayHarnessJournal(next, event.taskId)
  return next
}

/** Folds an event in whose own rules have been checked. */
export function recordHarnessEvent(draft: RunDraft, journal: HarnessJournalSnapshot, cursor: JournalCursor): void {
  // Links the event's version to its place in the run's journal, which is known only once the
  // record has a cursor.
  const entry = Object.freeze({
    version: journal.version,
    sequence: cursor.sequence,
    eventDigest: cursor.lastDigest,
  })
  draft.harness = Object.freeze({ ...journal, records: Object.freeze([...(journal.records ?? []), entry]) })
}

function assertObservable({ record, modelSession, modelTurns }: DerivedRunState, turnId: string): void {
  const isAllowed =
    harnessUsesModelWaitRecovery(modelSession?.budgetOffer?.registryRevision) &&
    !record.stopIntent &&
    !modelSession?.cancel &&
    !modelSession?.close &&
    !modelSession?.fence
  // Two cases count as waiting for the model: the request was sent, or it is saved and recognised
  // as not yet sent. Any stop, cancel, close or fence rules out both.
  const saved = modelTurns?.turns.find(({ request }) => request.localTurnId === turnId)?.request
  const wasSent = modelSession?.turns[turnId]?.dispatched === true
  if (!isAllowed || !(wasSent || hasUndispatchedModelRequest(record, modelSession, saved, turnId))) {
    failJournal('MODEL_RECOVERY_POLICY')
  }
}

function assertApprovalOffered(
  { record, modelSession }: DerivedRunState,
  { id, confirmationId }: { readonly id: string; readonly confirmationId: string },
): void {
  // The confirmation has to be the one offered for this very turn, and the turn must not have been
  // sent, since approval would then come too late.
  const turn = modelSession?.turns[id]
  const isOffered = turn?.approval?.offer.confirmationId === confirmationId && !turn.dispatched
  if (!approvesTurns(modelSession) || record.stopIntent || !isOffered) failJournal('MODEL_APPROVAL')
}

/** The oldest message to the running task that is not yet its goal. */
function pendingGoal({ mainGoalInputs }: DerivedRunState) {
  // Applications follow the order of requests, so their count is the index of the next one: with
  // three requests and two applications it is `requests[2]`, and with three applications
  // undefined.
  return mainGoalInputs?.requests[mainGoalInputs.applications.length]
}

function assertPermitted(state: DerivedRunState, event: HarnessJournalEvent): void {
  const { type, payload } = event
  const pending = pendingGoal(state)
  const isCompletion = type === 'task-ended' && payload.status === 'completed'
  // The cases hold the rules of single types. The two checks after the switch concern several
  // types, so a case must `break` and not return if it is to reach them.
  switch (type) {
    case 'turn-started':
      assertReady(state)
      break
    case 'goal-input-applied':
      // An applied goal has a record kind and a reducer of its own, so it may not arrive as a
      // plain event.
      return failJournal('GOAL_OWNER_REQUIRED')
    case 'tool-preparation-started':
      if (!harnessUsesPreparationProgress(state.modelSession?.budgetOffer?.registryRevision)) {
        failJournal('PREPARATION_POLICY')
      }
      break
    case 'model-response-paused':
    case 'model-response-resumed':
      assertObservable(state, payload.id)
      break
    case 'model-confirmation-required':
      assertApprovalOffered(state, payload)
      break
    case 'tool-prepared': {
      const { prepared } = payload
      // A tool may be marked as superseded only by the oldest pending message, and only if it was
      // rejected without effect. The `in` test below also catches a key that is present but
      // undefined.
      const supersedes = pending && prepared.supersededBy === pending.message.sourceMessageId
      if ('supersededBy' in prepared && !(supersedes && isRejectedWithoutEffect(prepared))) {
        failJournal('GOAL_OWNER_REQUIRED')
      }
      if (pending && prepared.status !== 'rejected') failJournal('GOAL_PENDING')
      break
    }
    default:
  }
  // A task cannot complete while a message waits to become its goal. A `task-ended` with another
  // status still passes both checks.
  if (pending && (isCompletion || isOneOf(type, HELD_BY_GOAL))) failJournal('GOAL_PENDING')
  if (state.record.stopIntent && (isCompletion || isOneOf(type, REFUSED_AFTER_STOP))) failJournal('STOPPED')
}

const OBSERVED_STATUS = {
  'model-response-paused': 'waiting-recovery',
  'model-response-resumed': 'waiting-model',
} as const

/** The reducer of `harness-event-recorded`. */
export const applyHarnessEvent: RunReducer = (draft, payload, cursor) => {
  const { protocol, version, eventJson, now } = exactRecord(
    payload,
    ['protocol', 'version', 'eventJson', 'now'],
    badInput,
  )
  const { record } = draft
  const isOwned = protocol === MAIN_HARNESS_PROTOCOL && isHarnessRun(draft) && !record.terminal
  if (!isOwned || !Number.isSafeInteger(now) || (now as number) < 0) failJournal('OWNER_INVALID')
  const journal = nextJournal(draft, version, eventJson)
  // `at(-1)` is the event just added. Its cleaned form serves the rules below, while the journal
  // keeps the event as it was restored.
  const event = cleanHarnessEvent(journal.events.at(-1))
  assertPermitted(draft, event)
  recordHarnessEvent(draft, journal, cursor)
  // Only these two events change the run's status here; after the others the record stays the same
  // object.
  if (event.type in OBSERVED_STATUS) {
    draft.record = Object.freeze({ ...record, status: OBSERVED_STATUS[event.type as keyof typeof OBSERVED_STATUS] })
  }
}
