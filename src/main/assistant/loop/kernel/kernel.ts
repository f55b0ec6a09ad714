/*
 * Drives a task through model turns and tool calls. The loop in drive takes one step at a time:
 * nextStep picks it from the last turn and its calls, and the handlers answer with a state and
 * whether the loop should hand it back. A state that waits leaves the loop without a terminal, and
 * a later run resumes at the same turn or call. The map of running tasks joins callers to one
 * drive and gives stop the signal to abort. The stop request itself is recorded separately, under
 * a lock for each task.
 */
import { codedError, errorCode, errorMessage } from '#shared/kit/errors.ts'
import { matches } from '#shared/kit/records.ts'
import { isOneOf } from '#shared/kit/values.ts'
import { createKeyedLock } from '#shared/kit/waiting.ts'
import {
  type HarnessJournalPort,
  type HarnessJournalState,
  type HarnessTurn,
  MAX_JOURNAL_VERSION,
  type TaskEndStatus,
} from '../../records/journal/types.ts'
import type { GoalInputRequest } from '../../records/goals/types.ts'
import { currentGoalTurns } from '../../records/journal/business-outcome.ts'
import type { KernelModel } from '../../records/model/port.ts'
import {
  cleanHarnessToolOutcome,
  cleanHarnessToolPreparation,
  harnessIdentifier,
  REASON_CODE,
  rejectedPreparationOutcome,
} from '../../records/tools/clean.ts'
import { createHarnessTools } from '../../records/tools/tool-table.ts'
import type {
  HarnessTool,
  HarnessToolCall,
  HarnessToolDefinition,
  HarnessToolInput,
  HarnessToolOutcome,
  HarnessToolPreparation,
  ReadyPreparation,
} from '../../records/tools/types.ts'
import type { RunStorageOwner } from '../../store/router-types.ts'
import { createHarnessStopWork } from '../../tasks/stop-work.ts'
import { createHarnessJournal, type HarnessJournal } from './journal.ts'
import { recognizeAnswer, retainedResponse } from './model-answers.ts'
import { exhaustedHarnessProgress } from './progress.ts'

// One task from turn to turn. The journal comes first: a step is written before it is taken, and what to do next is
// always read from what the journal says, so that a task goes on after a restart without repeating anything.

const BOUNDS = { turns: 16, toolCalls: 32, rejections: 2 }
/** What a started call and the end of its task may still need. */
const RESERVED_VERSIONS = 16
/** These prove that a saved turn was never sent. */
const NEVER_SENT = [
  'HARNESS_MODEL_PORT_NO_DISPATCH',
  'HARNESS_MODEL_PORT_TASK_NOT_DISPATCHED',
  'HARNESS_MODEL_PORT_AUTHORIZATION_MISSING',
]
/**
 * The store refuses the end of a task with this code while a user message is waiting. See end,
 * which then carries on.
 */
const GOAL_PENDING = 'RUN_STORE_HARNESS_GOAL_PENDING'
const SUPERSEDED_TEXT = '用户已更新要求，本次操作未执行。'
const UNPREPARED_TEXT = '本次操作的准备未完成，没有执行。'
const UNCERTAIN_TEXT = '本次操作的结果尚未确认，不会重复执行。'

export type HarnessLimits = Partial<typeof BOUNDS> & Readonly<Record<string, number>>

export interface KernelStore extends HarnessJournalPort {
  /**
   * Optional together with retainOwner. A store without them runs the drive directly, and
   * cancelling work gets the stand-alone owner below.
   */
  readonly withOwner?: RunStorageOwner['run']
  readonly retainOwner?: () => Pick<RunStorageOwner, 'run' | 'release'>
}

/** Refuses by throwing, before the step is written. */
export interface KernelPolicy {
  /**
   * Called for a new turn, but not when an open turn is asked for again.
   */
  readonly beforeTurn: (input: { readonly taskId: string; readonly state: HarnessJournalState }) => unknown
  /**
   * Runs after tool-prepared and before tool-started. A throw here leaves the call prepared but
   * not begun. Recovery of a started call does not pass through it.
   */
  readonly beforeExecute: (input: {
    readonly taskId: string
    readonly call: HarnessToolCall
    readonly prepared: HarnessToolPreparation
  }) => unknown
}

/** The messages that the user sends to the running task. */
export interface GoalPort {
  readonly pending: () => Promise<GoalInputRequest | null>
  /**
   * The returned boolean is not used by the kernel, which reads the journal again in either case.
   */
  readonly applyNext: (state: HarnessJournalState) => Promise<boolean>
}

export interface KernelNotice {
  readonly taskId: string
  readonly type: string
  readonly status?: TaskEndStatus
}

export interface HarnessKernelOptions {
  readonly store: KernelStore
  readonly model: KernelModel
  readonly policy: KernelPolicy
  readonly tools: readonly HarnessToolDefinition[]
  readonly notify?: (notice: KernelNotice) => unknown
  readonly limits?: HarnessLimits
  readonly continuation?: GoalPort
  /**
   * When set, an extra event is written before a tool prepares, and the tool then sees the state
   * that includes it.
   */
  readonly preparationProgress?: boolean
  readonly modelConfirmation?: boolean
  readonly modelWaitRecovery?: boolean
  /** An answer is no proof that the canvas work was done. */
  readonly hasCompletedWork?: (state: HarnessJournalState) => boolean
}

export interface HarnessKernel {
  /** Starts or continues a task; a second caller joins the first. */
  readonly run: (taskId: string, initialMessages?: readonly unknown[]) => Promise<HarnessJournalState>
  readonly stop: (taskId: string) => Promise<HarnessJournalState>
  readonly inspect: (taskId: string) => Promise<HarnessJournalState>
  readonly isActive: (taskId: string) => boolean
  readonly waitForStopWork: (taskId: string) => Promise<unknown>
}

interface Task {
  readonly id: string
  readonly journal: HarnessJournal
  /**
   * One signal serves the model requests, preparations and executions of this drive. A new drive
   * of the same task gets a fresh one.
   */
  readonly stop: AbortController
}

/** `isOver`: the drive returns this state, though the task itself may only be waiting. */
interface Step {
  readonly state: HarnessJournalState
  readonly isOver: boolean
}

const goOn = (state: HarnessJournalState): Step => ({ state, isOver: false })
const over = (state: HarnessJournalState): Step => ({ state, isOver: true })
const isFunctionTable = (table: object | undefined, names: readonly string[]): boolean =>
  names.every((name) => typeof (table as Record<string, unknown> | undefined)?.[name] === 'function')

/**
 * Falls back to the message when an error has no code, so an error whose message is itself a code
 * is recognised too.
 */
const codeOf = (error: unknown): string => errorCode(error) ?? errorMessage(error)

function uncertainOutcome(): HarnessToolOutcome {
  return cleanHarnessToolOutcome({ status: 'uncertain', effects: 'unknown', content: UNCERTAIN_TEXT })
}

/** Preparing changes nothing, so a preparation that fails is a plain refusal. */
function unprepared(error: unknown): HarnessToolPreparation {
  // The code is kept just when it matches the allowed pattern. Otherwise the refusal carries the
  // fixed text alone, so that raw error messages with paths do not end up in the journal.
  const reasonCode = codeOf(error)
  const refusal = { status: 'rejected', effects: 'none', content: UNPREPARED_TEXT }
  return cleanHarnessToolPreparation(matches(reasonCode, REASON_CODE) ? { ...refusal, reasonCode } : refusal)
}

export function createMainOwnedHarness(options: HarnessKernelOptions): HarnessKernel {
  const { store, model, policy, continuation, notify = () => {}, hasCompletedWork = () => true } = options
  // Given limits replace single defaults: turns set to 3 still leaves 32 tool calls and 2
  // rejections. An explicit undefined replaces its default as well and fails the check below.
  const limits = { ...BOUNDS, ...options.limits }
  const answerKinds = {
    modelConfirmation: options.modelConfirmation === true,
    modelWaitRecovery: options.modelWaitRecovery === true,
  }
  if (!isFunctionTable(model, ['request', 'recover', 'cancel'])) throw codedError('HARNESS_PORTS_INVALID')
  if (!isFunctionTable(policy, ['beforeTurn', 'beforeExecute'])) throw codedError('HARNESS_PORTS_INVALID')
  if (continuation && !isFunctionTable(continuation, ['pending', 'applyNext'])) {
    throw codedError('HARNESS_GOAL_PORT_INVALID')
  }
  // Covers extra names in the given limits too, not just the three defaults. Zero, fractions and
  // negative numbers are refused.
  if (!Object.values(limits).every((bound) => Number.isSafeInteger(bound) && bound >= 1)) {
    throw codedError('HARNESS_LIMIT_INVALID')
  }
  const tools = createHarnessTools(options.tools)
  const running = new Map<string, Task & { readonly work: Promise<HarnessJournalState> }>()
  const stopWork = createHarnessStopWork()
  const inStopTurn = createKeyedLock()

  // The listener is called in a later microtask, and whatever it throws or rejects is dropped. A
  // notice can neither delay nor fail a step.
  function tell(notice: KernelNotice): void {
    void Promise.resolve(notice)
      .then(notify)
      .catch(() => {})
  }

  // The journal flag survives a restart, while the signal tells of a stop in this process before
  // its event is written. Both are needed.
  const isStopped = (task: Task, state: HarnessJournalState) => state.stopped || task.stop.signal.aborted
  // An active task lends its own journal, so the stop request queues with the appends of the drive
  // instead of competing with them for a version.
  const journalOf = (taskId: string) => running.get(taskId)?.journal ?? createHarnessJournal(store, taskId)

  // Reads the journal afresh, so a task that has already ended is returned as it stands and gets
  // no second end. After a stop, completed becomes stopped, while failed and needs-review keep
  // their status and reason.
  async function end(task: Task, status: TaskEndStatus, reason: string | null): Promise<Step> {
    const state = await task.journal.read()
    if (state.terminal) return over(state)
    const wasStopped = status === 'completed' && isStopped(task, state)
    const ending = wasStopped ? ({ status: 'stopped', reason: 'user-stop' } as const) : { status, reason }
    try {
      const ended = await task.journal.append('task-ended', ending)
      tell(Object.freeze({ taskId: task.id, type: 'task-end', status: ending.status }))
      return over(ended)
    } catch (error) {
      // A message came in after the last look at pending. The loop goes on, and betweenTurns will
      // apply it. Without a goal port nothing could apply it, so the error is passed on.
      if (!continuation || codeOf(error) !== GOAL_PENDING) throw error
      return goOn(await task.journal.read())
    }
  }

  // Turns whatever the model port returned into one journal step. The value is first matched
  // against this task and turn, so an answer meant for turn-9 while turn-1 is open falls to the
  // default branch and ends for review.
  async function takeAnswer(task: Task, state: HarnessJournalState, { id }: HarnessTurn, value: unknown) {
    const answer = recognizeAnswer(value, { taskId: task.id, turnId: id }, answerKinds)
    switch (answer?.status) {
      case 'waiting-recovery':
        return over(await task.journal.append('model-response-paused', { id }))
      case 'confirmation-required': {
        const { confirmationId } = answer
        // Asking again while the same confirmation is still open yields the same id. Nothing is
        // written then, so repeated looks do not use up journal versions.
        const isKnown = state.phase === 'waiting-confirmation' && state.turns.at(-1)?.confirmationId === confirmationId
        return over(isKnown ? state : await task.journal.append('model-confirmation-required', { id, confirmationId }))
      }
      case 'not-started':
        return end(task, 'failed', `model-${answer.reason}`)
      case 'failed':
      case 'incomplete':
      case 'cancelled':
        return end(task, 'failed', `model-turn-${answer.status}`)
      case 'completed': {
        // The answer is checked against the state, the known tools and the call limit before it is
        // stored. With the default limit, 33 calls yield no message, and the turn ends the task as
        // incomplete.
        const message = retainedResponse(answer, state, tools, limits.toolCalls)
        if (!message) return end(task, 'failed', 'model-turn-incomplete')
        const answered = await task.journal.append('turn-result', { id, message })
        // The stop would end the loop before betweenTurns could close the task, so a final answer
        // is closed right here and end records it as stopped. An answer with tool calls goes back
        // to the loop, whose own check then returns it.
        const isLateAnswer = message.toolCalls.length === 0 && isStopped(task, answered)
        return isLateAnswer ? end(task, 'completed', null) : goOn(answered)
      }
      default:
        return end(task, 'needs-review', 'model-response-invalid')
    }
  }

  function requestTurn(task: Task, turnId: string): Promise<unknown> {
    return model.request({ taskId: task.id, turnId, tools: tools.declarations, signal: task.stop.signal })
  }

  // Asks for the saved turn first, as it may have reached the model before a restart. Sending it
  // again without proof could run the same turn twice.
  async function askAgain(task: Task, turnId: string): Promise<unknown> {
    try {
      return await model.recover({ taskId: task.id, turnId, signal: task.stop.signal })
    } catch (error) {
      // An unknown turn or a broken connection does not prove that nothing was sent, so such
      // errors are passed on and the turn stays open for a later run.
      if (!isOneOf(codeOf(error), NEVER_SENT)) throw error
      return requestTurn(task, turnId)
    }
  }

  // Takes up a turn that has no response. A paused one is marked as resumed before the model is
  // asked, so if it has to wait again, a new pause can be recorded.
  async function finishTurn(task: Task, state: HarnessJournalState, turn: HarnessTurn): Promise<Step> {
    const resumed = turn.paused ? await task.journal.append('model-response-resumed', { id: turn.id }) : state
    return takeAnswer(task, resumed, turn, await askAgain(task, turn.id))
  }

  async function startTurn(task: Task, state: HarnessJournalState): Promise<Step> {
    const index = state.turns.length + 1
    // The policy comes before the append. If it throws, the journal holds no open turn that would
    // later be asked for.
    await policy.beforeTurn({ taskId: task.id, state })
    // Derived from the number of turns already recorded: after two turns the next is turn-3. A
    // restart therefore arrives at the same id.
    const id = `turn-${index}`
    const started = await task.journal.append('turn-started', { id, index })
    return takeAnswer(task, started, started.turns.at(-1)!, await requestTurn(task, id))
  }

  // Reached when the last turn has been answered and its calls all have results, or when there is
  // no turn yet. A waiting message comes first, so that neither a final answer nor a spent limit
  // ends the task before it is applied.
  async function betweenTurns(task: Task, state: HarnessJournalState): Promise<Step> {
    if (await continuation?.pending()) {
      await continuation!.applyNext(state)
      return goOn(await task.journal.read())
    }
    // A last turn without tool calls is the final answer. If the current goal has no turn yet,
    // undefined is compared with 0, and the flow goes on to the limits.
    if (currentGoalTurns(state).at(-1)?.response?.toolCalls.length === 0) {
      return hasCompletedWork(state) ? end(task, 'completed', null) : end(task, 'failed', 'no-progress')
    }
    // With the default of 16, the sixteenth turn may still start, as 15 are recorded then. The
    // last test keeps 16 versions free: 16 left is enough, 15 ends the task while there is still
    // room to write its end.
    const isExhausted =
      exhaustedHarnessProgress(state, limits.rejections) ||
      state.turns.length >= limits.turns ||
      MAX_JOURNAL_VERSION - state.version < RESERVED_VERSIONS
    return isExhausted ? end(task, 'failed', 'no-progress') : startTurn(task, state)
  }

  // A rejected outcome, or one that cannot be cleaned, is recorded as uncertain, since the effect
  // may have happened. The append stands outside that catch, so a failed write is thrown and not
  // mistaken for a failed tool.
  async function recordResult(task: Task, callId: string, outcome: () => Promise<unknown>): Promise<Step> {
    const result = await outcome().then(cleanHarnessToolOutcome).catch(uncertainOutcome)
    return goOn(await task.journal.append('tool-result', { callId, result }))
  }

  const recordRejection = (task: Task, callId: string, prepared: HarnessToolPreparation) =>
    recordResult(task, callId, async () => rejectedPreparationOutcome(prepared))

  // Two events are written. If the process ends between them, takeCall finds the rejected
  // preparation and adds the missing result.
  async function reject(task: Task, callId: string, prepared: HarnessToolPreparation): Promise<Step> {
    await task.journal.append('tool-prepared', { callId, prepared })
    return recordRejection(task, callId, prepared)
  }

  // The order is policy, tool-started, then the effect. Once the event is stored, a restart leads
  // to recover, so executing before the append could repeat an effect that the journal knows
  // nothing of.
  async function execute(task: Task, tool: HarnessTool, call: HarnessToolCall, prepared: ReadyPreparation) {
    await policy.beforeExecute({ taskId: task.id, call, prepared })
    await task.journal.append('tool-started', { callId: call.id, prepared })
    // Making a video takes minutes, in which the page would go on showing what was done before.
    tell(Object.freeze({ taskId: task.id, type: 'tool-started' }))
    return recordResult(task, call.id, () => tool.execute(inputFor(task, call, prepared)))
  }

  const inputFor = (task: Task, call: HarnessToolCall, prepared: ReadyPreparation): HarnessToolInput => ({
    taskId: task.id,
    call,
    prepared,
    signal: task.stop.signal,
  })

  async function prepare(task: Task, state: HarnessJournalState, tool: HarnessTool, call: HarnessToolCall) {
    const current = options.preparationProgress
      ? await task.journal.append('tool-preparation-started', { callId: call.id })
      : state
    // The tool gets the newest state, which includes the progress event if one was written.
    const input = { taskId: task.id, call, state: current, signal: task.stop.signal }
    return tool
      .prepare(input)
      .then((prepared) => cleanHarnessToolPreparation(prepared, tool.risk))
      .catch(unprepared)
  }

  // Brings one call without a result as far as it can go. The order of the checks matters: a
  // started call is recovered before a new goal is considered, because its effect may already
  // exist and can no longer be superseded.
  async function takeCall(task: Task, state: HarnessJournalState, call: HarnessToolCall): Promise<Step> {
    const tool = tools.get(call.name)
    const known = state.toolCalls[call.id]
    if (!tool) throw codedError('HARNESS_TOOL_INVALID')
    // Started but without a result means that the drive was interrupted. The preparation recorded
    // at the start is handed to recover, and execute is not called.
    if (known?.started) {
      const prepared = known.prepared as ReadyPreparation
      return recordResult(task, call.id, () => tool.recover(inputFor(task, call, prepared)))
    }
    if (known?.prepared?.status === 'rejected') return recordRejection(task, call.id, known.prepared)
    const goal = await continuation?.pending()
    // The call is refused without being prepared. While the message waits, the remaining unstarted
    // calls of the turn come through here one by one, so all have results before betweenTurns
    // applies the new goal.
    if (goal) {
      const { sourceMessageId: supersededBy } = goal.message
      const superseded = { status: 'rejected', effects: 'none', content: SUPERSEDED_TEXT, supersededBy }
      return reject(task, call.id, cleanHarnessToolPreparation(superseded))
    }
    // Checked before preparing, so that the events of this call and the end of the task still fit.
    if (MAX_JOURNAL_VERSION - state.version < RESERVED_VERSIONS) return end(task, 'failed', 'no-progress')
    // A call that was prepared but not started is prepared again after a restart or a
    // confirmation, so it runs on what holds now and not on an old preparation.
    const prepared = await prepare(task, state, tool, call)
    if (prepared.status === 'rejected') return reject(task, call.id, prepared)
    const recorded = await task.journal.append('tool-prepared', { callId: call.id, prepared })
    // The drive returns here with the call still open. A later run finds it without a result and
    // prepares it again.
    if (prepared.status === 'confirmation-required') return over(recorded)
    if (prepared.status === 'uncertain') return end(task, 'needs-review', 'tool-result-uncertain')
    return execute(task, tool, call, prepared as ReadyPreparation)
  }

  // Chooses from the last turn alone. Without a response, that turn is finished first. With c1
  // done and c2 open, c2 is next, so calls run one after another in the model's order. With all
  // results in, betweenTurns decides.
  function nextStep(task: Task, state: HarnessJournalState): Promise<Step> {
    const turn = state.turns.at(-1)
    if (turn && !turn.response) return finishTurn(task, state, turn)
    const results = (turn?.response?.toolCalls ?? []).map((call) => ({
      call,
      result: state.toolCalls[call.id]?.result,
    }))
    // No turn and no call may follow an unknown effect.
    if (results.some(({ result }) => result?.status === 'uncertain')) {
      return end(task, 'needs-review', 'tool-result-uncertain')
    }
    const next = results.find(({ result }) => !result)
    return next ? takeCall(task, state, next.call) : betweenTurns(task, state)
  }

  /** What fails because the user has stopped the task is no fault of it. */
  async function takeStep(task: Task, state: HarnessJournalState): Promise<Step> {
    try {
      return await nextStep(task, state)
    } catch (error) {
      // The journal is read again because the state in hand dates from before the failed step and
      // may lack the stop request.
      const found = await task.journal.read()
      if (isStopped(task, found)) return over(found)
      throw error
    }
  }

  async function drive(task: Task, initialMessages: readonly unknown[] | undefined): Promise<HarnessJournalState> {
    let state = await task.journal.read()
    // Messages are needed just to start. For a task that already has events they are ignored, so a
    // restart may pass them again.
    if (state.phase === 'idle') {
      if (!Array.isArray(initialMessages)) throw codedError('HARNESS_MESSAGES_REQUIRED')
      state = await task.journal.append('task-started', { messages: initialMessages })
    }
    // The stop is checked before every step, so no new turn or call begins after it, even if the
    // step before it succeeded.
    while (!state.terminal && !isStopped(task, state)) {
      const step = await takeStep(task, state)
      if (step.isOver) return step.state
      state = step.state
    }
    return state
  }

  function run(taskId: string, initialMessages?: readonly unknown[]): Promise<HarnessJournalState> {
    // The id is checked before the lookup, so a bad one throws at once and not through the
    // returned promise.
    const known = running.get(harnessIdentifier(taskId))
    if (known) return known.work
    const task = { id: taskId, journal: createHarnessJournal(store, taskId), stop: new AbortController() }
    const begin = async () => {
      try {
        const operation = () => drive(task, initialMessages)
        // The owner is held around the whole drive and not for single steps.
        return await (store.withOwner ? store.withOwner(operation) : operation())
      } finally {
        // Runs on failure as well. Otherwise later callers would keep joining a drive that has
        // ended.
        running.delete(taskId)
      }
    }
    // Registered before anything runs, so that a stop in the same moment finds it.
    const work = Promise.resolve().then(begin)
    running.set(taskId, { ...task, work })
    return work
  }

  const standAlone = (): Pick<RunStorageOwner, 'run' | 'release'> => ({
    run: async (operation) => operation(),
    release: () => {},
  })

  /** The task may end between the reading and the request. */
  async function requestStop(journal: HarnessJournal): Promise<HarnessJournalState> {
    try {
      return await journal.append('stop-requested', {})
    } catch (error) {
      // The append also fails if the task has ended or another stop was recorded meanwhile. Both
      // give the caller what it wanted, so just a failure with neither is thrown.
      const state = await journal.read()
      if (state.terminal || state.stopped) return state
      throw error
    }
  }

  // Records the stop and starts cancelling an open turn. An idle or ended task is returned
  // unchanged, with no event written.
  async function recordStop(taskId: string): Promise<HarnessJournalState> {
    const journal = journalOf(taskId)
    const found = await journal.read()
    if (found.terminal || found.phase === 'idle') return found
    // A stop that is already recorded is not written twice, but the code below still runs.
    // Stopping again after a restart can thus cancel a turn that was left open.
    const state = found.stopped ? found : await requestStop(journal)
    if (state.terminal) return state
    const turn = state.turns.at(-1)
    if (turn && !turn.response) {
      const cancel = () => model.cancel({ taskId, turnId: turn.id })
      // Not awaited, so stop answers without waiting for the model. The work is kept under the
      // task id, and waitForStopWork waits for it.
      void stopWork.ensure(taskId, store.retainOwner ?? standAlone, cancel)
    }
    return state
  }

  return Object.freeze<HarnessKernel>({
    run,
    stop(taskId) {
      // The abort stands outside the lock, so a running request or tool hears of it at once. The
      // recording waits its turn, and a second stop then finds the first one in the journal.
      running.get(taskId)?.stop.abort()
      return inStopTurn(taskId, () => recordStop(taskId))
    },
    // Reads through a journal of its own, so a task can be inspected whether or not it is running
    // here.
    inspect: (taskId) => createHarnessJournal(store, taskId).read(),
    isActive: (taskId) => running.has(taskId),
    waitForStopWork: (taskId) => stopWork.wait(taskId),
  })
}
