/*
 * Checks how the thread's side of a steering message is settled once the run has accepted it. A
 * fake thread state and a fake run receipt describe the same message, and the tests change one
 * side or the other to see whether a mutation is written, skipped or refused. Writes are only
 * recorded and the state is not changed by them, so expectations look at the list of written
 * mutations.
 */
import { expect, it, test } from 'vitest'
import { digest } from '#shared/kit/canonical-json.ts'
import { codedError } from '#shared/kit/errors.ts'
import type { AssistantSubmission, DerivedThreadState, ThreadMessage } from '../../records/threads/types.ts'
import { threadScopeOf } from '../../store/thread-of-run.ts'
import type { ThreadStorePorts } from '../../store/types.ts'
import { SCOPE } from '../run-methods/testing.ts'
import { acceptedGoalSubmissions, createHarnessThreadMethods } from './thread-methods.ts'

const scope = threadScopeOf(SCOPE)
const message = { role: 'user', source: 'user-input', body: 'More', attachmentRefs: [] } as unknown as ThreadMessage
/**
 * Thread and receipt share this digest, so by default both stores agree on the message.
 */
const messageDigest = digest('assistant-thread-message-v1', message)
const steer = {
  submissionId: 'm2',
  body: 'More',
  classification: 'steer',
  state: 'starting',
  targetRunId: 'run-1',
  queuePosition: 0,
} as unknown as AssistantSubmission

/** A thread with one message to a running task, which the run has accepted. */
function aThread(changes: Partial<AssistantSubmission> = {}, received: object = {}) {
  // The changes alter the thread's submission and the received fields alter the run's copy, which
  // lets a test break either side alone.
  const written: unknown[] = []
  const state = {
    record: { scope, queueOrder: ['m2', 'm3'], cursor: {} },
    messages: new Map([['m2', { message, messageDigest }]]),
    submissions: new Map([['m2', { ...steer, ...changes }]]),
  } as unknown as DerivedThreadState
  const receipt = {
    sourceMessageDigest: messageDigest,
    message: { sourceMessageId: 'm2', body: 'More', attachmentRefs: [], ...received },
  }
  const thread = { conflicts: 0 }
  const ports = {
    load: async () => state,
    async appendMutation(_state: unknown, _expected: unknown, kind: string, payload: unknown) {
      // Counts down before the test: from 3, the first three appends leave 2, 1 and 0 and throw,
      // and the fourth leaves -1 and is written. From 0, the first one is written.
      thread.conflicts -= 1
      if (thread.conflicts >= 0) throw codedError('THREAD_STORE_CURSOR_CONFLICT')
      written.push([kind, payload])
      return state
    },
    runStore: { readHarnessGoalInputReceipt: async () => receipt },
  } as unknown as ThreadStorePorts
  const methods = createHarnessThreadMethods(ports)
  const reconcile = () => methods.reconcileHarnessGoalSubmission({ scope, submissionId: 'm2', now: 7 })
  return { thread, state, written, methods, reconcile, runStore: ports.runStore }
}

test('a message that the run has accepted counts as delivered', async () => {
  const { thread, reconcile, written, state, runStore } = aThread()
  // Three cursor conflicts come first, yet exactly one mutation may be written in the end.
  thread.conflicts = 3
  expect(await reconcile()).toEqual({ accepted: true, runId: 'run-1' })
  // A consumed submission has no place in the queue, so its position is dropped and "m2" leaves
  // the order, with "m3" staying.
  const { queuePosition: _, ...rest } = steer
  const submission = { ...rest, state: 'consumed', updatedAt: 7 }
  expect(written).toEqual([['submission-updated', { submission, queueOrder: ['m3'] }]])
  const run = { runtimeProtocol: 'main-harness-v1', scope: SCOPE } as never
  expect([...(await acceptedGoalSubmissions(state, run, runStore))]).toEqual(['m2'])
  // Without the harness protocol on the run, no submission counts as accepted, even though the
  // receipt is there.
  expect((await acceptedGoalSubmissions(state, { scope: SCOPE } as never, runStore)).size).toBe(0)
})

// A message that is not a steer or has no target run is not accepted. The canceled one is reported
// as accepted, but its state is left as it is.
it.each([
  [{ classification: 'queued-task' }, false],
  [{ targetRunId: undefined }, false],
  [{ state: 'canceled' }, true],
] as const)('writes nothing for %j', async (changes, accepted) => {
  const { reconcile, written } = aThread(changes)
  expect(await reconcile()).toMatchObject({ accepted })
  expect(written).toEqual([])
})

test('two stores that hold different messages under one id are never reconciled', async () => {
  // The id and digest still match here; the differing body alone is enough to refuse.
  await expect(aThread({}, { body: 'Less' }).reconcile()).rejects.toThrow('HARNESS_GOAL_SUBMISSION_PROOF')
})

test('only what the user said himself can steer a task', async () => {
  const { methods, state } = aThread()
  const prove = () => methods.readHarnessGoalMessageProof({ scope, messageId: 'm2' })
  expect(await prove()).toEqual({ message, messageDigest })
  const answer = { ...message, source: 'clarification-answer' }
  // The digest is made anew for the changed message, so the refusal comes from its source and not
  // from a digest that no longer fits.
  const stored = { message: answer, messageDigest: digest('assistant-thread-message-v1', answer) }
  ;(state.messages as unknown as Map<string, unknown>).set('m2', stored)
  await expect(prove()).rejects.toThrow('HARNESS_GOAL_INPUT_MESSAGE_PROOF')
})
