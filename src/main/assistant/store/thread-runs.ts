/*
 * Ties runs to a thread, checks such ties and releases them when a run has ended. Each change
 * loads the thread, asks the run store for the run's own record and appends an entry only if the
 * two agree. Binding comes first and sets the active run that settling later requires. Settling
 * also decides the fate of submissions still open on that run: those it took up are consumed, the
 * rest canceled, and a reply to its answer is queued first. State comes from the thread journal on
 * each call.
 */
import { digest } from '#shared/kit/canonical-json.ts'
import { runScope, scopeDigest, type ThreadScope, threadScope } from '#shared/kit/runtime-scopes.ts'
import { isOneOf } from '#shared/kit/values.ts'
import { TERMINAL_STATUSES } from '#shared/assistant/runtime/run-terms.ts'
import type { AssistantRun } from '../records/runs/types.ts'
import { resolveSubmission } from '../records/threads/clean-submission.ts'
import { threadRulesFor } from '../records/threads/fields.ts'
import type { AssistantSubmission, DerivedThreadState } from '../records/threads/types.ts'
import { type PageFault, readPages } from './page-cursors.ts'
import type { InputReader } from './store-inputs.ts'
import { takeTransition } from './submission-transitions.ts'
import type { ThreadStates } from './thread-states.ts'
import type { CoreThreadStore, RunProofPort } from './types.ts'

type RunOperations = Pick<CoreThreadStore, 'bindRun' | 'verifyRunBinding' | 'settleRunReference'>

export interface ThreadRunNeeds extends InputReader {
  readonly runStore: Partial<RunProofPort>
  /** The ids of the messages that a run of the agent loop has taken up as its next goal. */
  readonly acceptedGoalSubmissions?: (
    state: DerivedThreadState,
    run: AssistantRun,
    runStore: Partial<RunProofPort>,
  ) => Promise<ReadonlySet<string>>
}

/** So shortly before the answer was whole, the user has read its last words but had no time to choose. */
const LAST_WORDS_MS = 5_000

const { text, count, hex64, fail } = threadRulesFor('BINDING_INVALID')

/**
 * The scope is part of the digest, so the same run id and run digest in another thread give a
 * different binding digest, and a proof cannot be carried from one thread to another.
 */
const bindingDigestOf = (scope: ThreadScope, runId: string, runDigest: string) =>
  digest('assistant-thread-run-binding-v1', { scope, runId, runDigest })

/** The tie between a thread and its runs. The run's own journal proves each step before it is written here. */
export function createThreadRunOperations(states: ThreadStates, needs: ThreadRunNeeds): RunOperations {
  const { read, readWrite, runStore, acceptedGoalSubmissions } = needs

  // Returns null for an unknown run and leaves the refusal to the callers, whose checks also fail
  // on null.
  async function readRun(scope: ThreadScope, runId: string): Promise<AssistantRun | null> {
    if (!runStore.getRun) return fail('RunStore proof port is unavailable')
    return runStore.getRun({ scope: runScope({ ...scope, runId }) })
  }

  /** A steer took effect once the run was routed anew under the goal that it brought. */
  async function wasRoutedAnew({ scope, goal }: AssistantRun): Promise<boolean> {
    const { readEvents } = runStore
    // Without events nothing shows that the steer took effect, so it counts as not consumed and
    // settlement cancels it.
    if (!readEvents) return false
    const refuse = (fault: PageFault) =>
      fail(`run event proof pagination ${fault === 'limit' ? 'exceeded its bound' : 'is invalid'}`)
    // Pages are read one at a time, and the first match ends the reading. The revision must be
    // equal: with the goal at revision 3, a route frozen at revision 2 proves nothing.
    for await (const events of readPages((page) => readEvents({ scope, ...page }), refuse)) {
      if (events.some(({ kind, goalRevision }) => kind === 'route-frozen' && goalRevision === goal.revision)) {
        return true
      }
    }
    return false
  }

  // Joins the ids reported by the agent loop with those that the thread's own records prove.
  // Without that optional source the set starts empty.
  async function findConsumed(state: DerivedThreadState, run: AssistantRun): Promise<ReadonlySet<string>> {
    const { runId } = run.scope
    const consumed = new Set(await acceptedGoalSubmissions?.(state, run, runStore))
    for (const { submissionId, state: progress, classification, targetRunId } of state.submissions.values()) {
      if (progress !== 'starting' || targetRunId !== runId) continue
      // Only the steer that gave the run its present goal can qualify, and the events are read for
      // that one alone. A queued task that is starting on this run needs no further proof.
      const isSteer = classification === 'steer' && submissionId === run.goal.sourceMessageId
      if (classification === 'queued-task' || (isSteer && (await wasRoutedAnew(run)))) consumed.add(submissionId)
    }
    return consumed
  }

  /** What the user says to an answer is the next task, and no supplement to the one that is just ending. */
  function findReply(
    { submissions, messages }: DerivedThreadState,
    run: AssistantRun,
  ): AssistantSubmission | undefined {
    const answer = messages.get(run.terminal?.finalMessageId ?? '')
    if (!answer) return undefined
    // With an answer created at 100,000 ms the limit is 95,000. A message from 96,000 is a reply
    // to it, while one from 94,000 is left to be settled with the run.
    const since = answer.message.createdAt - LAST_WORDS_MS
    return [...submissions.values()].find(
      ({ state, classification, targetRunId, createdAt }) =>
        state === 'waiting-choice' &&
        classification === 'pending' &&
        targetRunId === run.scope.runId &&
        createdAt >= since,
    )
  }

  // Selects what cannot outlive the run. A submission still waiting for a choice ends even if it
  // names no run, but one aimed at another run stays. Submissions in other states are left alone.
  const endsWith = (runId: string) => (submission: AssistantSubmission) => {
    const { state, classification, targetRunId } = submission
    if (state === 'waiting-choice') return targetRunId === undefined || targetRunId === runId
    return state === 'starting' && targetRunId === runId && isOneOf(classification, ['steer', 'queued-task'])
  }

  return {
    async bindRun(input) {
      const keys = ['scope', 'runId', 'runDigest', 'now'] as const
      const fields = readWrite(input, keys, 'BINDING_INVALID', 'bindRun input')
      const scope = threadScope(fields.scope)
      const runId = text(fields.runId, 128, 'run id')
      const runDigest = hex64(fields.runDigest, 'run digest')
      const now = count(fields.now, 'binding time')
      const state = await states.load(scope)
      if (state?.record.state !== 'active') return fail('thread is not active')
      const known = state.bindings.get(runId)
      // A repeated binding is answered before the check for an active run, which would otherwise
      // refuse it because of the very run it bound. The same id with another digest is a conflict.
      if (known) {
        if (known.runDigest !== runDigest) fail('run binding digest conflicts')
        return Object.freeze({ thread: state.record, runId, runDigest, bindingDigest: known.bindingDigest })
      }
      if (state.record.activeRunId) fail('thread already has an active run')
      const run = await readRun(scope, runId)
      // The run store must know the run under the same digest and scope, and not as ended. A
      // missing run fails at the first comparison.
      const isActive =
        run?.runDigest === runDigest &&
        !isOneOf(run.status, TERMINAL_STATUSES) &&
        scopeDigest(run.scope) === scopeDigest({ ...scope, runId })
      if (!isActive) fail('RunStore did not verify this active run')
      const binding = { runId, runDigest, bindingDigest: bindingDigestOf(scope, runId, runDigest), now }
      // The expected cursor is compared inside append, so a stale one is refused there and nothing
      // is written.
      const { record: thread } = await states.append(state, fields.expected, 'run-bound', binding, now)
      return Object.freeze({ thread, runId, runDigest, bindingDigest: binding.bindingDigest })
    },

    async verifyRunBinding(input) {
      const keys = ['scope', 'runId', 'runDigest', 'bindingDigest'] as const
      const fields = read(input, keys, 'BINDING_INVALID', 'run binding proof')
      // The values are only looked up and compared, not cleaned. A malformed id, an unknown thread
      // or a wrong digest simply gives false.
      const binding = (await states.load(threadScope(fields.scope)))?.bindings.get(String(fields.runId))
      return (
        binding !== undefined &&
        binding.runDigest === fields.runDigest &&
        binding.bindingDigest === fields.bindingDigest
      )
    },

    async settleRunReference(input) {
      const keys = ['scope', 'runId', 'terminalStatus', 'now'] as const
      const fields = readWrite(input, keys, 'BINDING_INVALID', 'settleRunReference input')
      const scope = threadScope(fields.scope)
      let state = await states.load(scope)
      const runId = state?.record.activeRunId
      if (!state || runId === undefined || runId !== fields.runId) return fail('run is not active on this thread')
      const { terminalStatus } = fields
      if (!isOneOf(terminalStatus, TERMINAL_STATUSES)) return fail('terminal status is invalid')
      const run = await readRun(scope, runId)
      // The caller's word is not enough: the run's own record must have ended with the same
      // status. A run that failed cannot be settled as completed.
      if (run?.terminal?.status !== terminalStatus) return fail('RunStore terminal proof is missing')
      // This is worked out before the reply is queued, so it rests on the submissions as they
      // stood when the run ended.
      const consumed = await findConsumed(state, run)
      const now = count(fields.now, 'settlement time')
      let { expected } = fields
      const reply = findReply(state, run)
      if (reply) {
        const queued = takeTransition(reply, state.record, 'choose-queue', {}, now)
        state = await states.append(state, expected, 'submission-updated', queued, now)
        // Queuing the reply has moved the cursor. The next append must expect the new one, or it
        // would be refused as stale because of this call's own write.
        expected = state.record.cursor
      }
      // The list is read from the state after that step, so the reply is judged by what it has
      // become and not as a submission still waiting.
      const resolvedSubmissions = [...state.submissions.values()]
        .filter(endsWith(runId))
        .map((submission) =>
          resolveSubmission(submission, consumed.has(submission.submissionId) ? 'consumed' : 'canceled', now),
        )
      const payload = { runId, terminalStatus, resolvedSubmissions, now }
      return (await states.append(state, expected, 'run-settled', payload, now)).record
    },
  }
}
