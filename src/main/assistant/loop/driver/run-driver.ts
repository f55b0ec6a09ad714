/*
 * Drives the kernel for a run and turns the journal state it ends with into one stored terminal,
 * or into a result that leaves the run open. Starting and recovering share one path that ends in
 * settleEnded; a stop takes its own path, and the two meet in stoppedSettlement. Both work on one
 * Activity per scope digest, whose promises let callers who come together share one answer, one
 * cancel and one settlement. A stop first stores its intent, then tells the kernel, and only then
 * settles. A terminal that is already stored wins over a new one.
 */
import { digest } from '#shared/kit/canonical-json.ts'
import { errorCode } from '#shared/kit/errors.ts'
import { type RunScope, runScope, scopeDigest } from '#shared/kit/runtime-scopes.ts'
import { asRecord } from '#shared/kit/values.ts'
import { defer, pause } from '#shared/kit/waiting.ts'
import { MAIN_HARNESS_PROTOCOL } from '#shared/assistant/runtime/run-terms.ts'
import type { HarnessJournalState } from '../../records/journal/types.ts'
import type { HarnessModelPort, KernelModel } from '../../records/model/port.ts'
import type { AssistantRun, RunTerminal } from '../../records/runs/types.ts'
import type { HarnessToolOutcome } from '../../records/tools/types.ts'
import type { RuntimeStore } from '../../store/types.ts'
import { createHarnessJournal } from '../kernel/journal.ts'
import {
  createOwnedHarnessJournalPort,
  type OwnedHarnessJournalPort,
  type OwnedJournalStore,
} from '../kernel/journal-port.ts'
import {
  createMainOwnedHarness,
  type HarnessKernel,
  type HarnessKernelOptions,
  type KernelNotice,
} from '../kernel/kernel.ts'
import { type BoundedRead, confirmedStop, readWithin } from '../kernel/settlement-reads.ts'
import { type AnswerStore, createAnswerSettlement } from './answer-settlement.ts'
import type { HarnessTaskProjector } from './task-projector.ts'

// Owns the outcome of a run. The kernel says how its task ended; only here does that become the run's own end. What
// nobody can confirm stays open for the user, and never counts as canceled or failed.

const MAX_WINDOW_MS = 30_000
const REPEAT_PAUSE_MS = 1_000
/** The service may still be at it. */
const MAY_PASS = /^(?:HARNESS_MODEL_PORT_STOP_UNCONFIRMED|MODEL_TURN_HTTP_(?:UNCONFIRMED|ABORTED|TRUNCATED))$/

/**
 * Only the first shape carries a stored terminal, and its status may be recovery-required. The
 * waiting shapes and needs-review come without one, so the run can still be settled later.
 */
export type HarnessSettlementResult =
  | {
      readonly status: RunTerminal['status']
      readonly scope: RunScope
      readonly terminal: RunTerminal
    }
  | { readonly status: 'waiting-confirmation' | 'waiting-recovery'; readonly scope: RunScope }
  | {
      readonly status: 'needs-review'
      readonly scope: RunScope
      readonly reason: 'review-persistence-unavailable' | 'settlement-pending'
    }

/**
 * The settlement notice follows a fresh write, recovery-required included. Handing back a terminal
 * through repair sends none.
 */
export type DriverNotice =
  | KernelNotice
  | { readonly scope: RunScope; readonly type: 'settlement-completed'; readonly status: RunTerminal['status'] }

export interface DriverStore extends OwnedJournalStore, AnswerStore {
  readonly runStore: OwnedJournalStore['runStore'] &
    AnswerStore['runStore'] &
    Pick<RuntimeStore['runStore'], 'requestStop'>
}

/**
 * The three omitted options are supplied by runKernel, which gives the kernel a port, a wrapped
 * model and a guarded notify.
 */
type KernelOptions = Omit<HarnessKernelOptions, 'store' | 'model' | 'notify'>

export interface MainHarnessDriverOptions extends KernelOptions {
  readonly runtimeStore: DriverStore
  readonly projector: HarnessTaskProjector
  readonly clock: () => number
  /**
   * A model without close is accepted: closeTask then counts the task as closed.
   */
  readonly model: KernelModel & Partial<Pick<HarnessModelPort, 'close'>>
  readonly notify?: (notice: DriverNotice) => unknown
  readonly verifyToolOutcome?: (scope: RunScope, callId: string, outcome: HarnessToolOutcome) => Promise<unknown>
  /** All that a stop may wait, together. */
  readonly stopReadbackMs?: number
}

interface DriveInput {
  readonly scope: RunScope
  readonly initialMessages: readonly unknown[]
}

interface OnRun {
  readonly scope: RunScope
}

export interface MainHarnessDriver {
  readonly drive: (input: DriveInput) => Promise<HarnessSettlementResult>
  /** Goes on with a run after an interruption. One that never began is not begun now. */
  readonly recover: (input: DriveInput) => Promise<HarnessSettlementResult>
  readonly stop: (input: OnRun) => Promise<HarnessSettlementResult>
  readonly inspect: (input: OnRun) => Promise<{
    readonly scope: RunScope
    readonly active: boolean
    readonly phase: HarnessJournalState['phase']
    readonly journalTerminal: HarnessJournalState['terminal']
    readonly version: number
    readonly runTerminal: RunTerminal | null
    readonly stopIntent: AssistantRun['stopIntent'] | null
  }>
  /** A stop may have answered while the kernel was still at work. */
  readonly waitForIdle: (input: OnRun) => Promise<unknown>
  readonly waitForSettlement: (input: OnRun) => Promise<HarnessSettlementResult>
  readonly owns: (scope: RunScope) => boolean
}

/**
 * The kernel and work fields stay unset until runKernel has passed its early exits, so a stop that
 * comes sooner has to read the journal instead.
 */
interface Launch {
  readonly answer: Promise<HarnessSettlementResult>
  /** Gives the caller the result of a stop, before the kernel has ended. */
  readonly settle: (result: HarnessSettlementResult) => void
  kernel?: HarnessKernel
  work?: Promise<HarnessJournalState>
}

/** What is under way for one run. */
interface Activity {
  /**
   * Present until its answer is settled, which a stop can bring about before the kernel's work has
   * ended.
   */
  launch?: Launch
  stop?: Promise<HarnessSettlementResult>
  /** Kept as long as anybody may ask for the same. */
  cancel?: { readonly job: Promise<unknown>; isOver: boolean }
  /**
   * Lasts until the work has really returned, so it can outlive the launch.
   */
  unwinding?: Promise<unknown>
  stopSettlement?: Promise<HarnessSettlementResult>
}

/**
 * Returns the error for the caller to throw. The code equals the message, and work compares that
 * code to tell a protocol mismatch from other failures.
 */
const failDriver = (reason: string): Error => {
  const code = `MAIN_HARNESS_DRIVER_${reason}`
  return Object.assign(new Error(code), { code })
}

/**
 * A call that started but has no result, or an uncertain one, may have had effects nobody knows
 * of. A call that never started does not count.
 */
const isUnresolved = ({ toolCalls }: HarnessJournalState): boolean =>
  Object.values(toolCalls).some(({ started, result }) => started && (!result || result.status === 'uncertain'))

const mayPass = (error: unknown): boolean =>
  MAY_PASS.test(errorCode(error) ?? '') || (error as { readonly retryable?: unknown } | null)?.retryable === true

/** Repeats a request whose failure may pass, until the signal ends it. */
async function persist<Value>(request: () => Promise<Value>, signal: AbortSignal): Promise<Value> {
  for (;;) {
    try {
      return await request()
    } catch (error) {
      // The abort is checked first, so a failure that could pass is still thrown once the time is
      // up. Other failures are thrown on the first attempt.
      if (signal.aborted || !mayPass(error)) throw error
      await pause(REPEAT_PAUSE_MS, signal)
    }
  }
}

export function createMainHarnessDriverV1(options: MainHarnessDriverOptions): MainHarnessDriver {
  const { runtimeStore, projector, clock, model, notify = () => {}, stopReadbackMs: windowMs = MAX_WINDOW_MS } = options
  const modelWaitRecovery = options.modelWaitRecovery === true
  // The optional chaining lets a missing port fail the check below with the driver's own error
  // instead of a TypeError.
  const functions = [
    runtimeStore?.captureRunStorageOwner,
    runtimeStore?.settleRunAndThread,
    projector?.finalize,
    clock,
    model?.request,
    model?.recover,
    model?.cancel,
  ]
  // Whole milliseconds from 1 to 30000: 0, 1.5 and 30001 are all refused.
  const isWindow = Number.isSafeInteger(windowMs) && windowMs >= 1 && windowMs <= MAX_WINDOW_MS
  if (!isWindow || !functions.every((need) => typeof need === 'function')) throw failDriver('INVALID')
  const { runStore } = runtimeStore
  const activities = new Map<string, Activity>()

  // Refuses NaN, fractions and negative times before they can end up in a stored terminal or stop
  // intent.
  function now(): number {
    const time = clock()
    if (Number.isSafeInteger(time) && time >= 0) return time
    throw failDriver('CLOCK_INVALID')
  }
  const settleAnswer = createAnswerSettlement({ runtimeStore, projector, clock: now })

  // The listener runs in a later microtask, and whatever it throws or rejects with is dropped, so
  // it can neither delay nor change a settlement.
  function tell(notice: DriverNotice): void {
    void Promise.resolve(notice)
      .then(notify)
      .catch(() => {})
  }

  // Creates the entry when there is none. Methods that only look use the map directly, so that
  // asking about a run leaves no empty entry behind.
  function activityOf(scope: RunScope): Activity {
    const key = scopeDigest(scope)
    const activity = activities.get(key) ?? {}
    activities.set(key, activity)
    return activity
  }

  /** A stop and the kernel's own end share one cancel and one settlement, so these stay until neither is left. */
  function tidy(scope: RunScope, activity: Activity): void {
    // The order matters. A finished cancel is dropped once launch and stop are gone, but the stop
    // settlement stays while the work unwinds, because the kernel's late end will ask for it. An
    // unfinished cancel keeps the entry in the map, so a new stop joins it. The identity check
    // keeps an old activity from deleting a newer one under the same key.
    if (activity.launch || activity.stop) return
    if (activity.cancel?.isOver) activity.cancel = undefined
    if (activity.unwinding) return
    activity.stopSettlement = undefined
    if (!activity.cancel && activities.get(scopeDigest(scope)) === activity) activities.delete(scopeDigest(scope))
  }

  // The owner is released on failure too. Callers must do their storage work inside the operation,
  // not after it.
  async function owned<Result>(scope: RunScope, operation: () => Promise<Result>): Promise<Result> {
    const owner = runtimeStore.captureRunStorageOwner(scope)
    try {
      return await owner.run(operation)
    } finally {
      owner.release()
    }
  }

  async function readRun(scope: RunScope): Promise<AssistantRun> {
    const run = await runStore.getRun({ scope })
    // A run that is absent fails the same way as one of another protocol. work passes this error
    // on without writing a review, so such a run gets no terminal from here.
    if (run?.runtimeProtocol === MAIN_HARNESS_PROTOCOL) return run
    throw failDriver('PROTOCOL_INVALID')
  }

  const resultOf = (scope: RunScope, terminal: RunTerminal): HarnessSettlementResult =>
    Object.freeze({ status: terminal.status, scope, terminal })

  /** Settling again lets the thread go when a crash came in between. */
  async function repair(scope: RunScope, terminal: RunTerminal): Promise<HarnessSettlementResult> {
    // The stored settledAt also serves as the time of the call, so settling again repeats the
    // first values instead of making new ones.
    const { run } = await runtimeStore.settleRunAndThread({ scope, terminal, now: terminal.settledAt })
    return resultOf(scope, run.terminal!)
  }

  async function writeTerminal(
    scope: RunScope,
    status: RunTerminal['status'],
    reasonCode: string,
    known?: AssistantRun,
  ): Promise<HarnessSettlementResult> {
    // A known run saves a read but may be out of date, which is why the failure path below reads
    // again.
    const run = known ?? (await readRun(scope))
    if (run.terminal) return repair(scope, run.terminal)
    const terminal: RunTerminal = { status, reasonCode, settledAt: now() }
    try {
      const settled = await runtimeStore.settleRunAndThread({ scope, terminal, now: terminal.settledAt })
      tell({ scope, type: 'settlement-completed', status })
      return resultOf(scope, settled.run.terminal!)
    } catch (error) {
      // The write may have failed because somebody else settled first. If this one wanted canceled
      // and the run already says succeeded, the caller gets succeeded. Only without a stored
      // terminal does the error go on.
      const winner = (await readRun(scope)).terminal
      if (winner) return repair(scope, winner)
      throw error
    }
  }

  // Does not reject: when even the review cannot be stored, the caller gets needs-review without a
  // terminal, and the run stays open.
  const review = (scope: RunScope, reasonCode: string, known?: AssistantRun): Promise<HarnessSettlementResult> =>
    writeTerminal(scope, 'recovery-required', reasonCode, known).catch(() =>
      Object.freeze({ status: 'needs-review', scope, reason: 'review-persistence-unavailable' }),
    )

  async function ensureStopIntent(scope: RunScope): Promise<AssistantRun> {
    const run = await readRun(scope)
    // Either one is enough to write nothing, so callers must still look for a terminal in the run
    // they get back.
    if (run.terminal ?? run.stopIntent) return run
    // Derived from the scope instead of drawn at random, so a stop asked for again after an
    // interruption carries the same id.
    const stopId = `stop-${digest('assistant-main-harness-stop-v1', scope).slice(0, 24)}`
    const stop = { stopId, goalRevision: run.goal.revision, reason: 'user-stop', requestedAt: now() } as const
    return runStore.requestStop({ scope, stop })
  }

  /** It keeps its storage until it has really ended, also when nobody waits any more. */
  function cancelTurn(scope: RunScope, turn: Parameters<KernelModel['cancel']>[0]): Promise<unknown> {
    const activity = activityOf(scope)
    // Whoever comes second, the kernel or a stop, gets the first job instead of sending another
    // cancel.
    if (activity.cancel) return activity.cancel.job
    const cancel = { job: owned(scope, () => model.cancel(turn)), isOver: false }
    activity.cancel = cancel
    // Runs on success and on failure alike. Until then the activity stays in the map, even when
    // the caller's time has run out.
    const end = () => {
      cancel.isOver = true
      tidy(scope, activity)
    }
    void cancel.job.then(end, end)
    return cancel.job
  }

  async function settleStopped(
    scope: RunScope,
    state: HarnessJournalState,
    budgetMs: number,
    known?: AssistantRun,
  ): Promise<HarnessSettlementResult> {
    // A run handed in without a stop intent is not relied on: the intent has to be stored before
    // anything is settled as stopped.
    const run = known?.stopIntent ? known : await ensureStopIntent(scope)
    if (run.terminal) return repair(scope, run.terminal)
    const turn = state.turns.at(-1)
    const ref = turn && { taskId: scope.runId, turnId: turn.id }
    // With a tool outcome unknown, canceled would claim too much. The review is stored first and
    // the cancel is sent without waiting for it, so a slow model cannot hold up the result.
    if (isUnresolved(state)) {
      const result = await review(scope, 'tool-stop-unconfirmed', run)
      if (ref) void cancelTurn(scope, ref).catch(() => {})
      return result
    }
    if (ref) {
      const startedAt = performance.now()
      const cancelled = await readWithin(() => cancelTurn(scope, ref), budgetMs)
      // The run read earlier is not passed on here, since somebody may have settled it during the
      // wait. writeTerminal then reads it afresh.
      if (!cancelled.ok) return review(scope, 'model-cancel-unconfirmed')
      // Cancel and readback share one budget. With 30000 ms and a cancel that took 1200.5 ms,
      // 28799 ms remain; the floor of 1 keeps the window valid when nothing is left.
      const remainingMs = Math.max(1, Math.floor(budgetMs - (performance.now() - startedAt)))
      const read = (signal: AbortSignal) => model.recover({ ...ref, signal, purpose: 'stop-readback' })
      const answer = await readWithin((signal) => persist(() => read(signal), signal), remainingMs)
      // An accepted cancel is not proof. The model must also confirm, in time, that this very turn
      // of this task has stopped.
      const isConfirmed = answer.ok && confirmedStop(asRecord(answer.value), ref.taskId, ref.turnId)
      if (!isConfirmed) return review(scope, 'model-stop-readback-unconfirmed')
    }
    // Reached at once when the journal has no turn, because then there is nothing at the model to
    // cancel.
    return writeTerminal(scope, 'canceled', 'user-stop').catch(() => review(scope, 'stop-settlement-rejected'))
  }

  /** A stop and the kernel's own end may come together: both get the one settlement. */
  function stoppedSettlement(...[scope, ...facts]: Parameters<typeof settleStopped>): Promise<HarnessSettlementResult> {
    const activity = activityOf(scope)
    // The facts of the first caller decide, its time budget included; a later caller just gets the
    // same promise.
    activity.stopSettlement ??= settleStopped(scope, ...facts)
    return activity.stopSettlement
  }

  async function closeTask(scope: RunScope): Promise<BoundedRead<unknown>> {
    if (!model.close) return { ok: true, value: undefined }
    // Failures that may pass are repeated until the window closes, and the outcome comes back as a
    // value with ok instead of a rejection.
    const close = () => model.close!({ taskId: scope.runId })
    return readWithin((signal) => persist(close, signal), windowMs)
  }

  async function settleEnded(scope: RunScope, state: HarnessJournalState): Promise<HarnessSettlementResult> {
    let run = await readRun(scope)
    if (run.terminal) return repair(scope, run.terminal)
    // The stop is looked at before the phase, so a task that completed after the user asked to
    // stop does not settle as succeeded here.
    if (state.phase === 'stopped' || run.stopIntent) return stoppedSettlement(scope, state, windowMs, run)
    const { phase, terminal } = state
    // Waiting phases keep their task open at the model, for they may go on. So does needs-review
    // when modelWaitRecovery is on.
    const needsClose = phase === 'completed' || phase === 'failed' || (phase === 'needs-review' && !modelWaitRecovery)
    if (needsClose) {
      const closed = await closeTask(scope)
      // Closing can take the whole window, and a stop may have been stored meanwhile, so the run
      // is read again before its end is decided.
      run = await readRun(scope)
      if (run.stopIntent) return stoppedSettlement(scope, state, windowMs, run)
      // A needs-review phase goes on even when the close failed: it ends in a review below anyway,
      // with its own reason.
      if (!closed.ok && phase !== 'needs-review') return review(scope, 'model-task-close-unconfirmed')
    }
    if (phase === 'completed') {
      // Relies on the journal holding a last turn with a response whenever the phase is completed.
      const answer = state.turns.at(-1)!.response!.text
      const settled = await settleAnswer(scope, answer)
      tell({ scope, type: 'settlement-completed', status: 'succeeded' })
      return resultOf(scope, settled)
    }
    // A failed task with an unresolved tool call falls through to the review at the end, since its
    // effects are not known.
    if (phase === 'failed' && !isUnresolved(state)) {
      return writeTerminal(scope, 'failed', terminal?.reason ?? 'task-failed')
    }
    if (phase === 'waiting-confirmation') return Object.freeze({ status: phase, scope })
    if (phase === 'waiting-recovery' && modelWaitRecovery) return Object.freeze({ status: phase, scope })
    // Takes what is left, such as needs-review, or waiting-recovery when modelWaitRecovery is off.
    return review(scope, terminal?.reason ?? 'task-result-unconfirmed')
  }

  async function runKernel(
    { scope, initialMessages }: DriveInput,
    launch: Launch,
    port: OwnedHarnessJournalPort,
    isRecovery: boolean,
  ): Promise<HarnessSettlementResult> {
    const run = await readRun(scope)
    if (run.terminal) return repair(scope, run.terminal)
    const state = await createHarnessJournal(port, scope.runId).read()
    // A stop stored before an interruption is honored here, and no kernel is created.
    if (run.stopIntent) return stoppedSettlement(scope, state, windowMs, run)
    // The journal had already ended but the run was not settled. Only the settlement is made up
    // for; the kernel does not run again.
    if (state.terminal) return settleEnded(scope, state)
    if (isRecovery && state.phase === 'idle') return review(scope, 'nothing-to-recover', run)
    const { runtimeStore: _, projector: __, clock: ___, verifyToolOutcome: ____, ...kernelOptions } = options
    // The kernel's own cancel goes through cancelTurn as well, so it and a stop share one request.
    const scopedModel: KernelModel = {
      request: (input) => model.request(input),
      recover: (input) => model.recover(input),
      cancel: (turn) => cancelTurn(scope, turn) as ReturnType<KernelModel['cancel']>,
    }
    // Nothing is awaited between setting kernel and setting work, so a stop that sees the kernel
    // can also wait for its work.
    launch.kernel = createMainOwnedHarness({ ...kernelOptions, notify: tell, store: port, model: scopedModel })
    launch.work = launch.kernel.run(scope.runId, initialMessages)
    return settleEnded(scope, await launch.work)
  }

  async function work(input: DriveInput, launch: Launch, isRecovery: boolean): Promise<HarnessSettlementResult> {
    const { scope } = input
    let owner: ReturnType<DriverStore['captureRunStorageOwner']>
    try {
      owner = runtimeStore.captureRunStorageOwner(scope)
    } catch {
      // Nothing has been captured at this point, so there is nothing to release. The answer is
      // rejected without a review, as writing one needs storage too.
      throw new Error('MAIN_HARNESS_DRIVER_OWNER_UNAVAILABLE')
    }
    const port = createOwnedHarnessJournalPort(runtimeStore, scope, now)
    try {
      return await owner.run(async () => {
        try {
          return await runKernel(input, launch, port, isRecovery)
        } catch (error) {
          if (errorCode(error) === 'MAIN_HARNESS_DRIVER_PROTOCOL_INVALID') throw error
          // A run that is to stop refuses its own kernel's next step, often before the kernel has heard of the stop.
          const run = await readRun(scope)
          // A run that already has a terminal goes on to the review below, which hands that
          // terminal back instead of writing another.
          if (run.stopIntent && !run.terminal) {
            return stoppedSettlement(scope, await createHarnessJournal(port, scope.runId).read(), windowMs, run)
          }
          return review(scope, 'global-settlement-unconfirmed')
        }
      })
    } finally {
      // The port closes before the owner is released, because the port works on the storage that
      // the owner holds.
      port.close()
      owner.release()
    }
  }

  function start(input: DriveInput, isRecovery: boolean): Promise<HarnessSettlementResult> {
    const scope = runScope(input.scope)
    const activity = activityOf(scope)
    // A second drive or recover gets the answer under way; its own messages are not used.
    if (activity.launch) return activity.launch.answer
    const { promise: answer, resolve: settle, reject } = defer<HarnessSettlementResult>()
    const launch: Launch = { answer, settle }
    activity.launch = launch
    // The work begins one microtask later, when launch and unwinding are already in place, and a
    // synchronous throw becomes a rejection.
    const unwinding = Promise.resolve().then(() => work({ ...input, scope }, launch, isRecovery))
    activity.unwinding = unwinding
    const leave = () => {
      // After a stop has answered, a new launch may have put its own work here, which the old one
      // must not clear.
      if (activity.unwinding === unwinding) activity.unwinding = undefined
      tidy(scope, activity)
    }
    // If a stop has settled the answer already, this has no effect on it, but leave still runs
    // when the work ends.
    void unwinding.then(settle, reject).then(leave)
    const forget = () => {
      if (activity.launch === launch) activity.launch = undefined
      tidy(scope, activity)
    }
    void answer.then(forget, forget)
    return answer
  }

  /** What the kernel says once it was told to stop, with the outcome of a tool that was still at work. */
  async function stopKernel(scope: RunScope, { kernel, work: running }: Launch): Promise<HarnessJournalState> {
    const state = await kernel!.stop(scope.runId)
    // Waiting helps only while a tool outcome is open and the kernel is still active. A tool that
    // finishes two seconds later can turn an unconfirmed stop into a canceled run.
    if (!isUnresolved(state) || !kernel!.isActive(scope.runId)) return state
    const ended = await readWithin(() => running!, windowMs)
    return ended.ok ? ended.value : kernel!.inspect(scope.runId)
  }

  async function stopRun(scope: RunScope): Promise<HarnessSettlementResult> {
    return owned(scope, async () => {
      // The intent is stored before the kernel hears of it, so an interruption from here on still
      // leaves a run that is to stop.
      const run = await ensureStopIntent(scope)
      if (run.terminal) return repair(scope, run.terminal)
      const { launch } = activityOf(scope)
      const port = createOwnedHarnessJournalPort(runtimeStore, scope, now)
      try {
        const startedAt = performance.now()
        const state = launch?.kernel
          ? await stopKernel(scope, launch)
          : await createHarnessJournal(port, scope.runId).read()
        // The kernel's share is taken off the window: after 12000 of 30000 ms, 18000 remain for
        // cancel and readback.
        const budgetMs = Math.max(1, Math.floor(windowMs - (performance.now() - startedAt)))
        const result = await stoppedSettlement(scope, state, budgetMs, run)
        // Whoever waits for the drive gets the result now, though the kernel may still be
        // unwinding.
        launch?.settle(result)
        return result
      } finally {
        port.close()
      }
    })
  }

  return Object.freeze<MainHarnessDriver>({
    drive: (input) => start(input, false),
    recover: (input) => start(input, true),
    stop(input) {
      const scope = runScope(input.scope)
      const activity = activityOf(scope)
      if (activity.stop) return activity.stop
      // Deferred so that the promise is in the activity before stopRun begins; a second stop then
      // joins it.
      const stop = Promise.resolve().then(() => stopRun(scope))
      activity.stop = stop
      const forget = () => {
        if (activity.stop === stop) activity.stop = undefined
        tidy(scope, activity)
      }
      void stop.then(forget, forget)
      return stop
    },
    // Run and journal are read one after the other, so the journal may be newer than the run.
    // Neither is settled or repaired here.
    async inspect(input) {
      const scope = runScope(input.scope)
      const port = createOwnedHarnessJournalPort(runtimeStore, scope, now)
      try {
        const run = await port.withOwner(() => readRun(scope))
        const { phase, terminal, version } = await createHarnessJournal(port, scope.runId).read()
        return Object.freeze({
          scope,
          active: activities.get(scopeDigest(scope))?.launch !== undefined,
          phase,
          journalTerminal: terminal,
          version,
          runTerminal: run.terminal ?? null,
          stopIntent: run.stopIntent ?? null,
        })
      } finally {
        port.close()
      }
    },
    // Resolves at once when nothing is unwinding, and rejects when the work itself was rejected.
    waitForIdle: async ({ scope }) => activities.get(scopeDigest(runScope(scope)))?.unwinding,
    async waitForSettlement(input) {
      const scope = runScope(input.scope)
      // The launch comes first because a stop that succeeds settles its answer too. With neither
      // under way, the stored run decides, and one without a terminal is reported as open, not as
      // failed.
      const { launch, stop } = activities.get(scopeDigest(scope)) ?? {}
      if (launch) return launch.answer
      if (stop) return stop
      return owned(scope, async () => {
        const run = await readRun(scope)
        if (run.terminal) return repair(scope, run.terminal)
        if (modelWaitRecovery && run.status === 'waiting-recovery') {
          return Object.freeze({ status: 'waiting-recovery', scope })
        }
        return Object.freeze({ status: 'needs-review', scope, reason: 'settlement-pending' })
      })
    },
    // Work that merely unwinds after a stop has answered no longer counts as owned.
    owns(scope) {
      const { launch, stop } = activities.get(scopeDigest(runScope(scope))) ?? {}
      return launch !== undefined || stop !== undefined
    },
  })
}
