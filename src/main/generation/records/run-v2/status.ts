/*
 * Validates each status of a task against its request, its accepted quote and its handle, and
 * checks that a newer status may follow the one held. The public functions lead to one check and
 * differ in the time rule, which the overview protocol selects. A status must agree with the
 * task's identity, then with the retention times, then with the quoted terms. A separate function
 * turns the state into a progress message for the running node.
 */
import { checkAdvance, checkProgress, PROGRESS_KEYS } from '#shared/models/protocols/run-checks.ts'
import type { MediaKind } from '#shared/canvas/types.ts'
import type { Retention } from '#shared/models/run-terms.ts'
import * as core from '#shared/models/protocols/run-v2/core.ts'
import {
  type GenerationRunQuote,
  type GenerationRunStatus,
  type GenerationTaskHandle,
  type OverviewProtocol,
} from '#shared/models/protocols/run-v2/replies.ts'
import {
  ACK_KEYS,
  ackFields,
  assertPrepared,
  cleanAcceptedQuote,
  cleanHandle,
  type PreparedRequest,
  profileOf,
} from './request.ts'

const { clone, exact, fail, integer, terminal, utc } = core

const STATUS_KEYS = [...ACK_KEYS, ...PROGRESS_KEYS, 'observedAt'] as const

/** Under the independent rule a terminal run's status and result may expire before their full retention. */
type TimeRule = 'strict' | 'independent'

const TIME_RULES: Readonly<Record<OverviewProtocol, TimeRule>> = {
  'generation-overview-v2': 'strict',
  'generation-overview-v3': 'independent',
  'generation-overview-v4': 'independent',
}

export type ProgressStage = 'queued' | 'dispatching' | 'processing' | 'materializing' | 'reconciling'

/**
 * A succeeded run keeps the delivery stage instead of null, so a message is still produced for it.
 * Null marks the two endings that have no result.
 */
const STAGES: Readonly<Record<core.RunState, ProgressStage | null>> = {
  queued: 'queued',
  dispatching: 'dispatching',
  running: 'processing',
  delivering: 'materializing',
  review_required: 'reconciling',
  succeeded: 'materializing',
  failed: null,
  canceled: null,
}

/** What every status of a task is held against. */
export type KnownTask = readonly [prepared: PreparedRequest, quote: GenerationRunQuote, handle: GenerationTaskHandle]

const within = (value: number, min: number, max: number) => value >= min && value <= max

function timesAgree(status: GenerationRunStatus, retention: Retention, rule: TimeRule): boolean {
  const created = utc(status.createdAt)
  const observed = utc(status.observedAt)
  const statusEnd = utc(status.statusExpiresAt)
  const statusMs = retention.statusSeconds * 1000
  const resultMs = retention.resultSeconds * 1000
  // An observation made at the very moment the status expires is refused.
  if (created > observed || observed >= statusEnd) return false
  // Until the run ends, the status lifetime counts from creation: with 600 seconds of retention it
  // ends exactly 600 seconds after createdAt.
  if (!terminal(status.state)) return status.completedAt === null && statusEnd === created + statusMs

  const completed = utc(status.completedAt)
  const resultEnd = utc(status.resultExpiresAt)
  if (!within(completed, created, observed) || resultEnd > statusEnd) return false
  // Take creation at 0 s, completion at 60 s, and retention of 600 s for the status and 300 s for
  // the result. The strict rule demands ends at exactly 660 s and 360 s, and completion before 600
  // s. The independent rule accepts 600 to 660 s and 60 to 360 s, still with the result ending no
  // later than the status.
  return rule === 'strict'
    ? completed - created < statusMs && statusEnd === completed + statusMs && resultEnd === completed + resultMs
    : within(statusEnd, created + statusMs, completed + statusMs) && within(resultEnd, completed, completed + resultMs)
}

function check(value: unknown, [request, quote, givenHandle]: KnownTask, timeRule: TimeRule): GenerationRunStatus {
  const prepared = assertPrepared(request)
  const handle = cleanHandle(givenHandle)
  // The quote is checked as an accepted one, so a task can be followed after its quote has run
  // out.
  const terms = cleanAcceptedQuote(quote, prepared).quote
  const status = exact(clone(value), STATUS_KEYS) as GenerationRunStatus
  ackFields(status, prepared)
  integer(status.revision, 1)
  // ackFields has tied the status to the request; this ties it to the one task, since its own test
  // of taskId covers only the form.
  const isOfTask = (['taskId', 'clientRunId', 'outputKind'] as const).every((key) => status[key] === handle[key])
  if (!isOfTask || typeof status.stopRequested !== 'boolean' || typeof status.resultReady !== 'boolean')
    fail('IDENTITY')
  if (!timesAgree(status, profileOf(prepared).retention, timeRule)) fail('STATUS_TIME')
  checkProgress(core, status, terms, prepared)
  return status
}

export const cleanStatus = (value: unknown, ...task: KnownTask): GenerationRunStatus => check(value, task, 'strict')

export function cleanObservationStatus(
  value: unknown,
  ...[prepared, quote, handle, protocol]: [...KnownTask, protocol: OverviewProtocol]
): GenerationRunStatus {
  return check(
    value,
    [prepared, quote, handle],
    Object.hasOwn(TIME_RULES, protocol) ? TIME_RULES[protocol] : fail('CONTRACT'),
  )
}

export interface AdvanceProtocols {
  readonly previous?: OverviewProtocol
  readonly next?: OverviewProtocol
}

export function assertStatusAdvance(
  held: GenerationRunStatus | null | undefined,
  value: unknown,
  ...[prepared, quote, handle, protocols = {}]: [...KnownTask, protocols?: AdvanceProtocols]
): GenerationRunStatus {
  // An omitted protocol means v2 and therefore the strict rule. The held and the new status can
  // name different protocols, so each is checked under its own time rule.
  const checked = (status: unknown, protocol: OverviewProtocol = 'generation-overview-v2') =>
    cleanObservationStatus(status, prepared, quote, handle, protocol)
  const previous = held && checked(held, protocols.previous)
  const next = checked(value, protocols.next)
  // Without a held status there is nothing to compare, and the first valid one is accepted as it
  // is.
  if (previous) checkAdvance(core, previous, next)
  return next
}

export interface RunProgress {
  readonly nodeId: string
  readonly kind: MediaKind
  readonly taskId: string
  readonly stage: ProgressStage
}

/** The progress message of the running node; none for a run that ended without a result. */
export function runtimeStatus(
  { state, taskId }: Pick<GenerationRunStatus, 'state' | 'taskId'>,
  { nodeId, nodeType }: { readonly nodeId: string; readonly nodeType: MediaKind },
): RunProgress | null {
  const stage = STAGES[state]
  // A null stage passes straight through as the return value, so "failed" gives null while
  // "running" gives a frozen message with the stage "processing".
  return stage && Object.freeze({ nodeId, kind: nodeType, taskId, stage })
}
