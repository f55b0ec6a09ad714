/*
 * Runs the kernel against an in-memory journal and a scripted model, and judges it by the events
 * it writes and the state it returns. Passing one journal to a second harness, or a journal cut
 * short, plays a restart. The cases cover the order of writing and acting, the limits that end a
 * task, failing tools, recovery, stops and a changed goal.
 */
import { expect, test, vi } from 'vitest'
import { codedError } from '#shared/kit/errors.ts'
import { defer } from '#shared/kit/waiting.ts'
import type { HarnessToolDefinition } from '../../records/tools/types.ts'
import { createMainOwnedHarness, type GoalPort, type HarnessKernelOptions } from './kernel.ts'
import { aTool, createMemoryJournal, type MemoryJournal, TASK_ID } from './testing.ts'

const CONFIRMATION_ID = `model-turn-${'a'.repeat(48)}`
const rejected = { status: 'rejected', effects: 'none', content: 'no' } as const
const call = (id: string, name = 'read', args = {}) => ({ id, name, args })
/**
 * Without tool calls this is a final answer with text. With calls the text is empty and the task
 * goes on.
 */
const answer = (...toolCalls: object[]) => ({
  status: 'completed',
  text: toolCalls.length > 0 ? '' : 'Done.',
  toolCalls,
})
const ofTurn = (turnId: string, fields: object) => ({ taskId: TASK_ID, turnId, ...fields })

/** Each turn gets the next answer, whether it is asked for the first time or again. */
function harness(
  answers: readonly unknown[],
  options: Partial<HarnessKernelOptions> & { readonly journal?: MemoryJournal } = {},
) {
  // A journal given here brings its events along, so the new kernel continues where the earlier
  // one ended.
  const { journal = createMemoryJournal(), tools = [aTool('read')] } = options
  const left = [...answers]
  // Request and recover draw from the same list, so a script needs no knowledge of which one the
  // kernel calls. An Error in the list is thrown instead of returned.
  const next = async (_request: { readonly signal: AbortSignal }) => {
    const value = left.shift()
    if (value instanceof Error) throw value
    return value as never
  }
  const model = { request: vi.fn(next), recover: vi.fn(next), cancel: vi.fn(async () => ({}) as never) }
  const policy = { beforeTurn: vi.fn(), beforeExecute: vi.fn() }
  // The options are spread after the defaults, so a case can replace them, while tools comes last
  // with its own default already filled in.
  const kernel = createMainOwnedHarness({ store: journal, model, policy, ...options, tools })
  const types = () => journal.events.map(({ type }) => type)
  return { journal, kernel, model, types }
}

test('alternates model turns and tool calls, each step written before it is taken', async () => {
  const seen: string[][] = []
  const journal = createMemoryJournal()
  // Copies the event types at the moment of the call, which shows what was written before the tool
  // took effect.
  const note = () => void seen.push(journal.events.map(({ type }) => type))
  const tool = aTool('read', {
    async execute() {
      note()
      return { status: 'completed', effects: 'committed', content: 'ok', receiptRef: 'r' }
    },
  })
  const { kernel, model, types } = harness([answer(call('c1')), answer()], { journal, tools: [tool] })
  const first = kernel.run(TASK_ID, [])
  // While the first drive is active, a second call gets the very same promise, and its messages
  // are not used.
  expect(kernel.run(TASK_ID, ['ignored'])).toBe(first)
  expect(await first).toMatchObject({ phase: 'completed', terminal: { status: 'completed', reason: null } })
  // Five events stand in the journal when the tool begins, tool-started among them. The remaining
  // four follow once it has returned.
  expect(seen).toEqual([['task-started', 'turn-started', 'turn-result', 'tool-prepared', 'tool-started']])
  expect(types().slice(5)).toEqual(['tool-result', 'turn-started', 'turn-result', 'task-ended'])
  expect(model.request).toHaveBeenCalledTimes(2)
  expect(kernel.isActive(TASK_ID)).toBe(false)
})

const calls = (count: number) => Array.from({ length: count }, (_, index) => call(`c${index}`))
const refusing = aTool('refuse', { prepare: async () => rejected })
/**
 * The call ids differ from turn to turn, so that a reused id cannot end the task first. Sixteen
 * turns are taken and the seventeenth is refused as no-progress.
 */
const tooManyTurns = Array.from({ length: 17 }, (_, index) => answer(call(`c${index}`)))

// Each row gives a name, the scripted answers, the expected end and its reason, and options where
// needed. The rows with 32 and 33 calls mark both sides of the limit. In the last row the
// successful c2 between the refusals c1 and c3 does not clear the count, so two refusals of one
// tool still end the task.
test.each<[string, readonly unknown[], string, string | null, Partial<HarnessKernelOptions>?]>([
  [
    'a turn that never started',
    [ofTurn('turn-1', { status: 'not-started', reason: 'wallet-insufficient' })],
    'failed',
    'model-wallet-insufficient',
  ],
  ['a turn without a usable end', [ofTurn('turn-1', { status: 'incomplete' })], 'failed', 'model-turn-incomplete'],
  ['an answer to another turn', [ofTurn('turn-9', { status: 'failed' })], 'needs-review', 'model-response-invalid'],
  [
    'a wait that this run does not know',
    [ofTurn('turn-1', { status: 'waiting-recovery' })],
    'needs-review',
    'model-response-invalid',
  ],
  ['33 calls at once', [answer(...calls(33))], 'failed', 'model-turn-incomplete'],
  ['32 calls at once', [answer(...calls(32)), answer()], 'completed', null],
  ['an invented tool', [answer(call('c1', 'invented'))], 'failed', 'model-turn-incomplete'],
  ['a call id from an earlier turn', [answer(call('c1')), answer(call('c1'))], 'failed', 'model-turn-incomplete'],
  ['an empty answer', [{ status: 'completed', text: ' ', toolCalls: [] }], 'failed', 'model-turn-incomplete'],
  ['a 17th turn', tooManyTurns, 'failed', 'no-progress'],
  ['work left undone', [answer()], 'failed', 'no-progress', { hasCompletedWork: () => false }],
  [
    'two refusals of one tool with another tool between them',
    [answer(call('c1', 'refuse'), call('c2')), answer(call('c3', 'refuse'))],
    'failed',
    'no-progress',
    { tools: [refusing, aTool('read')] },
  ],
])('%s ends the task', async (_name, answers, status, reason, options) => {
  const { kernel } = harness(answers, options)
  expect((await kernel.run(TASK_ID, [])).terminal).toEqual({ status, reason })
})

// The refusal comes before the first append, so the task stays idle and can still be started with
// messages.
test('an idle task needs its messages, and nothing is written without them', async () => {
  const { kernel, journal } = harness([])
  await expect(kernel.run(TASK_ID)).rejects.toThrow('HARNESS_MESSAGES_REQUIRED')
  expect(journal.events).toEqual([])
})

/**
 * The message holds a path on purpose, so that the test below can check that it does not reach the
 * state.
 */
const throwing = async () => {
  throw new Error('/home/user is not writable')
}

// A failed preparation has changed nothing, so the task goes on to the second answer and
// completes. A failed execution may have had an effect, so its outcome is uncertain and the task
// ends for review.
test.each<[string, Partial<HarnessToolDefinition>, string, object]>([
  ['preparing', { prepare: throwing }, 'completed', { status: 'rejected', effects: 'none' }],
  ['executing', { execute: throwing }, 'needs-review', { status: 'uncertain', effects: 'unknown' }],
])('a tool that fails while %s leaves a true outcome', async (_step, operations, phase, outcome) => {
  const { kernel } = harness([answer(call('c1')), answer()], { tools: [aTool('read', operations)] })
  const state = await kernel.run(TASK_ID, [])
  expect(state.phase).toBe(phase)
  expect(state.toolCalls.c1?.result).toMatchObject(outcome)
  expect(JSON.stringify(state)).not.toContain('/home')
})

// One full run supplies the events, then a new kernel is started from every shorter beginning of
// that journal and has to complete.
test('a started call is read back after a restart, never executed again', async () => {
  const execute = vi.fn(aTool('read').execute)
  const recover = vi.fn(aTool('read').recover)
  const tools = [aTool('read', { execute, recover })]
  const { journal, kernel } = harness([answer(call('c1')), answer()], { tools })
  await kernel.run(TASK_ID, [])
  // The index serves as the length, so the cuts run from an empty journal to one that lacks the
  // last event.
  for (const { length } of journal.events.map((_, index) => ({ length: index }))) {
    const events = journal.events.slice(0, length)
    const wasStarted = events.some(({ type }) => type === 'tool-started')
    execute.mockClear()
    recover.mockClear()
    // Answers already in the journal are taken off the script. With one turn-result stored, just
    // the final answer is left for the new kernel.
    const isAnswered = events.filter(({ type }) => type === 'turn-result').length
    const restarted = harness([answer(call('c1')), answer()].slice(isAnswered), {
      journal: createMemoryJournal(events),
      tools,
    })
    expect(await restarted.kernel.run(TASK_ID, []), `after ${length} events`).toMatchObject({ phase: 'completed' })
    // Once tool-started is in the journal, the call must not be executed, whether its result was
    // recorded or not. Before that point it is executed exactly once.
    expect(execute).toHaveBeenCalledTimes(wasStarted ? 0 : 1)
    expect(restarted.types()).toEqual(expect.arrayContaining(['task-ended']))
  }
})

// Three kernels share one journal whose first turn stays open. An aborted request leaves it
// unanswered, an unknown turn is no proof that it was not sent, and the no-dispatch code finally
// allows a new request.
test('an unfinished turn is asked for again, and sent only when it provably never was', async () => {
  const interrupted = harness([codedError('MODEL_TURN_HTTP_ABORTED')])
  await expect(interrupted.kernel.run(TASK_ID, [])).rejects.toThrow('MODEL_TURN_HTTP_ABORTED')
  const { journal } = interrupted
  const unclear = harness([codedError('MODEL_TURN_NOT_FOUND')], { journal })
  // No messages are passed, since the journal already holds the start of the task.
  await expect(unclear.kernel.run(TASK_ID)).rejects.toThrow('MODEL_TURN_NOT_FOUND')
  expect(unclear.model.request).not.toHaveBeenCalled()
  const { kernel, model } = harness([codedError('HARNESS_MODEL_PORT_NO_DISPATCH'), answer()], { journal })
  // The single turn in the result shows that the resent request kept the id turn-1 instead of
  // opening a second turn.
  expect(await kernel.run(TASK_ID)).toMatchObject({ phase: 'completed', turns: [{ id: 'turn-1' }] })
  expect(model.request).toHaveBeenCalledOnce()
})

// The first two answers ask for the same confirmation, one through request and the next through
// recover, and just one event is written for them. The same turn then pauses and finally
// completes.
test('a turn that waits for the user or for recovery is written once and goes on later', async () => {
  const asking = ofTurn('turn-1', { status: 'confirmation-required', confirmationId: CONFIRMATION_ID })
  const options = { modelConfirmation: true, modelWaitRecovery: true }
  const { kernel, types } = harness(
    [asking, asking, ofTurn('turn-1', { status: 'waiting-recovery' }), answer()],
    options,
  )
  expect(await kernel.run(TASK_ID, [])).toMatchObject({ phase: 'waiting-confirmation' })
  expect(await kernel.run(TASK_ID)).toMatchObject({ phase: 'waiting-confirmation' })
  expect(types().filter((type) => type === 'model-confirmation-required')).toHaveLength(1)
  expect(await kernel.run(TASK_ID)).toMatchObject({ phase: 'waiting-recovery' })
  expect(await kernel.run(TASK_ID)).toMatchObject({ phase: 'completed' })
  // The event is written when the paused turn is taken up again, before its answer is processed.
  expect(types()).toContain('model-response-resumed')
})

// The model hangs until its signal is aborted, so the stop is sure to meet an open turn.
test('a stop ends the drive, cancels the open turn once and is no fault of the model', async () => {
  const journal = createMemoryJournal()
  const opened = defer()
  const { kernel, model, types } = harness([], { journal })
  model.request.mockImplementation(async ({ signal }) => {
    opened.resolve()
    await new Promise((_, reject) =>
      signal.addEventListener('abort', () => reject(codedError('MODEL_TURN_HTTP_ABORTED'))),
    )
    return undefined as never
  })
  const drive = kernel.run(TASK_ID, [])
  await opened.promise
  // Two stops at once must lead to a single stop-requested event and a single cancel.
  await Promise.all([kernel.stop(TASK_ID), kernel.stop(TASK_ID)])
  // The abort makes the request fail, yet the drive returns a state instead of throwing. A stop
  // writes no task-ended event here, so terminal stays null.
  expect(await drive).toMatchObject({ terminal: null })
  await kernel.waitForStopWork(TASK_ID)
  expect(model.cancel).toHaveBeenCalledExactlyOnceWith({ taskId: TASK_ID, turnId: 'turn-1' })
  expect(types().filter((type) => type === 'stop-requested')).toHaveLength(1)
  expect(await kernel.inspect(TASK_ID)).toMatchObject({ phase: 'stopped' })
})

// The stop is set in the journal while the request is under way and kernel.stop is not called. The
// abort signal therefore stays quiet, and the recorded state alone has to turn the completed end
// into a stopped one.
test('a final answer that comes just after the stop ends as stopped', async () => {
  const { kernel, journal, model } = harness([])
  model.request.mockImplementation(async () => {
    journal.stopRequested = true
    return answer() as never
  })
  expect((await kernel.run(TASK_ID, [])).terminal).toEqual({ status: 'stopped', reason: 'user-stop' })
})

// The message arrives while c1 is being prepared. The tool itself refuses c1, and c2 is refused
// without being prepared because a new goal is waiting by then.
test('a new goal supersedes the calls that have not begun, and their refusals no longer count', async () => {
  const message = { sourceMessageId: 'message-2', body: 'rather this', attachmentRefs: [] }
  let pending: object | null = null
  const journal = createMemoryJournal()
  const continuation: GoalPort = {
    pending: async () => pending as never,
    async applyNext({ version, turns }) {
      const applied = {
        revision: 2,
        sourceMessageId: 'message-2',
        body: message.body,
        sourceMessageDigest: 'd',
        afterTurnId: turns.at(-1)!.id,
      }
      // Writes through the port at the version it was handed, so it relies on the kernel not
      // appending between reading that state and calling this.
      await journal.append(TASK_ID, version, { taskId: TASK_ID, type: 'goal-input-applied', payload: applied })
      // Clearing the message lets the next look at pending find nothing, and the kernel goes on to
      // a new turn.
      pending = null
      return true
    },
  }
  const prepare = vi.fn(async () => {
    pending = { message }
    return rejected
  })
  const tools = [aTool('refuse', { prepare })]
  const answers = [answer(call('c1', 'refuse'), call('c2', 'refuse')), answer()]
  const { kernel } = harness(answers, { journal, continuation, tools })
  const state = await kernel.run(TASK_ID, [])
  expect(prepare).toHaveBeenCalledOnce()
  // Two refusals would exhaust the default limit, so completion shows that they stopped counting
  // once the new goal was applied.
  expect(state).toMatchObject({ phase: 'completed', consecutiveRejections: 0 })
  expect(state.toolCalls.c2?.prepared).toMatchObject({ status: 'rejected', supersededBy: 'message-2' })
})
