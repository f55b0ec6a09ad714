/*
 * Decides whether a steering message held in a thread was accepted by the run it targets, and
 * settles the thread's copy to match. The proof is a receipt read from the run, which must agree
 * with the thread's message in digest, id, body and attachment references. A missing receipt means
 * not accepted, while a receipt that disagrees is an error. Reconciling one submission loads the
 * thread, checks the receipt and appends at the loaded cursor, and starts over when that cursor
 * has moved.
 */
import { canonicalJson, digest, frozenJsonClone, snapshotExact } from '#shared/kit/canonical-json.ts'
import { codedError, errorCode } from '#shared/kit/errors.ts'
import { safeInteger, text } from '#shared/kit/records.ts'
import { runScope, type ThreadScope } from '#shared/kit/runtime-scopes.ts'
import { isOneOf } from '#shared/kit/values.ts'
import { withRetries } from '#shared/kit/waiting.ts'
import { MAIN_HARNESS_PROTOCOL } from '#shared/assistant/runtime/run-terms.ts'
import { createHarnessMessageMediaProof } from '../media/message-proof.ts'
import type { HarnessThreadMethods } from '../../records/harness/store-methods.ts'
import type { AssistantRun } from '../../records/runs/types.ts'
import type { AssistantSubmission, DerivedThreadState } from '../../records/threads/types.ts'
import type { RunProofPort, ThreadStorePorts } from '../../store/types.ts'

// A message to a running task lies in the thread, which carries it, and in the run, which accepted it. The two are
// written one after the other; what the run has accepted counts as delivered.

const MAX_ATTEMPTS = 4
const OPEN_STATES = ['starting', 'waiting-choice'] as const
/**
 * A submission in one of these states may still be reported as accepted, but reconcile writes no
 * further mutation for it.
 */
const SETTLED_STATES = ['consumed', 'canceled'] as const

type Receipts = Partial<Pick<RunProofPort, 'readHarnessGoalInputReceipt'>>

function failProof(): never {
  throw codedError('HARNESS_GOAL_SUBMISSION_PROOF')
}
function failInput(): never {
  throw codedError('HARNESS_GOAL_SUBMISSION_INPUT')
}

/**
 * Answers false when there is nothing to prove, and throws when thread and run contradict each
 * other. Callers can therefore take false as a plain no.
 */
async function isAccepted(
  { messages }: DerivedThreadState,
  scope: ThreadScope,
  submission: AssistantSubmission | undefined,
  { readHarnessGoalInputReceipt }: Receipts,
): Promise<boolean> {
  if (!submission || submission.classification !== 'steer' || !readHarnessGoalInputReceipt) return false
  const { submissionId, targetRunId, state, body } = submission
  if (!targetRunId || !isOneOf(state, [...OPEN_STATES, ...SETTLED_STATES])) return false
  const run = runScope({ ...scope, runId: targetRunId })
  const receipt = await readHarnessGoalInputReceipt({ scope: run, sourceMessageId: submissionId })
  if (!receipt) return false
  // A receipt exists by now, so a thread without the message is a contradiction, not a refusal.
  const { message, messageDigest } = messages.get(submissionId) ?? failProof()
  // The body is checked against both the stored message and the submission, as each keeps its own
  // copy. Attachment references are compared as canonical JSON because they are structured values,
  // for which === would compare identity.
  const isSame =
    receipt.sourceMessageDigest === messageDigest &&
    receipt.message.sourceMessageId === submissionId &&
    receipt.message.body === message.body &&
    receipt.message.body === body &&
    canonicalJson(receipt.message.attachmentRefs) === canonicalJson(message.attachmentRefs)
  return isSame || failProof()
}

/** What a settling run has accepted is consumed, where the thread would otherwise cancel it. */
export async function acceptedGoalSubmissions(
  state: DerivedThreadState,
  run: AssistantRun,
  runStore: Receipts,
): Promise<ReadonlySet<string>> {
  const accepted = new Set<string>()
  if (run.runtimeProtocol !== MAIN_HARNESS_PROTOCOL) return accepted
  for (const submission of state.submissions.values()) {
    // The state is tested before the await, so submissions that are settled or belong to another
    // run cost no receipt read.
    const isOfRun = submission.targetRunId === run.scope.runId && isOneOf(submission.state, OPEN_STATES)
    if (isOfRun && (await isAccepted(state, state.record.scope, submission, runStore))) {
      accepted.add(submission.submissionId)
    }
  }
  return accepted
}

export function createHarnessThreadMethods(ports: ThreadStorePorts): HarnessThreadMethods {
  const { load, appendMutation, runStore } = ports

  // Load, check and append form one unit, since the append relies on the cursor of this very load.
  // A retry has to repeat all three.
  async function reconcile(scope: ThreadScope, submissionId: string, now: number) {
    const state = await load(scope)
    const submission = state?.submissions.get(submissionId)
    if (!state || !(await isAccepted(state, scope, submission, runStore))) return { accepted: false } as const
    // The assertion holds because isAccepted answers false for an undefined submission. The queue
    // position is dropped, as a consumed submission leaves the queue.
    const { queuePosition: _, ...steer } = submission!
    if (!isOneOf(steer.state, SETTLED_STATES)) {
      const consumed = { ...steer, state: 'consumed', updatedAt: now }
      // With a queue of a, b, c and b consumed, the payload carries a, c. Submission and queue go
      // into one mutation, so they cannot drift apart.
      const queueOrder = state.record.queueOrder.filter((id) => id !== submissionId)
      const payload = { submission: consumed, queueOrder }
      await appendMutation(state, state.record.cursor, 'submission-updated', payload, now)
    }
    return { accepted: true, runId: steer.targetRunId! } as const
  }

  return Object.freeze<HarnessThreadMethods>({
    ...createHarnessMessageMediaProof(ports),

    async readHarnessGoalMessageProof(input) {
      const { scope, messageId } = snapshotExact(input, ['scope', 'messageId'])
      const stored = (await load(scope as ThreadScope))?.messages.get(messageId as string)
      // The digest is computed afresh from the stored message, so a digest that no longer fits its
      // content fails. A missing thread or message fails on the first comparison and ends in the
      // same error.
      const isProven =
        stored?.message.role === 'user' &&
        stored.message.source === 'user-input' &&
        stored.messageDigest === digest('assistant-thread-message-v1', stored.message)
      if (!isProven) throw codedError('HARNESS_GOAL_INPUT_MESSAGE_PROOF')
      return frozenJsonClone({ message: stored.message, messageDigest: stored.messageDigest })
    },

    async reconcileHarnessGoalSubmission(input) {
      const fields = snapshotExact(input, ['scope', 'submissionId', 'now'])
      const submissionId = text(fields.submissionId, {}, failInput)
      const now = safeInteger(fields.now, { min: 0 }, failInput)
      const result = await withRetries({
        attempt: () => reconcile(fields.scope as ThreadScope, submissionId, now),
        // A cursor conflict asks for another attempt without a pause while count is below 4.
        // Success, any other error and a conflict at count 4 give undefined.
        pauseAfter: (outcome, count) =>
          outcome.status === 'rejected' &&
          errorCode(outcome.reason) === 'THREAD_STORE_CURSOR_CONFLICT' &&
          count < MAX_ATTEMPTS
            ? 0
            : undefined,
      })
      return Object.freeze(result)
    },
  })
}
