/*
 * Reduces one recorded confirmation event into the run's `mainMutationConfirmations`, or throws
 * and leaves the earlier state in place. The reducer checks the payload and the journal first,
 * then hands the parsed event to `offered` or `decided`, which returns the operation to hold under
 * the call id. An operation goes from absent to open (`decision: null`) to decided, or straight to
 * decided where the task's mode approves it, and it never goes back. Each accepted event raises
 * the version by one.
 */
import { isGraphTool } from '#shared/assistant/plans/graph-arguments.ts'
import { clean as cleanConfirmation, forPlan } from '#shared/assistant/plans/mutation-confirmation.ts'
import { TOOL as TABLE_TOOL } from '#shared/assistant/plans/table-arguments.ts'
import { canonicalJson, digest, frozenJsonClone, snapshotExact } from '#shared/kit/canonical-json.ts'
import { codedError } from '#shared/kit/errors.ts'
import { isOneOf } from '#shared/kit/values.ts'
import { cleanMainNodeMutationPlan } from '../canvas-plans/plan-records.ts'
import { isHarnessRun } from '../harness/owned-run.ts'
import { replayHarnessJournal } from '../journal/replay.ts'
import type { HarnessJournalState } from '../journal/types.ts'
import { assertCallOrigin } from '../media/native-read.ts'
import { policyFromDerived } from '../policy/execution-policy.ts'
import { harnessToolNames, harnessUsesExecutionModes } from '../registry/revisions.ts'
import type { DerivedRunState, RunReducer } from '../runs/types.ts'
import type {
  ConfirmedPlan,
  MutationConfirmationEvent,
  MutationConfirmationOperation,
  MutationConfirmationState,
} from './types.ts'

// A change that replaces or removes something is offered once and decided once, by the user or by the mode that he
// chose for the task.

export const CONFIRMATION_KIND = 'harness-mutation-confirmation-recorded'
/** A plan may carry all models that the page offers. */
const MAX_EVENT_BYTES = 4_194_304
/**
 * Part of the digest behind each confirmation id. With another value, offers recorded earlier
 * would no longer match the id that `offered` computes again.
 */
const DOMAIN = 'main-mutation-confirmation-v1'

/**
 * Used when the draft has no state yet, so the first event must carry version 1.
 */
export const NO_CONFIRMATIONS: MutationConfirmationState = Object.freeze({ version: 0, operations: {}, events: [] })

/**
 * Typed `never`, so it can close a `??` or a ternary without widening the result type.
 */
export function refuseConfirmation(): never {
  throw codedError('HARNESS_MUTATION_CONFIRMATION_INVALID')
}
const demand = (holds: unknown) => (holds ? undefined : refuseConfirmation())
/**
 * Compares canonical text rather than identity, and a missing value counts as null.
 */
const same = (a: unknown, b: unknown): boolean => canonicalJson(a ?? null) === canonicalJson(b ?? null)

/** The same plan always asks under the same name. */
export const confirmationIdOf = ({ intentDigest }: ConfirmedPlan): string =>
  `mutation-confirm-${digest(DOMAIN, { intentDigest }).slice(0, 48)}`

/**
 * Needs only the plan and the creation time, so `offered` can build the confirmation again and
 * refuse one whose contents differ.
 */
export const confirmationFor = (plan: ConfirmedPlan, createdAt: number) =>
  forPlan(plan, createdAt, confirmationIdOf(plan))

/**
 * An offer for any other tool is refused, even when its plan says that it requires confirmation.
 */
const mayAsk = (toolName: string) => isOneOf(toolName, ['canvas_replace_text', TABLE_TOOL]) || isGraphTool(toolName)

type Event<Type extends MutationConfirmationEvent['type']> = Extract<MutationConfirmationEvent, { readonly type: Type }>

function offered(
  event: Event<'offered'>,
  derived: DerivedRunState,
  kernel: HarnessJournalState,
  now: number,
): MutationConfirmationOperation {
  // The snapshot takes an exact key list, so the optional key is listed only when the event has
  // it.
  const optional = Object.hasOwn(event, 'authorization') ? ['authorization'] : []
  const keys = ['type', 'callId', 'plan', 'confirmation', ...optional]
  const { callId, authorization, ...given } = snapshotExact(event, keys) as unknown as typeof event
  const plan = cleanMainNodeMutationPlan(given.plan) as ConfirmedPlan
  const confirmation = cleanConfirmation(given.confirmation)
  const { source, requiresConfirmation } = plan
  const { registryRevision, toolName } = source
  assertCallOrigin(derived, source, derived.record.runDigest, true, refuseConfirmation)
  const { createdAt, expiresAt } = confirmation
  // The window is half open: created at 1000 and expiring at 2000, an offer passes at 1000 and is
  // refused at 2000. A call that already has a result is too late to ask about.
  demand(
    source.toolCallId === callId &&
      requiresConfirmation &&
      mayAsk(toolName) &&
      harnessToolNames(registryRevision).includes(toolName) &&
      !kernel.toolCalls[callId]?.result &&
      same(confirmation, confirmationFor(plan, createdAt)) &&
      createdAt <= now &&
      now < expiresAt,
  )
  // Works both ways: a registry revision with execution modes demands the authorization, and one
  // without them refuses it.
  demand((authorization !== undefined) === harnessUsesExecutionModes(registryRevision))
  if (!authorization) return { plan, confirmation, decision: null }
  // Computed from the run's own state, so an event cannot approve under a policy that the run does
  // not hold.
  const policyDigest = policyFromDerived(derived)?.policyDigest ?? refuseConfirmation()
  const approval = snapshotExact(authorization, ['source', 'policyDigest'])
  demand(approval.source === 'task-mode' && approval.policyDigest === policyDigest)
  return { plan, confirmation, decision: { decision: 'approve', source: 'task-mode', policyDigest, at: now } }
}

/**
 * Closes an open operation and keeps its plan and confirmation as offered. A call that was never
 * offered arrives as undefined and fails the `=== null` test, just like one already decided.
 */
function decided(
  event: Event<'decided'>,
  operation: MutationConfirmationOperation | undefined,
  { record }: DerivedRunState,
  kernel: HarnessJournalState,
  now: number,
): MutationConfirmationOperation {
  const keys = ['type', 'callId', 'confirmationId', 'decision', 'source'] as const
  const { callId, confirmationId, decision, source } = snapshotExact(event, keys) as unknown as typeof event
  // An answer comes too late once the call has started, the offer has expired or the goal has
  // moved to another revision than the plan's.
  const isOpen =
    operation?.decision === null &&
    !kernel.toolCalls[callId]?.started &&
    source === 'user' &&
    isOneOf(decision, ['approve', 'reject']) &&
    operation.confirmation.confirmationId === confirmationId &&
    now < operation.confirmation.expiresAt &&
    operation.plan.source.goalRevision === record.goal.revision
  return isOpen ? { ...operation, decision: { decision, at: now } } : refuseConfirmation()
}

/** The reducer of `harness-mutation-confirmation-recorded`. */
export const applyMutationConfirmation: RunReducer = (draft, payload) => {
  // The time comes with the payload, so this function itself never reads the clock.
  const { version, eventJson, now } = snapshotExact(payload, ['version', 'eventJson', 'now'])
  const previous = draft.mainMutationConfirmations ?? NO_CONFIRMATIONS
  // After version 3 only 4 is accepted, which refuses a repeated or skipped event.
  const isNext = isHarnessRun(draft) && version === previous.version + 1
  const isText = typeof eventJson === 'string' && Buffer.byteLength(eventJson) <= MAX_EVENT_BYTES
  if (!isNext || !isText || !Number.isSafeInteger(now) || (now as number) < 1) return refuseConfirmation()
  const event = JSON.parse(eventJson) as MutationConfirmationEvent
  const { record, harness } = draft
  const kernel = replayHarnessJournal(harness ?? { version: 0, events: [] }, record.scope.runId)
  // The text is kept word for word in `events`, so the same event in another spelling is refused.
  demand(canonicalJson(event) === eventJson)
  demand(!record.terminal && !record.stopIntent && !kernel.stopped && !kernel.terminal)

  const { operations } = previous
  // Own keys only: a call id such as `constructor` would otherwise find an inherited member and
  // look already offered.
  const held = Object.hasOwn(operations, event.callId) ? operations[event.callId] : undefined
  function operationOf(): MutationConfirmationOperation {
    if (event.type === 'decided') return decided(event, held, draft, kernel, now as number)
    // A second offer under the same call id is refused, even an identical one.
    return event.type === 'offered' && !held ? offered(event, draft, kernel, now as number) : refuseConfirmation()
  }
  // The operation is built before the assignment happens, so a refusal inside `operationOf` leaves
  // the draft's state untouched.
  draft.mainMutationConfirmations = Object.freeze<MutationConfirmationState>({
    version: version as number,
    operations: { ...operations, [event.callId]: frozenJsonClone(operationOf() as never) },
    events: [...previous.events, eventJson],
  })
}
