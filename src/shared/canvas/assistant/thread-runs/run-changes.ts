import { isFiniteNumber } from '#shared/kit/values.ts'
import { runStoreDigest } from './run-digests.ts'
import { MAX_EVENTS } from './run-rules.ts'
import type { EndedRunStatus, RunEvent, StopIntent, ThreadKernelRun } from './types.ts'

// How a stored run changes. What comes out keeps every rule of the store, else the run would be dropped when it is read.

/** Never before the run's last change. */
export const timeOfChange = ({ createdAt, updatedAt }: ThreadKernelRun, now?: number): number =>
  Math.max(Math.trunc(isFiniteNumber(now) ? now : Date.now()), createdAt, updatedAt)

export function appendRunEvent(
  run: ThreadKernelRun,
  kind: string,
  now: number | undefined,
  details: Pick<RunEvent, 'reasonCode' | 'numericEvidence'> = {},
): ThreadKernelRun {
  const at = timeOfChange(run, now)
  const sequence = (run.events.at(-1)?.sequence ?? 0) + 1
  const event: RunEvent = { sequence, at, kind, eventId: `${run.runId}:event:${sequence}:${kind}`, ...details }
  return { ...run, events: [...run.events, event].slice(-MAX_EVENTS), updatedAt: at }
}

export interface RunSettlement {
  readonly now?: number | undefined
  readonly reasonCode: string
  readonly stopIntent?: StopIntent
}

export function settleRun(
  run: ThreadKernelRun,
  status: EndedRunStatus,
  { now, reasonCode, stopIntent }: RunSettlement,
): ThreadKernelRun {
  const settledAt = timeOfChange(run, now)
  const { clarification } = run
  return {
    ...run,
    status,
    terminal: { status, reasonCode, settledAt },
    updatedAt: settledAt,
    ...(stopIntent && { stopIntent }),
    // A question waits only as long as its run does.
    ...(clarification?.status === 'waiting' && { clarification: { ...clarification, status: 'expired' } }),
  }
}

/** What happened on the canvas is for the user to look at. */
export const settleForRecovery = (run: ThreadKernelRun, now: number | undefined, reasonCode: string): ThreadKernelRun =>
  settleRun(run, 'recovery-required', { now, reasonCode })

/** The same for the same parts. */
export const runStoreId = (prefix: 'stop', parts: readonly (string | number)[]): string =>
  `${prefix}:${runStoreDigest(prefix, parts)}`
