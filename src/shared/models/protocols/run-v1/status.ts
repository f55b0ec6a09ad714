/*
 * Accepts a raw task status only if it belongs to a known task and agrees with that task's terms.
 * cleanStatus first rechecks the request, handle and quote, then tests identity, times and
 * progress in that order. assertStatusAdvance puts a new status through it and, when there is an
 * earlier one, compares the two.
 */
import { checkAdvance, checkProgress, PROGRESS_KEYS, type RunProgressRecord } from '../run-checks.ts'
import type { Retention } from '../../run-terms.ts'
import { terminal } from '../value-rules.ts'
import * as core from './core.ts'
import {
  ACK_KEYS,
  ackFields,
  cleanHandle,
  cleanQuote,
  type MediaRunAck,
  type MediaRunHandle,
  type MediaRunQuote,
} from './replies.ts'
import { assertPrepared, type MediaRunPrepared } from './request.ts'

const { clone, exact, fail, integer, utc } = core

export type MediaRunStatus = MediaRunAck & RunProgressRecord

/** What every status of a task is held against. */
export type KnownMediaTask = readonly [prepared: MediaRunPrepared, quote: MediaRunQuote, handle: MediaRunHandle]

/**
 * Expiry times must match exactly, in milliseconds. Before completion the status lasts
 * statusSeconds from creation; after it the span restarts at completion. With 1000 and 100 seconds
 * of retention, a task completed at second 20 must state 1020 for its status and 120 for its
 * result.
 */
function timesAgree(status: MediaRunStatus, { statusSeconds, resultSeconds }: Retention): boolean {
  const [created, observed, statusEnd] = [utc(status.createdAt), utc(status.observedAt), utc(status.statusExpiresAt)]
  // The last test rejects a terminal state without a completion time, and a state that is not
  // terminal with one.
  if (observed < created || observed >= statusEnd || terminal(status.state) === (status.completedAt === null))
    return false
  if (status.completedAt === null) return statusEnd === created + statusSeconds * 1000
  const completed = utc(status.completedAt)
  return (
    statusEnd === completed + statusSeconds * 1000 &&
    completed >= created &&
    completed <= observed &&
    completed < created + statusSeconds * 1000 &&
    utc(status.resultExpiresAt) === completed + resultSeconds * 1000
  )
}

export function cleanStatus(value: unknown, ...[request, quote, givenHandle]: KnownMediaTask): MediaRunStatus {
  const prepared = assertPrepared(request)
  const handle = cleanHandle(givenHandle)
  // An expired quote still vouches for the terms of the task that it created.
  const terms = cleanQuote(quote, prepared, utc(quote?.quote?.expiresAt) - 1).quote
  const record = exact(clone(value), [...ACK_KEYS, ...PROGRESS_KEYS, 'observedAt'])
  ackFields(record, prepared)
  integer(record.revision, 1)
  const isOfTask = (['taskId', 'clientRunId', 'mediaKind'] as const).every((key) => record[key] === handle[key])
  if (!isOfTask || typeof record.stopRequested !== 'boolean' || typeof record.resultReady !== 'boolean')
    fail('IDENTITY')
  const status = record as MediaRunStatus
  if (!timesAgree(status, prepared.selection.capability.retention)) fail('STATUS_TIME')
  checkProgress(core, status, terms, prepared)
  return status
}

export function assertStatusAdvance(
  previous: MediaRunStatus | null | undefined,
  value: unknown,
  ...task: KnownMediaTask
): MediaRunStatus {
  const next = cleanStatus(value, ...task)
  // The earlier status is cleaned again against the same task, so both sides of the comparison
  // have passed the same checks.
  if (previous) checkAdvance(core, cleanStatus(previous, ...task), next)
  return next
}
