import { setTimeout as delay } from 'node:timers/promises'
import { errorCode } from '#shared/kit/errors.ts'
import { fail, type RunState, STATES } from '#shared/models/protocols/run-v2/core.ts'
import type { ReasonCode, ServiceErrorCode } from '#shared/models/protocols/run-v2/error-replies.ts'
import { category, type FailureCategory } from '#shared/models/protocols/run-v2/failure-texts.ts'
import { asRecord, finiteOr, isOneOf } from '#shared/kit/values.ts'

const MAX_ATTEMPTS = 3
const PAUSE_STEP_MS = 500
const MAX_PAUSE_MS = 5000
const TRANSFER_FAILURE = /^(?:GENERATION_RUN_V2|IMAGE_RUN)_HTTP_(?:UNCONFIRMED|ABORTED)$/

export interface ObservationEvent {
  readonly operation: string
  readonly phase: 'started' | 'retrying' | 'succeeded' | 'interrupted'
  readonly httpClass?: '2xx' | '4xx' | '5xx' | 'unknown' | 'timeout' | 'network'
  readonly serviceCode?: ServiceErrorCode
  readonly failureReason?: ReasonCode
  readonly category?: FailureCategory | 'unavailable'
  readonly attempt?: number
  readonly deadlineRemainingMs?: number
  readonly waitMs?: number
  readonly remoteState?: RunState
  readonly remoteRevision?: number
  readonly assetIndex?: number
  readonly assetCount?: number
  readonly mimeFamily?: string
}

export type Observer = (event: ObservationEvent) => unknown

/** Rejects when the signal fires. */
export type Wait = (milliseconds: number, signal?: AbortSignal) => Promise<unknown>

export interface RetriedRead<Value> {
  readonly operation: string
  readonly read: () => Promise<Value>
  readonly wait: Wait
  readonly signal?: AbortSignal
  /** On the monotonic clock. */
  readonly deadline: number
  readonly observer?: Observer
}

export const waitOnTimer: Wait = (milliseconds, signal) =>
  delay(milliseconds, undefined, { signal }).catch(() => fail('HTTP_ABORTED'))

export const isTransferFailure = (failure: unknown): boolean => TRANSFER_FAILURE.test(errorCode(failure) ?? '')

/** No observer ever changes the outcome of a request. */
export function notify(observer: Observer | undefined, event: ObservationEvent): void {
  const tell = async () => observer?.(Object.freeze(event))
  tell().catch(() => {})
}

function remoteFacts(value: unknown): Partial<ObservationEvent> {
  const reply = asRecord(value)
  const { state, revision } = asRecord(reply.status ?? reply)
  return {
    ...(isOneOf(state, STATES) && { remoteState: state }),
    ...(Number.isSafeInteger(revision) && Number(revision) >= 0 && { remoteRevision: Number(revision) }),
  }
}

/** A last refusal is returned, a last failure thrown as it is. */
export async function readWithRetry<Value>({
  operation,
  read,
  wait,
  signal,
  deadline,
  observer,
}: RetriedRead<Value>): Promise<Value> {
  for (let attempt = 1; ; attempt += 1) {
    const report = (event: Omit<ObservationEvent, 'operation'>) => notify(observer, { operation, attempt, ...event })
    const mayRetry = () => attempt < MAX_ATTEMPTS && performance.now() < deadline && !signal?.aborted
    if (attempt > 1 && performance.now() >= deadline) fail('OBSERVATION_DEADLINE')
    report({ phase: 'started', deadlineRemainingMs: Math.max(0, Math.floor(deadline - performance.now())) })

    let waitMs = PAUSE_STEP_MS * attempt
    try {
      const value = await read()
      const { ok, retryable, retryAfterMs } = asRecord(value)
      if (ok !== false || retryable !== true || !mayRetry()) {
        const end =
          ok === false
            ? ({ phase: 'interrupted', category: 'unavailable' } as const)
            : ({ phase: 'succeeded' } as const)
        report({ ...end, ...remoteFacts(value) })
        return value
      }
      waitMs = Math.min(MAX_PAUSE_MS, Math.max(waitMs, finiteOr(retryAfterMs, 0)))
      report({ phase: 'retrying', category: 'unavailable', waitMs })
    } catch (failure) {
      if (!isTransferFailure(failure) || !mayRetry()) {
        report({ phase: 'interrupted', category: category(failure, signal) })
        throw failure
      }
      report({ phase: 'retrying', category: category(failure, signal), waitMs })
    }
    await wait(waitMs, signal)
  }
}
