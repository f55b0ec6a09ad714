/*
 * Drives the runtime store through its own operations on journals in a temporary folder, and
 * checks that threads, queued submissions, runs and canvas lists stay consistent. Each case gets
 * its helpers from `openThread`, which fetch the current cursor just before most writes, so that a
 * refusal comes from the rule under test and not from a stale cursor. The usual order is to create
 * the thread, start a run and settle it, because a run needs an existing thread and a thread holds
 * one active run at a time. Some cases open a second store on the same folder to show that the
 * state comes back from disk.
 */
import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { describe, expect, it } from 'vitest'
import { canonicalJson } from '#shared/kit/canonical-json.ts'
import { scopeDigest } from '#shared/kit/runtime-scopes.ts'
import { temporaryFolder } from '#main/platform/files/testing.ts'
import { CREATION, RUN, THREAD } from '../records/runs/testing.ts'
import type { RunCreation } from '../records/runs/types.ts'
import { messageOf, submissionOf } from '../records/threads/testing.ts'
import type { ThreadMessage } from '../records/threads/types.ts'
import { createAssistantRuntimeStoreV1 } from './runtime-store.ts'
import { readAssistantRuntimeSubmissionsV1 } from './submission-reader.ts'
import type { SubmissionTransition } from './types.ts'

/**
 * A canvas scope is a thread scope without its thread id, so both constants name the same place.
 */
const { threadId: _threadId, ...CANVAS } = THREAD

/**
 * The default folder is made anew at each call, so cases share no state. The thread itself does
 * not exist until `create` is called, and `read` and `at` rely on it.
 */
function openThread(ownedRoot = temporaryFolder()) {
  const store = createAssistantRuntimeStoreV1({ ownedRoot })
  const { threadStore, runStore } = store
  const read = async () => (await threadStore.getThread({ scope: THREAD }))!
  // Called anew for each write, because a write moves the cursor and the one before it is then
  // stale.
  const at = async () => ({ expected: (await read()).cursor, scope: THREAD })
  const create = (title?: string) => threadStore.createThread({ scope: THREAD, now: 1, ...(title && { title }) })
  const say = async (message: ThreadMessage) => threadStore.appendMessage({ expected: (await at()).expected, message })
  const start = (creation: Partial<RunCreation> = {}) => store.createAndBindRun({ run: { ...CREATION, ...creation } })
  // Settles run and thread together at time 90, the value that later shows up as `updatedAt` of a
  // canceled submission.
  const fail = (scope = RUN) =>
    store.settleRunAndThread({ scope, terminal: { status: 'failed', reasonCode: 'test', settledAt: 90 } })
  // Two writes: the submission is appended, then moved into the queue. `step` fetches a cursor of
  // its own, since the first write has moved it.
  const queue = async (submissionId: string) => {
    await threadStore.appendSubmission({ expected: (await at()).expected, submission: submissionOf(submissionId) })
    return step(submissionId, 'choose-queue')
  }
  // `targets` is spread last, so a caller can add `targetRunId` or replace the default time of 30.
  async function step(submissionId: string, transition: SubmissionTransition, targets: object = {}) {
    const input = { ...(await at()), submissionId, transition, now: 30, ...targets }
    return threadStore.updateSubmission(input)
  }
  return { ownedRoot, store, threadStore, runStore, read, at, create, say, start, fail, queue, step }
}

describe('a thread', () => {
  // The greeting m1 leaves the default title in place, and the first message with a topic, m2,
  // becomes the title. A rename marks the title as manual.
  it('is named by the first message that says something, and by the user for good', async () => {
    const { create, say, read, at, threadStore } = openThread()
    expect(await create()).toMatchObject({ title: '新任务', titleSuggestion: { status: 'eligible' } })
    await say(messageOf('m1', '你好'))
    expect((await read()).title).toBe('新任务')
    await say(messageOf('m2', '给海报换个颜色'))
    expect((await read()).title).toBe('给海报换个颜色')
    // The spaces around the name are cut off; a name of spaces alone, as in the next call, has
    // nothing left and is refused.
    expect(await threadStore.renameThread({ ...(await at()), title: ' 海报 ', now: 40 })).toMatchObject({
      title: '海报',
      titleSource: 'manual',
      updatedAt: 40,
    })
    await expect(threadStore.renameThread({ ...(await at()), title: '  ', now: 41 })).rejects.toThrow('thread title')
    // Creating the same thread again with another title is a conflict, not a second way to rename
    // it.
    await expect(create('别的')).rejects.toThrow('THREAD_STORE_CURSOR_CONFLICT')
  })

  it('keeps each message once, and reads the same from the disk', async () => {
    const { ownedRoot, create, say, at, threadStore } = openThread()
    await create()
    const first = await say(messageOf('m1', 'a'))
    // Sends m1 again with the cursor that its first write returned. The equal result, cursor
    // included, shows that nothing was appended.
    expect(await threadStore.appendMessage({ expected: first.thread.messageTail, message: first.message })).toEqual(
      first,
    )
    // The message id is the identity: m1 with another body is refused instead of replacing the
    // first.
    await expect(say(messageOf('m1', 'b'))).rejects.toThrow('already has different content')
    const { expected } = await at()
    const messages = ['m2', 'm3'].map((id) => messageOf(id, id))
    const { thread } = await threadStore.appendMessageBatch({ expected, messages })
    // The first batch has moved the cursor, so the same `expected` no longer fits, although the
    // messages are the same.
    await expect(threadStore.appendMessageBatch({ expected, messages })).rejects.toThrow('cursor is stale')
    // A second store on the same folder has nothing in memory and must rebuild the thread from its
    // journal.
    const reopened = createAssistantRuntimeStoreV1({ ownedRoot }).threadStore
    expect(canonicalJson(await reopened.getThread({ scope: THREAD }))).toBe(canonicalJson(thread))
    // Pages run from the oldest message on. Three messages with a limit of 2 give m1 and m2, then
    // m3 alone, and the last page brings no further cursor.
    const page = await reopened.readMessages({ scope: THREAD, limit: 2 })
    expect(page.items.map(({ messageId }) => messageId)).toEqual(['m1', 'm2'])
    const rest = await reopened.readMessages({ scope: THREAD, limit: 2, before: page.nextCursor! })
    expect(rest).toEqual({ items: [messages[1]] })
    const proof = { scope: THREAD, messageId: 'm1', messageDigest: first.messageDigest }
    expect(await reopened.verifyMessageCommit({ ...proof, body: 'a' })).toBe(true)
    // The digest is right but the body is not, so the proof must compare the text as well.
    expect(await reopened.verifyMessageCommit({ ...proof, body: 'b' })).toBe(false)
  })

  it('is put away only when nothing works on it, with all that still waited', async () => {
    const { create, at, start, fail, queue, threadStore } = openThread()
    await create()
    await queue('s1')
    await start()
    // Takes a fresh cursor for each attempt, so the refusals below come from the state of the
    // thread.
    const put = async (queueDisposition: 'require-empty' | 'cancel-all') =>
      threadStore.deleteThread({ ...(await at()), queueDisposition, now: 50 })
    // Canceling the queue does not reach the run: even `cancel-all` has to wait until it is
    // settled.
    await expect(put('cancel-all')).rejects.toThrow('active run must settle')
    await fail()
    // With the run gone, s1 still waits in the queue, which `require-empty` does not accept and
    // `cancel-all` clears.
    await expect(put('require-empty')).rejects.toThrow('unresolved submissions')
    expect(await put('cancel-all')).toMatchObject({ state: 'deleted', queueOrder: [] })
    await expect(put('cancel-all')).rejects.toThrow('thread is not active')
  })

  it('is copied to another canvas of its project, and an interrupted copy can be repeated', async () => {
    const { create, say, at, threadStore } = openThread()
    await create()
    await say(messageOf('m1', 'a'))
    await say(messageOf('m2', 'b'))
    // Both copies below use this one cursor of the source, which works because copying leaves the
    // source as it is.
    const { expected } = await at()
    const targetScope = { ...THREAD, canvasId: 'other', threadId: 'thread-2' }
    const input = { expected, sourceScope: THREAD, targetScope, now: 60 }
    const first = await threadStore.copyThreadToCanvas({ ...input, throughMessageId: 'm1' })
    const whole = await threadStore.copyThreadToCanvas({ ...input, throughMessageId: 'm2', now: 61 })
    // The second copy goes to the same target through m2 and finds m1 there, so it adds one entry.
    // Copying from the start again would move the sequence further.
    expect(first.cursor.sequence + 1).toBe(whole.cursor.sequence)
    const { items } = await threadStore.readMessages({ scope: targetScope, limit: 9 })
    // Ids and bodies are kept, while the source of each message changes to mark it as copied.
    expect(items.map(({ messageId, body, source }) => [messageId, body, source])).toEqual([
      ['m1', 'a', 'thread-copy'],
      ['m2', 'b', 'thread-copy'],
    ])
    const abroad = { ...input, targetScope: { ...targetScope, projectId: 'other' }, throughMessageId: 'm1' }
    await expect(threadStore.copyThreadToCanvas(abroad)).rejects.toThrow('cannot cross workspace or project')
  })
})

describe('the canvas of several threads', () => {
  it('lists the last changed first and counts every change', async () => {
    const { threadStore } = openThread()
    expect(await threadStore.openCanvas({ canvasScope: CANVAS })).toMatchObject({ threads: [], projectionRevision: 0 })
    // b and a share the time 5, and b is created first. The expected order c, a, b therefore shows
    // that the newest comes first and that ties go by thread id, not by creation.
    for (const [threadId, now] of [
      ['b', 5],
      ['a', 5],
      ['c', 9],
    ] as const) {
      await threadStore.createThread({ scope: { ...THREAD, threadId }, now })
    }
    const canvas = await threadStore.openCanvas({ canvasScope: CANVAS })
    // Three creations raise the revision from 0 to 3, and the thread changed last is the active
    // one.
    expect(canvas).toMatchObject({ activeThreadId: 'c', projectionRevision: 3, unreadableThreadCount: 0 })
    expect(canvas.threads.map(({ scope }) => scope.threadId)).toEqual(['c', 'a', 'b'])
    const { threads } = await threadStore.openCanvas({ canvasScope: { ...CANVAS, canvasId: 'other' } })
    expect(threads).toEqual([])
  })

  it('goes on when one journal is damaged', async () => {
    const { ownedRoot, create, threadStore } = openThread()
    await create()
    const scope = { ...THREAD, threadId: 'thread-2' }
    await threadStore.createThread({ scope, now: 2 })
    const path = join(ownedRoot, 'threads', scopeDigest(scope), 'events-000001.jsonl')
    // Swaps one character of the stored title. The line stays readable JSON of the same length, so
    // only a check of its content can notice the change.
    writeFileSync(path, readFileSync(path, 'utf8').replace('新任务', '旧任务'))
    // Opened anew so that the damaged journal is read from disk and not answered from the first
    // store's memory.
    const reopened = createAssistantRuntimeStoreV1({ ownedRoot }).threadStore
    const canvas = await reopened.openCanvas({ canvasScope: CANVAS })
    // The damaged thread is counted and left out, and the sound one becomes active, although the
    // other was created later.
    expect(canvas).toMatchObject({ unreadableThreadCount: 1, activeThreadId: THREAD.threadId })
    expect(await reopened.recover({ canvasScope: CANVAS })).toMatchObject({
      status: 'recovery-required',
      reasonCode: 'THREAD_STORE_TAIL_INVALID',
    })
    // The list tolerates the damage, but asking for the damaged thread itself is an error.
    await expect(reopened.getThread({ scope })).rejects.toThrow('THREAD_STORE_TAIL_INVALID')
  })
})

describe('a message sent while a run works', () => {
  // Sends a message together with its submission, which waits for the user's choice and is aimed
  // at the active run. Both share one id.
  const supplement = async ({ at, threadStore }: ReturnType<typeof openThread>, id: string) =>
    threadStore.appendActiveSubmission({
      expected: (await at()).expected,
      message: messageOf(id, '再画一张', { createdAt: 20 }),
      submission: submissionOf(id, { state: 'waiting-choice', targetRunId: RUN.runId }),
    })

  it('waits for one choice at a time, and ends with its run', async () => {
    const thread = openThread()
    await thread.create()
    await thread.start()
    await supplement(thread, 's1')
    // s1 is still unclassified, and a second open choice is not accepted beside it.
    await expect(supplement(thread, 's2')).rejects.toThrow('must be classified first')
    await thread.step('s1', 'begin-steer')
    // Retrying takes a begun steer back to the open choice, so the submission is pending again
    // when the run ends.
    expect(await thread.step('s1', 'retry-steer')).toMatchObject({ state: 'waiting-choice', classification: 'pending' })
    await thread.fail()
    const { threadStore } = thread
    const [submission] = await readAssistantRuntimeSubmissionsV1({ threadStore, scope: THREAD })
    // Ending the run cancels what was still waiting for it. The time 90 comes from the settlement,
    // not from the 30 of the last step.
    expect(submission).toMatchObject({ state: 'canceled', updatedAt: 90 })
    await expect(supplement(thread, 's3')).rejects.toThrow('no longer belongs to the current run')
  })

  it('can become a task that starts when the thread is idle', async () => {
    const thread = openThread()
    await thread.create()
    await thread.start()
    await supplement(thread, 's1')
    await thread.step('s1', 'choose-queue')
    await thread.queue('s2')
    const { threadStore, at, step } = thread
    // The queue stands at s1, s2; moving s2 up swaps the two.
    await threadStore.reorderSubmission({ ...(await at()), submissionId: 's2', direction: 'move-up', now: 31 })
    expect((await thread.read()).queueOrder).toEqual(['s2', 's1'])
    // s2 is at the head, so the refusal here comes from the run that is still active.
    await expect(step('s2', 'begin-consume', { targetRunId: 'run-2' })).rejects.toThrow('LIFECYCLE_CONFLICT')
    await thread.fail()
    // Now the thread is idle, but s1 is second in the queue and only the head may start.
    await expect(step('s1', 'begin-consume', { targetRunId: 'run-2' })).rejects.toThrow('LIFECYCLE_CONFLICT')
    // The order is begin, start the run, complete. The submission names run-2 before that run
    // exists, and it leaves the queue once consumed.
    await step('s2', 'begin-consume', { targetRunId: 'run-2' })
    await thread.start({ scope: { ...RUN, runId: 'run-2' } })
    expect(await step('s2', 'complete-consume')).toMatchObject({ state: 'consumed' })
    expect((await thread.read()).queueOrder).toEqual(['s1'])
  })

  it('finds room for eight, and lets a task go that cannot start', async () => {
    const thread = openThread()
    await thread.create()
    // Fills the queue to its limit of eight, so the ninth is refused by number alone.
    for (let index = 1; index <= 8; index += 1) await thread.queue(`s${index}`)
    await expect(thread.queue('s9')).rejects.toThrow('THREAD_STORE_QUEUE_FULL')
    await thread.step('s1', 'begin-consume', { targetRunId: 'run-2' })
    // A submission can still be canceled after its consumption has begun. That leaves seven, so s9
    // fits, and s2 moves to the head.
    expect(await thread.step('s1', 'cancel')).toMatchObject({ state: 'canceled' })
    await thread.queue('s9')
    expect((await thread.read()).queueOrder[0]).toBe('s2')
  })
})

describe('a run and its thread', () => {
  it('are bound by the same call however often it is repeated', async () => {
    const { create, start, store, fail, read } = openThread()
    // A run cannot make its thread: without `create` the start is refused.
    await expect(start()).rejects.toThrow('ASSISTANT_RUNTIME_STORE_THREAD_NOT_ACTIVE')
    await create()
    const bound = await start()
    // Repeating the start gives the same result, so a caller that missed the first answer can
    // simply call again.
    expect(await start()).toEqual(bound)
    expect(bound).toMatchObject({ thread: { activeRunId: RUN.runId }, run: { status: 'preparing-context' } })
    await expect(start({ scope: { ...RUN, runId: 'run-2' } })).rejects.toThrow('already has an active run')
    await fail()
    // Settling frees the thread for another run, and the second `fail` shows that settling may be
    // repeated too.
    expect(await read()).not.toHaveProperty('activeRunId')
    expect(await fail()).toMatchObject({ run: { status: 'failed' } })
    // A run that was never created is reported with a reason instead of an exception.
    const missing = await store.reconcileRunBinding({ scope: { ...RUN, runId: 'run-9' }, now: 1 })
    expect(missing).toMatchObject({ reasonCode: 'cross-store-owner-missing' })
  })

  it('are completed after a crash between their two journals', async () => {
    const { create, store, runStore, threadStore, at } = openThread()
    await create()
    // Plays the crash by hand: the run is created and bound in the thread's journal, but
    // `bindThread` of the run store is left out.
    const run = await runStore.createRun({ run: CREATION })
    const { runDigest } = run
    await threadStore.bindRun({ ...(await at()), runId: RUN.runId, runDigest, now: 2 })
    expect(await runStore.recover({ scope: RUN })).toMatchObject({ reasonCode: 'thread-binding-missing' })
    // The thread's record is enough to complete the run's side, and the run is ready afterwards.
    expect(await store.reconcileRunBinding({ scope: RUN, now: 3 })).toMatchObject({ status: 'ready' })
    const terminal = { status: 'failed', reasonCode: 'test', settledAt: 9 } as const
    // The same gap at the other end: the run is settled alone, so its thread still holds it as
    // active and needs recovery.
    await runStore.settleTerminal({ scope: RUN, terminal })
    expect(await threadStore.recover({ canvasScope: CANVAS })).toMatchObject({ status: 'recovery-required' })
    // Settling both with the same terminal facts accepts the run as already settled and completes
    // the thread.
    await store.settleRunAndThread({ scope: RUN, terminal })
    expect(await threadStore.recover({ canvasScope: CANVAS })).toMatchObject({ status: 'ready' })
  })

  it('let no tool step begin after a stop', async () => {
    const { create, start, store, runStore } = openThread()
    await create()
    await start()
    const steps: string[] = []
    // None of the three calls is awaited when made, so they compete in the order written: running
    // tool, stop, late tool.
    const lease = store.withProviderLocalToolExecutionLease({ scope: RUN }, async () => void steps.push('tool'))
    const stop = { stopId: 's', goalRevision: 1, reason: 'user-stop', requestedAt: 5 } as const
    const stopped = runStore.requestStop({ scope: RUN, stop }).then(() => steps.push('stop'))
    const late = store.withProviderLocalToolExecutionLease({ scope: RUN }, async () => void steps.push('late'))
    // The late lease is blocked because the stop was asked for before it, even though that stop
    // still had to wait for the first tool.
    expect(await late).toEqual({ status: 'blocked' })
    await Promise.all([lease, stopped])
    // The stop lands after the tool step that had begun, and the late step never ran.
    expect(steps).toEqual(['tool', 'stop'])
  })
})

describe('what a model adds to a thread', () => {
  const call = { modelCallRef: 'call-1', toolCallId: 'tool-1' }

  // Leaves a run in the middle of a task model call: the prepared event names call-1 at goal
  // revision 1. Titles and cards are accepted only with the reference of such a call.
  async function inModelCall(body = '给海报换个颜色') {
    const thread = openThread()
    await thread.create()
    await thread.say(messageOf('m1', body))
    const { run } = await thread.start()
    const event = { eventId: 'e1', scope: RUN, goalRevision: 1, kind: 'model-request-prepared', at: 3 } as const
    const members = { modelCallRef: 'call-1', modelPurpose: 'task' }
    await thread.runStore.appendEvent({ expected: run.cursor, event: { ...event, ...members } })
    return thread
  }

  it('is one title, for a thread with a topic', async () => {
    const { threadStore, at } = await inModelCall()
    const input = async (title: string) => ({ ...(await at()), runId: RUN.runId, ...call, title, now: 5 })
    const named = await threadStore.suggestThreadTitle(await input('海报配色'))
    expect(named.thread).toMatchObject({ title: '海报配色', titleSource: 'model' })
    // A fresh cursor with the same tool call and title returns the first result, so the tool call
    // id identifies the suggestion.
    expect(await threadStore.suggestThreadTitle(await input('海报配色'))).toEqual(named)
    await expect(threadStore.suggestThreadTitle(await input('另一个名字'))).rejects.toThrow('different content')
    // A new tool call gets past the content check, but the thread already has a title from the
    // model and takes no second one.
    const other = { ...(await input('另一个名字')), toolCallId: 'tool-2' }
    await expect(threadStore.suggestThreadTitle(other)).rejects.toThrow('not eligible')
    // With only a greeting in the thread there is nothing to name, although the model call itself
    // is in order.
    const greeting = await inModelCall('你好')
    const early = { ...(await greeting.at()), runId: RUN.runId, ...call, title: '海报配色', now: 5 }
    await expect(greeting.threadStore.suggestThreadTitle(early)).rejects.toThrow('no substantive user topic')
  })

  it('is a prompt card, once for each tool call', async () => {
    const { threadStore, at } = await inModelCall()
    const card = {
      scope: THREAD,
      sourceRunId: RUN.runId,
      ...call,
      kind: 'prompt',
      content: '一片海',
      label: ' 海 ',
    } as const
    // The lookup uses the same card that is written later, and says `absent` instead of failing.
    expect(await threadStore.readPresentationArtifactCommit(card)).toEqual({ status: 'absent' })
    // `members` comes last, so a case can swap the call references and keep the rest of the card.
    const write = async (members = {}) =>
      threadStore.appendPresentationArtifact({ ...(await at()), ...card, now: 6, ...members })
    const shown = await write()
    expect(await write()).toEqual(shown)
    expect(shown.message).toMatchObject({ source: 'model-presentation', presentationArtifacts: [{ label: '海' }] })
    // One user message and one card make 2; the repeated write has added nothing.
    expect((await threadStore.readMessages({ scope: THREAD, limit: 9 })).items).toHaveLength(2)
    // No prepared event names call-2, so the card has no current model call to belong to.
    const later = write({ modelCallRef: 'call-2', toolCallId: 'tool-2' })
    await expect(later).rejects.toThrow('not bound to the current task model call')
  })
})
