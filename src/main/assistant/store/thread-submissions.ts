/*
 * Turns requests about a thread's submissions into checked journal records, and reads the results
 * back. Each write cleans its input, loads the thread with `states.loadActive`, tests the request
 * against that derived state and passes the caller's `expected` cursor to `states.append`. The
 * reads go through `states.load` instead and accept a thread that does not exist. No state is kept
 * here between calls, so a decision is only as fresh as the state loaded for it. Supplements to a
 * running run also consult the run store before they are written.
 */
import { canonicalJson } from '#shared/kit/canonical-json.ts'
import { runScope, scopeDigest, threadScope } from '#shared/kit/runtime-scopes.ts'
import { isOneOf } from '#shared/kit/values.ts'
import { MAX_QUEUE } from '#shared/assistant/runtime/thread-terms.ts'
import { cleanMessage, messageDigestOf } from '../records/threads/clean-message.ts'
import { cleanSubmission, isOpenSubmission, resolveSubmission } from '../records/threads/clean-submission.ts'
import { threadRulesFor, threadStoreError } from '../records/threads/fields.ts'
import type {
  AssistantSubmission,
  DerivedThreadState,
  SubmissionMedia,
  ThreadMessage,
} from '../records/threads/types.ts'
import type { Pagination } from './page-cursors.ts'
import type { InputReader } from './store-inputs.ts'
import { SUBMISSION_TRANSITIONS, takeTransition } from './submission-transitions.ts'
import type { ThreadStates } from './thread-states.ts'
import type { CoreThreadStore, RunProofPort } from './types.ts'

type SubmissionOperations = Pick<
  CoreThreadStore,
  | 'appendSubmission'
  | 'updateSubmission'
  | 'cancelRunSubmissions'
  | 'reorderSubmission'
  | 'readSubmissions'
  | 'appendActiveSubmission'
  | 'readHarnessSubmissionMedia'
>

/**
 * `runStore` is partial and `cleanMedia` optional, and a gap refuses rather than skips the check:
 * without `getRun` no supplement is accepted, and without `cleanMedia` or the run store's verifier
 * no media are.
 */
export interface SubmissionNeeds extends InputReader, Pagination {
  readonly runStore: Partial<RunProofPort>
  /** Throws when the media were not kept for exactly this message and run. */
  readonly cleanMedia?: (capsule: unknown, message: ThreadMessage, targetRunId: string) => SubmissionMedia
}

const { text, count, oneOf, fail } = threadRulesFor('RECORD_INVALID')
const lifecycleConflict = (reason: string) => threadStoreError('LIFECYCLE_CONFLICT', reason)

/**
 * Settled submissions stay in the map but take no room, since only open ones are counted. With
 * MAX_QUEUE - 1 open, one more still fits; at MAX_QUEUE the next is refused. Call it before the
 * append, as it counts what is already stored.
 */
function assertRoom({ submissions }: DerivedThreadState): void {
  const open = [...submissions.values()].filter(isOpenSubmission)
  if (open.length >= MAX_QUEUE) throw threadStoreError('QUEUE_FULL', 'thread queue is full')
}

/** What the user has said and no run has taken up yet. */
export function createSubmissionOperations(states: ThreadStates, needs: SubmissionNeeds): SubmissionOperations {
  const { read, readWrite, page, readPageOffset, runStore, cleanMedia } = needs
  // The assertion holds only for an id already known to be in the given state, so use it just
  // after appending a record for that submission.
  const stored = (state: DerivedThreadState, submissionId: string) => state.submissions.get(submissionId)!

  // The thread's own record is compared first, then the run store is asked, because a run that the
  // thread still names as active may already be stopping or settled.
  async function assertTakesSupplements(state: DerivedThreadState, runId: string): Promise<void> {
    if (state.record.activeRunId !== runId) {
      throw lifecycleConflict('active submission no longer belongs to the current run')
    }
    const run = await runStore.getRun?.({ scope: runScope({ ...state.record.scope, runId }) })
    if (!run || run.terminal || run.stopIntent) throw lifecycleConflict('active run can no longer accept a supplement')
    // Looks at the whole thread, whichever run a submission targets. One in "waiting-choice" or
    // "starting" blocks the next supplement; one that is "queued" does not.
    const isChoicePending = [...state.submissions.values()].some(({ state: progress }) =>
      isOneOf(progress, ['waiting-choice', 'starting']),
    )
    if (isChoicePending) throw lifecycleConflict('the previous supplement must be classified first')
  }

  // `cleanMedia` ties the capsule to this message and run, then the run store verifies the cleaned
  // result. That cleaned value, not the caller's input, is what gets stored.
  async function verifiedMedia(capsule: unknown, message: ThreadMessage, runId: string): Promise<SubmissionMedia> {
    if (!cleanMedia || !runStore.verifyHarnessSubmissionMedia) return fail('submission media cannot be verified')
    const media = cleanMedia(capsule, message, runId)
    const scope = runScope({ ...message.scope, runId })
    await runStore.verifyHarnessSubmissionMedia({ scope, capsule: media, message })
    return media
  }

  return {
    async appendSubmission(input) {
      const fields = readWrite(input, ['submission'], 'RECORD_INVALID', 'append submission input')
      const submission = cleanSubmission(fields.submission)
      const state = await states.loadActive(submission.scope)
      const known = state.submissions.get(submission.submissionId)
      // A repeat with identical content gets the stored submission back without a new record. This
      // comes before the room check, so a retry still succeeds when the queue is full. Once the
      // stored submission has changed, for example its `updatedAt` through a reorder, the original
      // input no longer matches and conflicts.
      if (known) {
        if (canonicalJson(known) === canonicalJson(submission)) return known
        throw threadStoreError('CURSOR_CONFLICT', 'submission id conflicts')
      }
      assertRoom(state)
      const payload = { submission, queueOrder: state.record.queueOrder }
      await states.append(state, fields.expected, 'submission-appended', payload, submission.createdAt)
      return submission
    },

    async updateSubmission(input) {
      const label = 'update submission input'
      const keys = ['scope', 'submissionId', 'transition', 'now'] as const
      const fields = readWrite(input, keys, 'RECORD_INVALID', label, ['targetRunId', 'targetThreadId'])
      const scope = threadScope(fields.scope)
      const submissionId = text(fields.submissionId, 128, 'submission id')
      const transition = oneOf(fields.transition, SUBMISSION_TRANSITIONS, 'submission transition')
      const now = count(fields.now, 'submission transition time')
      // A target must be present exactly when the transition owns it. "begin-consume" without
      // `targetRunId` fails (true against false), and so does "cancel" with one (false against
      // true). An unused target yields an empty object, so its key stays absent instead of being
      // set to undefined.
      const target = (key: 'targetRunId' | 'targetThreadId', owner: string) => {
        if ((transition === owner) !== (fields[key] !== undefined)) fail(`${key} belongs to ${owner}`)
        return fields[key] === undefined ? {} : { [key]: text(fields[key], 128, key) }
      }
      const targets = { ...target('targetRunId', 'begin-consume'), ...target('targetThreadId', 'begin-new-thread') }
      const state = await states.loadActive(scope)
      const submission = state.submissions.get(submissionId)
      if (!submission) throw lifecycleConflict('submission does not exist')
      // `takeTransition` decides whether the step is allowed. Its payload is both the record
      // written and the source of the answer.
      const payload = takeTransition(submission, state.record, transition, targets, now)
      await states.append(state, fields.expected, 'submission-updated', payload, now)
      return payload.submission
    },

    async cancelRunSubmissions(input) {
      const label = 'cancel run submissions input'
      const fields = readWrite(input, ['scope', 'mode', 'now'], 'RECORD_INVALID', label, ['runId'])
      const scope = threadScope(fields.scope)
      const now = count(fields.now, 'submission cancellation time')
      const state = await states.loadActive(scope)
      const { activeRunId } = state.record
      const { mode } = fields
      // Narrows the candidates picked below; the default, kept for "idle", takes them all. Suppose
      // r2 is active, and there are a "waiting-choice" for r1, a starting steer for r1 and a
      // starting steer for r2. Then "active-run" takes the first and third, "active-run-stale" the
      // first and second. Both modes need `runId` to be the active run, even though the stale one
      // cancels what targets other runs.
      let isAffected: (submission: AssistantSubmission) => boolean = () => true
      if (mode === 'active-run' || mode === 'active-run-stale') {
        const runId = text(fields.runId, 128, 'run id')
        if (runId !== activeRunId) throw lifecycleConflict('run is no longer active')
        isAffected =
          mode === 'active-run'
            ? ({ state: progress, targetRunId }) => progress === 'waiting-choice' || targetRunId === runId
            : ({ targetRunId }) => targetRunId !== runId
      } else if (mode !== 'idle') {
        return fail('submission cancellation mode is invalid')
      } else if (fields.runId !== undefined || activeRunId !== undefined) {
        throw lifecycleConflict('idle cleanup requires an idle thread')
      }
      // Queued submissions survive in every mode, and so does a starting one whose classification
      // is not "steer".
      const canceledSubmissions = [...state.submissions.values()]
        .filter(({ state: progress, classification }) =>
          progress === 'starting' ? classification === 'steer' : progress === 'waiting-choice',
        )
        .filter(isAffected)
        .map((submission) => resolveSubmission(submission, 'canceled', now))
      // With nothing to cancel, no record is written and the loaded thread is returned, so
      // repeating a finished cancellation adds nothing to the journal.
      if (canceledSubmissions.length === 0) return state.record
      const payload = { canceledSubmissions, now }
      return (await states.append(state, fields.expected, 'run-submissions-canceled', payload, now)).record
    },

    async reorderSubmission(input) {
      const keys = ['scope', 'submissionId', 'direction', 'now'] as const
      const fields = readWrite(input, keys, 'RECORD_INVALID', 'reorder submission input')
      const scope = threadScope(fields.scope)
      const submissionId = text(fields.submissionId, 128, 'submission id')
      const direction = oneOf(fields.direction, ['move-up', 'move-down'], 'submission reorder direction')
      const now = count(fields.now, 'submission reorder time')
      const state = await states.loadActive(scope)
      const submission = state.submissions.get(submissionId)
      // Copied because the swap below writes into the array, and the loaded state must not change
      // before the append succeeds.
      const queueOrder = [...state.record.queueOrder]
      const place = queueOrder.indexOf(submissionId)
      if (submission?.state !== 'queued' || place === -1) throw lifecycleConflict('submission is not queued')
      // Swaps with the direct neighbour: in [a, b, c], moving b up has place 1 and neighbour 0,
      // giving [b, a, c]. Moving a up looks at -1 and moving c down at 3; both find undefined, so
      // the submission is returned unchanged and nothing is written.
      const neighbour = place + (direction === 'move-up' ? -1 : 1)
      const other = queueOrder[neighbour]
      if (other === undefined) return submission
      queueOrder[place] = other
      queueOrder[neighbour] = submissionId
      // Only the moved submission gets a new `updatedAt`; the neighbour changes place without
      // being touched itself.
      const payload = { submission: { ...submission, updatedAt: now }, queueOrder }
      return stored(await states.append(state, fields.expected, 'submission-updated', payload, now), submissionId)
    },

    async readSubmissions(input) {
      const fields = read(input, ['scope', 'limit'], 'SCOPE_INVALID', 'read submissions input', ['before'])
      const scope = threadScope(fields.scope)
      const owner = scopeDigest(scope)
      const offset = readPageOffset(fields.before, 'submissions', owner)
      // A missing thread gives an empty list, not an error. The map's insertion order is the order
      // that the page offset counts in.
      const submissions = [...((await states.load(scope))?.submissions.values() ?? [])]
      return page(submissions, offset, fields.limit, 'submissions', owner)
    },

    async appendActiveSubmission(input) {
      const label = 'append active submission input'
      const fields = readWrite(input, ['message', 'submission'], 'RECORD_INVALID', label, ['media'])
      const message = cleanMessage(fields.message)
      const submission = cleanSubmission(fields.submission)
      if (scopeDigest(message.scope) !== scopeDigest(submission.scope)) {
        throw threadStoreError('SCOPE_INVALID', 'scope does not match the stored owner')
      }
      const { targetRunId, submissionId } = submission
      // Message and submission share one id and body, so a single record can hold both. The shared
      // id also lets the media read below find message, submission and capsule by `messageId`
      // alone.
      const isOneOperation =
        message.messageId === submissionId &&
        message.body === submission.body &&
        message.role === 'user' &&
        message.source === 'user-input' &&
        submission.classification === 'pending' &&
        submission.state === 'waiting-choice'
      if (!isOneOperation || targetRunId === undefined) {
        return fail('active submission message and choice do not form one operation')
      }
      const state = await states.loadActive(message.scope, 'active submission no longer belongs to the current run')
      await assertTakesSupplements(state, targetRunId)
      assertRoom(state)
      // An id taken by either a message or a submission is refused. Unlike `appendSubmission`,
      // even an identical repeat conflicts here.
      if (state.messages.get(submissionId) ?? state.submissions.get(submissionId)) {
        throw threadStoreError('CURSOR_CONFLICT', 'active submission identity already exists')
      }
      const payload = { message, messageDigest: messageDigestOf(message), submission }
      const hasMedia = fields.media !== undefined
      // Verification finishes before the append, so a failure leaves neither message nor
      // submission behind. The media go into the record but not into the answer, which is built
      // from `payload`.
      const media = hasMedia ? { media: await verifiedMedia(fields.media, message, targetRunId) } : {}
      const kind = hasMedia ? 'active-submission-media-appended' : 'active-submission-appended'
      const next = await states.append(state, fields.expected, kind, { ...payload, ...media }, submission.createdAt)
      return Object.freeze({ ...payload, thread: next.record })
    },

    async readHarnessSubmissionMedia(input) {
      const fields = read(input, ['scope', 'messageId'], 'SCOPE_INVALID', 'submission media input')
      const state = await states.load(threadScope(fields.scope))
      const messageId = String(fields.messageId)
      const capsule = state?.submissionMedia.get(messageId)
      // Null means that the thread or its capsule does not exist. From here on, a capsule is
      // stored, and any mismatch is thrown as an error instead of being hidden behind null.
      if (!state || !capsule) return null
      const changed = () => threadStoreError('TAIL_INVALID', 'submission media proof changed')
      const { targetRunId, runDigest } = capsule
      const found = state.messages.get(messageId)
      // The message digest is computed afresh, and the run digest must equal that of the thread's
      // binding. If the message is missing, the first comparison is undefined against undefined
      // and passes, so the separate `!found` test below is essential.
      const isProven =
        found?.messageDigest === (found && messageDigestOf(found.message)) &&
        state.submissions.has(messageId) &&
        state.bindings.get(targetRunId)?.runDigest === runDigest
      if (!found || !isProven || !cleanMedia) throw changed()
      // Cleaning the stored capsule again must reproduce it exactly; a capsule that comes out
      // different is rejected, not returned in its corrected form.
      const again = cleanMedia(capsule, found.message, targetRunId)
      if (canonicalJson(again) !== canonicalJson(capsule)) throw changed()
      return Object.freeze({ ...found, capsule })
    },
  }
}
