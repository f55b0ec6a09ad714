/*
 * Checks the service's replies to quote, create and stop, and derives the short handle of a task.
 * Replies to quote and create are held against the prepared request, which `assertPrepared` first
 * rebuilds, so a damaged stored request fails before the reply is judged. A stop is compared with
 * expected ids instead. Each function returns the clone it has checked, not the value it was
 * given.
 */
import type { UnknownRecord } from '#shared/kit/values.ts'
import { assertOfRequest, checkQuote, checkStop, type ExpectedStop } from '../run-checks.ts'
import type { QuoteTerms, StopAcknowledgement } from '../run-v2/replies.ts'
import { type RunState, STATES } from '../value-rules.ts'
import * as core from './core.ts'
import { assertPrepared, type MediaRunPrepared } from './request.ts'

const { clone, exact, fail, id, integer, oneOf, PROTOCOL, utc } = core

const HANDLE_KEYS = ['protocol', 'taskId', 'clientRunId', 'mediaKind'] as const
export const ACK_KEYS = Object.freeze([...HANDLE_KEYS, 'ok', 'requestDigest', 'state', 'createdAt'] as const)

export interface MediaRunQuote {
  readonly ok: true
  readonly protocol: typeof PROTOCOL
  readonly clientRunId: string
  readonly requestDigest: string
  readonly quote: QuoteTerms
}

export interface MediaRunHandle {
  readonly protocol: typeof PROTOCOL
  readonly taskId: string
  readonly clientRunId: string
  readonly mediaKind: 'audio' | 'video'
}

export interface MediaRunAck extends MediaRunHandle {
  readonly ok: true
  readonly requestDigest: string
  readonly state: RunState
  readonly createdAt: string
}

export interface MediaRunStopAck extends Omit<StopAcknowledgement, 'protocol'> {
  readonly protocol: typeof PROTOCOL
}

export function cleanQuote(value: unknown, request: MediaRunPrepared, now: number): MediaRunQuote {
  const prepared = assertPrepared(request)
  const reply = clone(value)
  const { quoteKinds, limits } = prepared.selection.capability
  // Kinds and poll limit come from the capability the request was prepared with. The caller
  // supplies `now`, which must be an integer.
  checkQuote(core, reply, prepared, { quoteKinds, maxPollRequests: limits.maxPollRequests, now: integer(now) })
  return reply as MediaRunQuote
}

/** The acknowledgement's fields, alone or inside a status. */
export function ackFields(record: UnknownRecord, prepared: MediaRunPrepared): void {
  // `prepared` is used as given, so a caller must have passed it through `assertPrepared`, as
  // `cleanAck` does.
  assertOfRequest(core, record, prepared)
  if (record.mediaKind !== prepared.body.mediaKind) fail('IDENTITY')
  oneOf(record.state, STATES)
  id(record.taskId)
  utc(record.createdAt)
}

export function cleanAck(value: unknown, prepared: MediaRunPrepared): MediaRunAck {
  const reply = exact(clone(value), ACK_KEYS)
  ackFields(reply, assertPrepared(prepared))
  return reply as MediaRunAck
}

export function cleanHandle(value: unknown): MediaRunHandle {
  const handle = exact(clone(value), HANDLE_KEYS)
  // A handle stands alone, with no request to compare it with, so only its protocol and the form
  // of its fields can be checked.
  if (handle.protocol !== PROTOCOL) fail('PROTOCOL')
  id(handle.taskId)
  id(handle.clientRunId)
  oneOf(handle.mediaKind, ['audio', 'video'])
  return handle as MediaRunHandle
}

export function taskHandle({ protocol, taskId, clientRunId, mediaKind }: MediaRunAck): MediaRunHandle {
  // The four fields are picked out because `cleanHandle` refuses extra keys such as `state` or
  // `createdAt`.
  return cleanHandle({ protocol, taskId, clientRunId, mediaKind })
}

/**
 * Needs no prepared request, so a run can be stopped by its ids alone.
 */
export function cleanStop(value: unknown, expected: ExpectedStop): MediaRunStopAck {
  const reply = clone(value)
  checkStop(core, reply, expected)
  return reply as MediaRunStopAck
}
