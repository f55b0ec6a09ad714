/*
 * Checks what the run coordinator is built from and adds a few shared helpers to it. The given
 * options are tested for their exact keys and for callable operations, then spread into a frozen
 * object with a checked clock, readers for run state and thread, and a step that moves
 * finalization forward. Faults found here are thrown through one function, so their codes share a
 * prefix.
 */
import { codedError } from '#shared/kit/errors.ts'
import type { RunScope } from '#shared/kit/runtime-scopes.ts'
import { isOneOf, type UnknownRecord } from '#shared/kit/values.ts'
import { threadScopeOf } from '../../store/thread-of-run.ts'
import type { RuntimeStore } from '../../store/types.ts'
import type { CapturingRuntime } from '../../store/router/run-storage.ts'
import { readRunState } from '../runtime/ports.ts'
import type { RunInput } from '../runtime/run-request.ts'
import type { RunAnswer } from '../runtime/stream-runtime.ts'
import type { CancelAnswer, PersistedCancelInput } from '../runtime/stream-cancel.ts'
import { FINALIZATION_PHASES, type FinalizationPhase } from '../schema/fields.ts'
import type { ProviderProcessRunStore } from '../store/run-store.ts'
import type { ProcessStoreOperation, ProviderProcessRunState } from '../types.ts'
import { areOperations, exactOptions } from './exact-options.ts'

// What the owner of the cloud runs works with.

export interface CoordinatorOptions {
  readonly clock: () => number
  /** Follows a run's stream. */
  readonly processRuntime: {
    readonly run: (input: RunInput) => Promise<RunAnswer>
    readonly cancel: (input: { readonly scope: RunScope }) => Promise<CancelAnswer>
    /** Of a run that this process does not follow. */
    readonly cancelPersisted?: (input: PersistedCancelInput) => Promise<CancelAnswer>
  }
  /**
   * The tool owner operation stands apart from the picked ones because a store may lack it.
   */
  readonly processRunStore: Pick<
    ProviderProcessRunStore,
    | 'read'
    | 'readStartDescriptor'
    | 'recordDetached'
    | 'recordCancelRequested'
    | 'recordFinalization'
    | 'recordTerminal'
  > & { readonly settlePreparedToolOwner?: ProcessStoreOperation }
  readonly readSettings: () => { readonly cloud: object }
  readonly runtimeStore: CapturingRuntime &
    Pick<RuntimeStore, 'settleRunAndThread'> & {
      readonly runStore: Pick<
        RuntimeStore['runStore'],
        | 'getRun'
        | 'readEvents'
        | 'readItems'
        | 'appendEvent'
        | 'requestStop'
        | 'startItem'
        | 'appendItemDelta'
        | 'completeItem'
      >
      readonly threadStore: Pick<
        RuntimeStore['threadStore'],
        'getThread' | 'readMessages' | 'appendMessage' | 'verifyMessageCommit'
      >
    }
}

export interface RecoveryAnswer extends UnknownRecord {
  readonly status: string
  readonly scope: RunScope
}

const FAMILY = 'ASSISTANT_PROVIDER_PROCESS_RUN_COORDINATOR_'

export type CoordinatorFault = 'INVALID' | 'READBACK_INVALID' | 'PROVIDER_OUTPUT_INVALID' | 'TERMINAL_INVALID'

/**
 * Returns never, so it can stand as a value in an expression, as in the clock check below.
 * INVALID, for example, is thrown as ASSISTANT_PROVIDER_PROCESS_RUN_COORDINATOR_INVALID.
 */
export function failCoordinator(fault: CoordinatorFault, text: string): never {
  throw codedError(`${FAMILY}${fault}`, text)
}

const KEYS = ['clock', 'processRuntime', 'processRunStore', 'readSettings', 'runtimeStore'] as const
const TEXTS = {
  plain: 'coordinator options must be a plain object',
  exact: 'coordinator options are incomplete or contain unknown keys',
}

export function createCoordinatorPorts(given: CoordinatorOptions) {
  const options = exactOptions(given, KEYS, TEXTS, (text) => failCoordinator('INVALID', text))
  const { clock, processRunStore, processRuntime, readSettings, runtimeStore } = options
  // The fallback to an empty object turns a missing store into undefined operations, so it ends in
  // the coded refusal below and not in a TypeError here.
  const { read, readStartDescriptor, recordCancelRequested, recordDetached } = processRunStore ?? {}
  const { recordFinalization, recordTerminal } = processRunStore ?? {}
  const ofRuns = [read, readStartDescriptor, recordDetached, recordCancelRequested, recordFinalization, recordTerminal]
  const ofStores = [runtimeStore?.runStore?.getRun, runtimeStore?.threadStore?.getThread]
  // The optional operations, cancelPersisted and settlePreparedToolOwner, are not in this list, so
  // a coordinator without them is accepted.
  if (!areOperations(clock, readSettings, processRuntime?.run, processRuntime?.cancel, ...ofRuns, ...ofStores)) {
    failCoordinator('INVALID', 'coordinator ports are incomplete')
  }

  function now(): number {
    // Times have to be whole and not negative: 0 and 2000 pass, while -1, 1.5 and NaN throw. The
    // clock is asked anew on each call.
    const time = clock()
    return Number.isSafeInteger(time) && time >= 0 ? time : failCoordinator('INVALID', 'coordinator clock is invalid')
  }

  return Object.freeze({
    ...options,
    now,
    // A scope is wrapped as the store's readers expect it, so callers pass the bare scope.
    readState: (scope: RunScope) => readRunState(processRunStore, { scope }),
    /** A phase that was passed before is not written again. */
    async passPhase(state: ProviderProcessRunState, phase: FinalizationPhase): Promise<ProviderProcessRunState> {
      // Phases are compared by their place in FINALIZATION_PHASES, so the order of that list
      // decides what counts as passed. A reached phase equal to the asked one counts too. A value
      // that is not in the list never does, and the asked phase is then written.
      const reached = state.finalization.phase
      const isPassed =
        isOneOf(reached, FINALIZATION_PHASES) &&
        FINALIZATION_PHASES.indexOf(reached) >= FINALIZATION_PHASES.indexOf(phase)
      const { requestId, scope } = state.identity
      // When nothing is written, the caller gets back the state it gave, which is as old as its
      // own read.
      return isPassed ? state : processRunStore.recordFinalization({ scope, requestId, phase, now: now() })
    },
    readThread: async (scope: RunScope) => runtimeStore.threadStore.getThread({ scope: threadScopeOf(scope) }),
  })
}

export type CoordinatorPorts = ReturnType<typeof createCoordinatorPorts>
