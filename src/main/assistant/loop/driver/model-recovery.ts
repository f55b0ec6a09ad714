/*
 * Wraps a model port so that a broken request or recovery can end in a readback or a pause instead
 * of an error. A failure is first reported to an optional observer, then judged by its code and by
 * the stored run and session. With modelWaitRecovery on, an open outcome becomes the response
 * 'waiting-recovery'; with it off, only a sent turn with a broken transport is read back, and
 * other failures are thrown on.
 */
import { codedError, errorCode, errorMessage } from '#shared/kit/errors.ts'
import type { RunScope } from '#shared/kit/runtime-scopes.ts'
import { isOneOf } from '#shared/kit/values.ts'
import { withTimeLimit } from '#shared/kit/waiting.ts'
import { hasUndispatchedModelRequest } from '../../records/model/call-identity.ts'
import type { HarnessModelPort, HarnessModelResponse, ModelRecovery, ModelRequest } from '../../records/model/port.ts'
import type { ModelFailure } from '../../watch.ts'
import { createModelPortState, type PortRunStore, type PortStore } from '../model/port-state.ts'

// When the way to the service breaks after a turn may have been sent, the turn is read back once, and never sent again.

const MAX_READBACK_MS = 30_000
/**
 * Applies when waiting is on, where a pause can follow. The smaller limit wins: a readbackMs of
 * 300 stays 300, while the default of 30,000 becomes 5,000.
 */
const QUICK_READBACK_MS = 5_000

const BROKEN_TRANSPORT = [
  'MODEL_TURN_HTTP_UNCONFIRMED',
  'MODEL_TURN_HTTP_ABORTED',
  'MODEL_TURN_HTTP_TRUNCATED',
] as const
/**
 * With waiting on, this wider list decides; with it off, BROKEN_TRANSPORT does.
 */
const MAY_BE_OBSERVED = [
  ...BROKEN_TRANSPORT,
  'HARNESS_MODEL_PORT_RESULT_PENDING',
  'HARNESS_MODEL_PORT_OBSERVATION_UNCONFIRMED',
  'MODEL_TURN_HTTP_STREAM',
  'MODEL_TURN_NOT_FOUND',
] as const

export interface ModelRecoveryOptions {
  readonly model: HarnessModelPort
  readonly runtimeStore: PortStore<PortRunStore> & {
    /** Only looks on. */
    readonly observeModelFailure?: (failure: ModelFailure) => unknown
  }
  readonly scope: RunScope
  readonly clock: () => number
  /**
   * A whole number from 1 to 30,000; anything else throws HARNESS_RECOVERY_LIMIT when the port is
   * created.
   */
  readonly readbackMs?: number
  readonly modelWaitRecovery?: boolean
}

/**
 * An error without a code is judged by its message, so a message equal to a code counts as that
 * code.
 */
const codeOf = (error: unknown): string => errorCode(error) ?? errorMessage(error)

export function createHarnessTaskModelRecovery(options: ModelRecoveryOptions): HarnessModelPort {
  const { model, runtimeStore, scope, readbackMs = MAX_READBACK_MS, modelWaitRecovery = false } = options
  if (!Number.isSafeInteger(readbackMs) || readbackMs < 1 || readbackMs > MAX_READBACK_MS) {
    throw codedError('HARNESS_RECOVERY_LIMIT')
  }
  const state = createModelPortState(options)

  async function report(error: unknown, { turnId }: Pick<ModelRequest, 'turnId'>): Promise<void> {
    // The observer gets the underlying cause where there is one. Since the call is awaited, a
    // rejected promise is swallowed here just like a thrown error.
    try {
      await runtimeStore.observeModelFailure?.({ scope, turnId, error: (error as Error)?.cause ?? error })
    } catch {
      // It is none of the task's business.
    }
  }

  const wasDispatched = async (turnId: string) => (await state.session()).turns[turnId]?.dispatched === true

  /** The turn's outcome is open and can be observed later; any other failure is thrown on. */
  async function pauseFor(error: unknown, input: ModelRequest | ModelRecovery): Promise<HarnessModelResponse> {
    const { taskId, turnId, signal } = input
    const isStopReadback = 'purpose' in input && input.purpose === 'stop-readback'
    const code = codeOf(error)
    // These tests need no stored state and come first. A stop readback is thrown on because
    // whoever stops the run needs the outcome, not a pause.
    if (!modelWaitRecovery || signal.aborted || isStopReadback || !isOneOf(code, MAY_BE_OBSERVED)) throw error
    const run = await state.run()
    const session = await state.session()
    const isSent = session.turns[turnId]?.dispatched === true
    // One of these is enough: a run being stopped or ended, or a session canceled, closed or
    // fenced, is not left waiting.
    const isOver = run?.stopIntent ?? run?.terminal ?? session.cancel ?? session.close ?? session.fence
    if (!run || isOver || (code === 'MODEL_TURN_NOT_FOUND' && !isSent)) throw error
    // An unsent turn may wait only if its saved request is still there and undispatched.
    const saved = isSent ? null : await state.turn(turnId)
    if (!isSent && !hasUndispatchedModelRequest(run, session, saved?.request, turnId)) throw error
    return Object.freeze({ status: 'waiting-recovery', taskId, turnId })
  }

  // The model gets the bounded signal, so both the time limit and the caller's abort reach it. The
  // purpose key is left out, not set to undefined, when there is none.
  const readBack = ({ taskId, turnId, signal }: ModelRequest, limitMs: number, purpose?: 'observe-readback') =>
    withTimeLimit(limitMs, signal, (bounded) =>
      model.recover({ taskId, turnId, signal: bounded, ...(purpose && { purpose }) }),
    ) as Promise<HarnessModelResponse>

  async function recoverRequest(error: unknown, input: ModelRequest): Promise<HarnessModelResponse> {
    if (modelWaitRecovery) {
      // This call is also the gate: it throws the first error if the turn cannot wait. Its answer
      // is used only when the turn was never dispatched, as then there is nothing to read back.
      const paused = await pauseFor(error, input)
      if (!(await wasDispatched(input.turnId))) return paused
      return readBack(input, Math.min(QUICK_READBACK_MS, readbackMs), 'observe-readback').catch(
        async (failure: unknown) => {
          await report(failure, input)
          // The run is judged anew, since a stop may have come in during the readback; in that
          // case the readback's failure is thrown.
          return pauseFor(failure, input)
        },
      )
    }
    if (input.signal.aborted || !isOneOf(codeOf(error), BROKEN_TRANSPORT)) throw error
    const run = await state.run()
    if (!run || run.stopIntent || run.terminal || !(await wasDispatched(input.turnId))) throw error
    return readBack(input, readbackMs)
  }

  // The other methods of the port are kept as they are; the two below replace their namesakes.
  return Object.freeze<HarnessModelPort>({
    ...model,
    async request(input) {
      try {
        // The await is needed: without it a rejected promise would leave the try block and miss
        // the catch.
        return await model.request(input)
      } catch (error) {
        await report(error, input)
        return recoverRequest(error, input)
      }
    },
    // A failed recovery is not followed by another readback; it either pauses or throws.
    async recover(input) {
      try {
        return await model.recover(input)
      } catch (error) {
        await report(error, input)
        return pauseFor(error, input)
      }
    },
  })
}
