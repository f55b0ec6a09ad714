/*
 * Turns a raw request body and its selection context into a prepared request with canonical JSON
 * and digests, then holds the service's replies against it. Preparation comes first: quotes and
 * acknowledgements are checked only after assertPrepared has accepted the request they are
 * compared with. Replies are copied with clone before any check, and the checked copy is what
 * callers get back. A mismatch ends in fail with a reason such as IDENTITY or CAPABILITY.
 */
import { assertOfRequest, checkQuote, checkStop, type ExpectedStop } from '#shared/models/protocols/run-checks.ts'
import {
  cleanCapability,
  type GenerationRunCapability,
  inputProfile,
  outputKind,
  type RunInputProfile,
} from '#shared/models/protocols/run-v2/capability.ts'
import * as core from '#shared/models/protocols/run-v2/core.ts'
import {
  type GenerationRunQuote,
  type GenerationTaskHandle,
  type StopAcknowledgement,
  type TaskAcknowledgement,
} from '#shared/models/protocols/run-v2/replies.ts'
import { input, match, type RequestBody } from '#shared/models/protocols/run-v2/request-body.ts'

const { canonical, clone, digest, exact, fail, id, oneOf, PROTOCOL, STATES, utc } = core

// The prepared request of a run, and the checks of what the service says about it: quote, task and stop.

const NAMING_KEYS = ['appId', 'modelId', 'specId', 'profileId', 'selection'] as const
const PREPARED_KEYS = ['body', 'bodyJson', 'requestDigest', 'resultProfileDigest', 'selection'] as const
const HANDLE_KEYS = ['protocol', 'taskId', 'clientRunId', 'outputKind'] as const

/**
 * Shared by the acknowledgement check here and by the longer key list of a status, so a key added
 * here becomes required in both.
 */
export const ACK_KEYS = Object.freeze(['ok', ...HANDLE_KEYS, 'requestDigest', 'state', 'createdAt'] as const)

export interface SelectionContext extends Pick<RequestBody, (typeof NAMING_KEYS)[number]> {
  readonly capability: GenerationRunCapability
}

export interface PreparedRequest {
  readonly body: RequestBody
  /** The very bytes of the quote and of the create. */
  readonly bodyJson: string
  readonly requestDigest: string
  readonly resultProfileDigest: string
  readonly selection: SelectionContext
}

/** Every record of a run rechecks its request; one that is frozen and has passed cannot fail later. */
const checkedRequests = new WeakSet<object>()

export const sameJson = (a: unknown, b: unknown): boolean => canonical(a) === canonical(b)

export const profileOf = ({ selection, body }: PreparedRequest): RunInputProfile =>
  inputProfile(selection.capability, body)

/**
 * Covers the rules and limits alone, so two profiles that differ elsewhere share a digest. A
 * narrowed profile can be digested without its other fields.
 */
export function resultProfileDigest(profile: Pick<RunInputProfile, 'resultProfile' | 'resultLimits'>): string {
  return digest('profile', { rules: profile.resultProfile, limits: profile.resultLimits })
}

export function prepareRequest(rawBody: unknown, context: unknown): PreparedRequest {
  const selection = exact(clone(context), [...NAMING_KEYS, 'capability'])
  const capability = cleanCapability(selection.capability)
  const body = input(rawBody)
  // The body and the context each name the app, model, spec, profile and selection. Comparing
  // canonical JSON lets a structured value match by content, where === would compare references.
  if (!NAMING_KEYS.every((key) => sameJson(body[key], selection[key]))) fail('IDENTITY')
  const profile = inputProfile(capability, body)
  if (!profile.fundingContexts.includes(body.fundingContext.protocol)) fail('CAPABILITY')
  match(body, profile, profile.capabilityRevision)
  // The JSON and the request digest both derive from the cleaned body, not from rawBody, so they
  // describe the same content.
  const prepared = clone({
    body,
    bodyJson: canonical(body),
    requestDigest: digest('request', body),
    resultProfileDigest: resultProfileDigest(profile),
    selection: selection as SelectionContext,
  })
  checkedRequests.add(prepared)
  return prepared
}

export function assertPrepared(value: unknown): PreparedRequest {
  const stored = exact(clone(value), PREPARED_KEYS)
  // The lookup goes by object identity. It hits only when clone hands back an object that was
  // added before; a record read from storage is a new object and takes the full rebuild.
  if (!checkedRequests.has(stored)) {
    const rebuilt = prepareRequest(stored.body, stored.selection)
    const derivedKeys = ['bodyJson', 'requestDigest', 'resultProfileDigest'] as const
    // The derived strings are recomputed from the stored body and selection. A record whose body
    // was changed while its old requestDigest stayed fails here.
    if (derivedKeys.some((key) => stored[key] !== rebuilt[key])) fail('IDENTITY')
    checkedRequests.add(stored)
  }
  return stored as PreparedRequest
}

export function cleanQuote(value: unknown, request: PreparedRequest, now: number): GenerationRunQuote {
  const prepared = assertPrepared(request)
  const reply = clone(value)
  const { maxPollRequests } = profileOf(prepared).limits
  checkQuote(core, reply, prepared, { quoteKinds: ['exact', 'upper_bound'], maxPollRequests, now })
  return reply as GenerationRunQuote
}

/** A quote stays the terms of the task that it created, long after it has expired. */
export function cleanAcceptedQuote(value: GenerationRunQuote, prepared: PreparedRequest): GenerationRunQuote {
  // The clock is set one millisecond before the quote's own expiry: a quote ending at 5000 is
  // checked as at 4999. Optional chaining leaves a missing quote for utc to judge instead of
  // raising a TypeError.
  return cleanQuote(value, prepared, utc(value?.quote?.expiresAt) - 1)
}

/** The acknowledgement's fields inside a larger record. */
export function ackFields(
  record: Readonly<Record<(typeof ACK_KEYS)[number], unknown>>,
  prepared: PreparedRequest,
): void {
  // Takes a record that may hold more keys, such as a status, so the exact key check stays with
  // the caller. The caller also passes a request that assertPrepared has already accepted.
  assertOfRequest(core, record, prepared)
  if (record.outputKind !== outputKind(profileOf(prepared))) fail('IDENTITY')
  id(record.taskId)
  oneOf(record.state, STATES)
  utc(record.createdAt)
}

export function cleanAck(value: unknown, prepared: PreparedRequest): TaskAcknowledgement {
  const reply = exact(clone(value), ACK_KEYS)
  ackFields(reply, assertPrepared(prepared))
  return reply as TaskAcknowledgement
}

/**
 * Checks form only, with no request to compare against. Whether the handle belongs to a given task
 * is settled where a status is compared with it.
 */
export function cleanHandle(value: unknown): GenerationTaskHandle {
  const handle = exact(clone(value), HANDLE_KEYS)
  if (handle.protocol !== PROTOCOL) fail('IDENTITY')
  id(handle.taskId)
  id(handle.clientRunId)
  oneOf(handle.outputKind, ['image', 'audio', 'video', 'text'])
  return handle as GenerationTaskHandle
}

export function taskHandle(ack: TaskAcknowledgement): GenerationTaskHandle {
  // Copies just the handle's keys, because the exact check would refuse the acknowledgement's
  // digest, state and creation time.
  return cleanHandle(Object.fromEntries(HANDLE_KEYS.map((key) => [key, ack[key]])))
}

export function cleanStop(value: unknown, expected: ExpectedStop): StopAcknowledgement {
  const reply = clone(value)
  checkStop(core, reply, expected)
  return reply as StopAcknowledgement
}
