/*
 * Gathers what the steps of one run share: a state store, an HTTP client, a clock and a wait. Each
 * state that comes through `read` or `write` is cleaned and then compared with the first one seen,
 * so a context stays with one account and one prepared request. A write reads first and appends
 * with the version it has just read.
 */
import { canonical, fail } from '#shared/models/protocols/run-v2/core.ts'
import type { ExecutionObservation } from '#shared/models/protocols/run-v2/replies.ts'
import type { SubmissionEvent } from '#main/generation/records/run-v2/submission-events.ts'
import * as submissionState from '#main/generation/records/run-v2/submission-state.ts'
import type { SubmissionState } from '#main/generation/records/run-v2/submission-state.ts'
import { type Wait, waitOnTimer } from './read-retry.ts'
import type { GenerationRunV2Http } from './run-http.ts'

/** The owner's store of one submission state. Its answers may be promises. */
export interface StatePort {
  readonly read: () => unknown
  /** Refuses unless the version is the stored record's. */
  readonly append: (version: number, event: SubmissionEvent) => unknown
  /**
   * Reading a failure message turns to this source only when the record itself holds no
   * observation.
   */
  readonly readExecutionObservation?: () => ExecutionObservation | null | Promise<ExecutionObservation | null>
}

/** A client without overviews is asked for bare statuses. */
export type RunnerHttp = Omit<GenerationRunV2Http, 'create' | 'observationCapability' | 'overview'> &
  Partial<Pick<GenerationRunV2Http, 'observationCapability' | 'overview'>>

export interface SubmissionRunnerOptions {
  readonly statePort: StatePort
  readonly http: RunnerHttp
  readonly now?: () => number
  readonly wait?: Wait
  readonly stateCore?: { readonly clean: (value: unknown) => SubmissionState }
}

/** What the steps of a run work with. */
export interface RunContext extends Required<Pick<SubmissionRunnerOptions, 'statePort' | 'http' | 'now' | 'wait'>> {
  readonly read: () => Promise<SubmissionState>
  /** Never retried: a record that moved on has another writer. */
  readonly write: (event: SubmissionEvent) => Promise<SubmissionState>
}

export function createRunContext(options: SubmissionRunnerOptions): RunContext {
  const { statePort, http, now = Date.now, wait = waitOnTimer, stateCore = { clean: submissionState.clean } } = options
  // Optional chaining lets a missing store or client arrive here as undefined, so it fails with
  // the same code as one that lacks a method.
  const needed = [statePort?.read, statePort?.append, http?.createOwned, now, wait, stateCore.clean]
  if (!needed.every((need) => typeof need === 'function')) fail('SUBMISSION_OWNER')
  let owner: string | undefined

  function accept(value: unknown): SubmissionState {
    const state = stateCore.clean(value)
    const identity = canonical([state.accountDigest, state.prepared])
    // The first state to arrive sets the identity, and later ones must give the same text.
    owner ??= identity
    return identity === owner ? state : fail('SUBMISSION_OWNER_CHANGED')
  }

  const read = async () => accept(await statePort.read())
  // If the read gives version 4 and another writer then makes it 5, the append of 4 is refused and
  // this write rejects.
  const write = async (event: SubmissionEvent) => accept(await statePort.append((await read()).version, event))
  return Object.freeze({ statePort, http, now, wait, read, write })
}
