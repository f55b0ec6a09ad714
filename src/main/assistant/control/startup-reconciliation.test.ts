/*
 * Builds the half-finished states that a crash can leave in a real store, runs the reconciler over
 * them and reads back what became of runs, threads and submissions. The open helper gives each
 * test its own folder, with one thread and functions that read the current records. A test writes
 * to the run store or the thread store alone to make the two disagree, then calls reconcile.
 */
import { describe, expect, it } from 'vitest'
import { digest } from '#shared/kit/canonical-json.ts'
import { temporaryFolder } from '#main/platform/files/testing.ts'
import { CREATION, RUN, THREAD } from '../records/runs/testing.ts'
import type { RunCreation } from '../records/runs/types.ts'
import { messageOf } from '../records/threads/testing.ts'
import type { AssistantSubmission } from '../records/threads/types.ts'
import { createAssistantRuntimeStoreV1 } from '../store/runtime-store.ts'
import { createThreadStates } from '../store/thread-states.ts'
import type { SubmissionTransition } from '../store/types.ts'
import { createAssistantRuntimeStartupReconcilerV1 } from './startup-reconciliation.ts'

/**
 * Leaving out threadId turns the thread's scope into the canvas scope that reconcileCanvas takes.
 */
const { threadId: _threadId, ...CANVAS } = THREAD
/**
 * Without its runtimeProtocol the run is not held back by the protocol check in settleActiveRun,
 * so the later steps can be reached.
 */
const { runtimeProtocol: _protocol, ...MODEL_TASK } = CREATION

async function open() {
  const ownedRoot = temporaryFolder()
  const runtimeStore = createAssistantRuntimeStoreV1({ ownedRoot })
  const { threadStore, runStore } = runtimeStore
  await threadStore.createThread({ scope: THREAD, now: 1 })
  const thread = async () => (await threadStore.getThread({ scope: THREAD }))!
  const run = async () => (await runStore.getRun({ scope: RUN }))!
  // ownsRun looks into this set at the time of the call, so a test can claim or release a run
  // between two passes.
  const owned = new Set<string>()
  const reports: string[] = []
  // A new reconciler is built for each call, as after a fresh start, so no running pass is carried
  // over from an earlier one.
  const reconcile = () =>
    createAssistantRuntimeStartupReconcilerV1({
      clock: () => 5_000,
      ownsRun: ({ runId }) => owned.has(runId),
      runtimeStore,
    }).reconcileCanvas({ canvasScope: CANVAS, onProgress: ({ reason }) => void reports.push(reason) })

  /** A message to the working run, with the choice recorded up to `steps`. */
  async function submit(...steps: [SubmissionTransition, object?][]): Promise<AssistantSubmission> {
    const message = messageOf('s1', '画山')
    const submission = {
      schema: 'assistant-submission-v1',
      scope: THREAD,
      submissionId: 's1',
      body: '画山',
      classification: 'pending',
      state: 'waiting-choice',
      targetRunId: RUN.runId,
      createdAt: 20,
      updatedAt: 20,
    } as const
    // A write names the cursor it expects, so the thread is read again before this one and before
    // each step below.
    await threadStore.appendActiveSubmission({ expected: (await thread()).cursor, message, submission })
    for (const [transition, target] of steps) {
      const step = { scope: THREAD, submissionId: 's1', transition, now: 30, ...target }
      await threadStore.updateSubmission({ expected: (await thread()).cursor, ...step })
    }
    return submission
  }
  const submission = async () => (await threadStore.readSubmissions({ scope: THREAD, limit: 9 })).items[0]
  return { ...runtimeStore, ownedRoot, thread, run, owned, reports, reconcile, submit, submission }
}

describe('after a crash', () => {
  it('ends a run that its thread never heard of, and leaves the thread idle', async () => {
    const { runStore, reconcile, run, thread, reports, owned } = await open()
    // The run is created but not bound, so the thread's activeRunId stays undefined.
    await runStore.createRun({ run: MODEL_TASK })
    // While this process owns the run, a pass must leave it as created. Once the set is cleared,
    // the same run counts as interrupted.
    owned.add(RUN.runId)
    await reconcile()
    expect((await run()).status).toBe('created')
    owned.clear()
    await reconcile()
    expect((await run()).terminal).toMatchObject({ status: 'failed', executionEvidence: 'never-executed' })
    // A single report shows that the first pass said nothing, and that the second did not settle
    // the run again as an active one.
    expect([(await thread()).activeRunId, reports]).toEqual([undefined, ['terminal']])
  })

  it('frees the thread of a run that has ended', async () => {
    const { runStore, createAndBindRun, reconcile, run, thread } = await open()
    await createAndBindRun({ run: MODEL_TASK })
    const terminal = { status: 'failed', reasonCode: 'test', settledAt: 40 } as const
    // This writes the end to the run store alone. The thread still names the run as active, as if
    // the crash came between the two writes.
    await runStore.settleTerminal({ scope: RUN, terminal })
    expect((await thread()).activeRunId).toBe(RUN.runId)
    await reconcile()
    // The terminal must equal the recorded one, since the reconciler passes it on and does not
    // make up a new reason or time.
    expect([(await thread()).activeRunId, (await run()).terminal]).toEqual([undefined, terminal])
  })

  // The first run has no answer to publish and falls through to the last step of settleActiveRun.
  // The second stops at the protocol check and the third at the kinds that the page carries out,
  // so both stay without a terminal.
  it.each<[string, RunCreation, string | undefined]>([
    ['nobody drives', MODEL_TASK, 'recovery-required'],
    ['the agent loop can take up again', CREATION, undefined],
    ['the page carries out', { ...MODEL_TASK, kind: 'run-control' }, undefined],
  ])('closes or keeps a run that %s', async (_name, creation, status) => {
    const { createAndBindRun, reconcile, run } = await open()
    await createAndBindRun({ run: creation })
    await reconcile()
    expect((await run()).terminal?.status).toBe(status)
  })

  it('publishes an answer that stood in both journals', async () => {
    const { runStore, threadStore, createAndBindRun, reconcile, run, thread } = await open()
    await createAndBindRun({ run: MODEL_TASK })
    // Reads the cursor anew for each journal write, because the write before has moved it.
    const at = async () => ({ expected: (await run()).cursor, goalRevision: 1 })
    const start = { schema: 'assistant-realtime-item-start-v1', scope: RUN, itemId: 'answer', startedAt: 2 } as const
    await runStore.startItem({ ...(await at()), item: { ...start, kind: 'final-answer', source: 'provider-answer' } })
    const item = { scope: RUN, itemId: 'answer' }
    await runStore.appendItemDelta({ ...(await at()), ...item, deltaIndex: 1, delta: '画好了。', now: 3 })
    // The digest covers the whole text of the item, which here is the one delta appended above.
    const finalDigest = digest('assistant-realtime-item-content-v1', { content: '画好了。' })
    const completion = { finishReason: 'stop', usage: { status: 'unknown' }, completedAt: 4 } as const
    await runStore.completeItem({ ...(await at()), ...item, finalDigest, completion })
    // publishAnswer finds the message by these three fields and by a body equal to the item's
    // content. If one of them differed, the run would end as 'recovery-required'.
    const origin = { role: 'assistant', source: 'run-final-answer', sourceRunId: RUN.runId } as const
    const message = messageOf('m2', '画好了。', origin)
    await threadStore.appendMessage({ expected: (await thread()).cursor, message })
    await reconcile()
    expect((await run()).terminal).toMatchObject({
      status: 'succeeded',
      reasonCode: 'model-task-completed-on-startup',
      finalMessageId: 'm2',
    })
  })

  // The flag says whether the run took over the new goal before the crash. In the last row no
  // thread 't2' exists while the source thread still has its run, so the choice goes back to the
  // user and is not aborted.
  it.each<[string, [SubmissionTransition, object?][], boolean, string]>([
    ['a steer that never began', [['choose-steer']], false, 'waiting-choice'],
    ['a steer that did not arrive', [['begin-steer']], false, 'waiting-choice'],
    ['a steer that arrived', [['begin-steer']], true, 'consumed'],
    ['a new thread that never opened', [['begin-new-thread', { targetThreadId: 't2' }]], false, 'waiting-choice'],
  ])('completes or hands back %s', async (_name, steps, hasArrived, state) => {
    const { runStore, createAndBindRun, reconcile, submit, submission, run, owned } = await open()
    await createAndBindRun({ run: CREATION })
    await submit(...steps)
    if (hasArrived) {
      // sourceMessageId equals the submission's id, which is how wasSteered connects the revised
      // goal with the message.
      const nextGoal = { revision: 2, summary: '画山', sourceMessageId: 's1' }
      const invalidated = { grantRefs: [], actionIntentRefs: [], itemIds: [] }
      const transition = {
        schema: 'assistant-goal-revision-transition-v1',
        scope: RUN,
        supersededRevision: 1,
        nextGoal,
        invalidated,
        preservedExecutionTruthRefs: [],
        requiresAbort: true,
        transitionedAt: 31,
      } as const
      await runStore.reviseGoal({ expected: (await run()).cursor, scope: RUN, transition })
      // The second half of the proof: wasSteered also wants a route frozen at the goal's own
      // revision, here 2. The revised goal alone would not satisfy it.
      const event = { eventId: 'r', scope: RUN, goalRevision: 2, kind: 'route-frozen', at: 32 } as const
      await runStore.appendEvent({ expected: (await run()).cursor, event })
    }
    // Ownership keeps the run itself untouched, while its submissions are still repaired, because
    // repairChoices asks ownsSubmissionChoice and not ownsRun.
    owned.add(RUN.runId)
    await reconcile()
    expect((await submission())?.state).toBe(state)
  })

  it('completes the removal of a thread', async () => {
    const { ownedRoot, threadStore, reconcile } = await open()
    // A second view of the same folder appends the pending record directly, so the deletion is
    // announced but not carried out.
    const states = createThreadStates(ownedRoot)
    const state = await states.loadActive(THREAD)
    const payload = { queueDisposition: 'cancel-all', canceledSubmissions: [], now: 9 }
    await states.append(state, state.record.cursor, 'thread-delete-pending', payload, 9)
    await reconcile()
    expect((await threadStore.getThread({ scope: THREAD }))?.state).toBe('deleted')
  })
})
