/*
 * Decides whether a run may end and records proof of the outside work it started. Each operation
 * parses its input, loads the run through `states.load`, tests the request against that state and
 * appends at most one mutation at the cursor the caller expects. Input that the run already holds
 * in the same form answers without a write and without a cursor comparison. Evidence enters by one
 * of two doors: one for a run with no terminal, one for a run that has it. Refusals are thrown, so
 * nothing is appended once a test fails.
 */
import { canonicalJson, digest } from '#shared/kit/canonical-json.ts'
import { type RunScope, runScope } from '#shared/kit/runtime-scopes.ts'
import type { TerminalStatus } from '#shared/assistant/runtime/run-terms.ts'
import { cleanExecutionReference, executionDigestOf, isInFlight } from '../records/runs/clean-execution.ts'
import { cleanLateEvidence, cleanTerminal } from '../records/runs/clean-run.ts'
import { rulesFor, runStoreError } from '../records/runs/fields.ts'
import { makeRuntimeEvent, type TERMINAL_EVENT_KINDS } from '../records/runs/run-event.ts'
import type { DerivedRunState, ExecutionReference, RunTerminal } from '../records/runs/types.ts'
import type { RunStates } from './run-states.ts'
import type { InputReader } from './store-inputs.ts'
import { threadScopeOf } from './thread-of-run.ts'
import type { CoreRunStore, ExecutionOwners, ThreadProofPort } from './types.ts'

type SettlementOperations = Pick<
  CoreRunStore,
  | 'addExecutionReference'
  | 'addTerminalExecutionReference'
  | 'settleTerminal'
  | 'settleImportedTerminal'
  | 'quarantineLateEvent'
>

/**
 * The two ports refuse when absent instead of being skipped. Without `threadStore`,
 * `settleTerminal` accepts no success; without `executionOwners`, no new reference is accepted.
 * Only `assertFailureSettlement` is passed over when it is not given.
 */
export interface SettlementNeeds {
  readonly threadStore?: Pick<ThreadProofPort, 'verifyMessageCommit'>
  readonly executionOwners?: ExecutionOwners
  /** Throws when a run may not fail for the reason that its terminal names. */
  readonly assertFailureSettlement?: (state: DerivedRunState, terminal: RunTerminal) => void
}

const evidence = rulesFor('EXECUTION_EVIDENCE_MISSING')
const transition = rulesFor('TRANSITION_INVALID')

/**
 * The `Record` type demands an entry for every terminal status, so a new status does not compile
 * until its event kind is chosen here.
 */
const TERMINAL_EVENTS: Readonly<Record<TerminalStatus, (typeof TERMINAL_EVENT_KINDS)[number]>> = {
  succeeded: 'run-succeeded',
  failed: 'run-failed',
  canceled: 'run-canceled',
  'recovery-required': 'recovery-required',
}

/**
 * Compares by content, because one side comes from the loaded state and the other from fresh
 * input, so object identity would never match.
 */
const isSame = (left: unknown, right: unknown) => canonicalJson(left) === canonicalJson(right)

/**
 * Only the owner `local-media-task` is restricted: it needs a run whose record carries
 * `runtimeProtocol`. References of other owners pass untouched.
 */
function assertLocalMediaOwner({ record }: DerivedRunState, { owner }: ExecutionReference): void {
  if (owner === 'local-media-task' && !record.runtimeProtocol) evidence.fail('local media belongs to Main Harness')
}

/**
 * Asks for more than `verified`: four identifiers must also be present, and an empty string counts
 * as missing. A `generation-task` with all four is whole; a `canvas-action` with the same four is
 * not, until it also names both transactions and has either `undoRecovery` or `mutationProof`.
 */
function isWholeEvidence(reference: ExecutionReference): boolean {
  const { owner, state, actionId, executionKey, receiptId, readbackDigest } = reference
  if (state !== 'verified' || !actionId || !executionKey || !receiptId || !readbackDigest) return false
  const { canvasTransactionId, undoTransactionId, undoRecovery, mutationProof } = reference
  return (
    owner !== 'canvas-action' || Boolean(canvasTransactionId && undoTransactionId && (undoRecovery ?? mutationProof))
  )
}

/** How a run ends, and what was proven of its outside work, before and after that. */
export function createSettlementOperations(
  states: RunStates,
  { readWrite }: InputReader,
  { threadStore, executionOwners, assertFailureSettlement }: SettlementNeeds,
): SettlementOperations {
  // The owner must hand back a reference equal in content to the one asked about. A truthy answer
  // that differs in one field is refused just like no answer, so a caller cannot add a detail the
  // owner did not confirm.
  async function verify(reference: ExecutionReference, { record }: DerivedRunState, refusal: string): Promise<void> {
    if (!executionOwners) return evidence.fail('execution owner proof port is unavailable')
    const { scope, runDigest } = record
    const verified = await executionOwners.verify(reference, { scope, runDigest })
    if (!verified || !isSame(verified, reference)) evidence.fail(refusal)
  }

  /** A success is an answer that the thread holds too, and outside work that is proven. */
  async function assertSuccess({ record, items }: DerivedRunState, terminal: RunTerminal): Promise<void> {
    // Comes before the item and message tests, so a stopped run is refused for its stop even when
    // its answer is complete.
    if (record.stopIntent) transition.fail('persisted stop intent rejects late success')
    const item = terminal.finalItemId === undefined ? undefined : items.get(terminal.finalItemId)?.item
    if (item?.kind !== 'final-answer' || item.state !== 'completed') {
      return transition.fail('success requires a completed final answer item')
    }
    const { finalMessageId: messageId, finalMessageDigest: messageDigest } = terminal
    if (!messageId || !messageDigest || !threadStore) {
      return transition.fail('success requires a ThreadStore message proof')
    }
    // The body is the content of the run's own item, not text from the caller. The proof therefore
    // ties the thread's message to the answer this run holds, as well as to its id and digest.
    const message = { messageId, messageDigest, sourceRunId: record.scope.runId, body: item.content }
    if (!(await threadStore.verifyMessageCommit({ scope: threadScopeOf(record.scope), ...message }))) {
      transition.fail('ThreadStore final message proof is missing or mismatched')
    }
    // A run without references passes, since `some` is false on an empty list. One `committed`
    // reference beside a `verified` one is enough to refuse.
    if (record.executionTruthRefs.some(({ state }) => state !== 'verified')) {
      evidence.fail('success cannot contain unverified execution references')
    }
  }

  // Needs both a recorded stop and no reference still in flight. The second refusal has its own
  // code, `RECOVERY_REQUIRED`, because the stop was valid but its effect outside is not settled.
  function assertCancellation({ record }: DerivedRunState): void {
    if (!record.stopIntent) transition.fail('canceled terminal requires a durable stop intent')
    if (record.executionTruthRefs.some(isInFlight)) {
      throw runStoreError('RECOVERY_REQUIRED', 'external work has not proven stopped')
    }
  }

  // The binding test and the failure hook run for every status, the hook included when the status
  // is not a failure. `failed` and `recovery-required` meet no further test here.
  async function assertProven(state: DerivedRunState, terminal: RunTerminal): Promise<void> {
    if (!state.bindingDigest) throw runStoreError('RECOVERY_REQUIRED', 'unbound run cannot settle normally')
    assertFailureSettlement?.(state, terminal)
    if (terminal.status === 'succeeded') await assertSuccess(state, terminal)
    if (terminal.status === 'canceled') assertCancellation(state)
  }

  // The id follows from the reference's digest, so the same reference yields the same event id on
  // each attempt, while a changed state yields another.
  const referenceEventId = (reference: ExecutionReference) =>
    `execution-reference-${executionDigestOf(reference).slice(0, 24)}`

  function referenceEvent(scope: RunScope, eventId: string, { record }: DerivedRunState, at: number) {
    return makeRuntimeEvent(scope, eventId, 'execution-reference-added', at, { goalRevision: record.goal.revision })
  }

  // Shared path of both settlements; `assertEnd` is the only part in which they differ.
  async function settleRun(
    input: unknown,
    assertEnd: (state: DerivedRunState, terminal: RunTerminal) => Promise<void>,
  ) {
    const fields = readWrite(input, ['scope', 'terminal'], 'TRANSITION_INVALID', 'settleTerminal input')
    const scope = runScope(fields.scope)
    const terminal = cleanTerminal(fields.terminal)
    const state = await states.load(scope)
    if (!state) throw runStoreError('SCOPE_INVALID', 'run does not exist')
    // Must precede `assertEnd`: a repeated settlement then gets the stored record back without
    // asking the ports again, and a different terminal is refused whatever proof it brings.
    if (state.record.terminal) {
      if (isSame(state.record.terminal, terminal)) return state.record
      throw runStoreError('TERMINAL_IMMUTABLE', 'run terminal is immutable')
    }
    await assertEnd(state, terminal)
    const kind = TERMINAL_EVENTS[terminal.status]
    const event = makeRuntimeEvent(scope, `${kind}-${scope.runId}`, kind, terminal.settledAt, {
      goalRevision: state.record.goal.revision,
      reasonCode: terminal.reasonCode,
    })
    // Terminal and event travel in one mutation, so the run's end and the event that announces it
    // share one journal entry.
    const payload = { terminal, event }
    const next = await states.appendMutation(state, fields.expected, 'terminal-settled', payload, terminal.settledAt)
    return next.state.record
  }

  return {
    async addExecutionReference(input) {
      const label = 'add execution reference input'
      const fields = readWrite(input, ['scope', 'reference'], 'EXECUTION_EVIDENCE_MISSING', label)
      const scope = runScope(fields.scope)
      const reference = cleanExecutionReference(fields.reference)
      const state = await states.load(scope)
      if (!state || state.record.terminal) return evidence.fail('run cannot accept execution evidence')
      assertLocalMediaOwner(state, reference)
      // A retry of a held reference ends here, before the owner is asked and before
      // `fields.expected` is compared, so a stale cursor does not make it fail.
      if (state.record.executionTruthRefs.some((held) => isSame(held, reference))) return state.record
      await verify(reference, state, 'execution owner did not verify the exact reference')
      // Time is taken from the run, not from a clock. With `updatedAt` 1001, a verified reference
      // is recorded at 1002 and one in another state at 1001.
      const now = state.record.updatedAt + (reference.state === 'verified' ? 1 : 0)
      const payload = { reference, event: referenceEvent(scope, referenceEventId(reference), state, now), now }
      const next = await states.appendMutation(state, fields.expected, 'execution-reference-added', payload, now)
      return next.state.record
    },

    async addTerminalExecutionReference(input) {
      const label = 'add terminal execution reference input'
      const fields = readWrite(input, ['scope', 'reference'], 'EXECUTION_EVIDENCE_MISSING', label)
      const scope = runScope(fields.scope)
      const reference = cleanExecutionReference(fields.reference)
      // Needs no state, so incomplete evidence is refused before the run is loaded.
      if (!isWholeEvidence(reference)) evidence.fail('terminal evidence must be one complete verified Canvas reference')
      const state = await states.load(scope)
      if (!state?.record.terminal) return evidence.fail('only a terminal run can accept late execution evidence')
      assertLocalMediaOwner(state, reference)
      const { owner, actionId, executionKey } = reference
      // One matching identifier is enough to count as the same work. If `a` with key `e` is held,
      // then `a` with key `f` from the same owner is found here and refused below as a conflict,
      // not added as a second piece of work.
      const held = state.record.executionTruthRefs.find(
        (each) => each.owner === owner && (each.actionId === actionId || each.executionKey === executionKey),
      )
      if (held) {
        return isSame(held, reference) ? state.record : evidence.fail('terminal Canvas execution evidence conflicts')
      }
      await verify(reference, state, 'execution owner did not verify the exact terminal reference')
      // Adds one without a condition, as `isWholeEvidence` has already required the state
      // `verified`.
      const now = state.record.updatedAt + 1
      // The `terminal-` prefix keeps this event id apart from the one `addExecutionReference`
      // would give to the same reference.
      const payload = {
        reference,
        event: referenceEvent(scope, `terminal-${referenceEventId(reference)}`, state, now),
        now,
      }
      const kind = 'terminal-execution-reference-added'
      const next = await states.appendMutation(state, fields.expected, kind, payload, now)
      return next.state.record
    },

    settleTerminal: (input) => settleRun(input, assertProven),

    // Asks only that the run is bound. The message proof, the stop intent, the execution
    // references and the failure hook are not consulted on this path.
    settleImportedTerminal: (input) =>
      settleRun(input, async ({ bindingDigest }) => {
        if (!bindingDigest) throw runStoreError('RECOVERY_REQUIRED', 'unbound run cannot settle normally')
      }),

    async quarantineLateEvent(input) {
      const fields = readWrite(input, ['scope', 'evidence'], 'TRANSITION_INVALID', 'late event input')
      const scope = runScope(fields.scope)
      const { lateEventId, goalRevision, reason, eventDigest, numericEvidence, occurredAt } = cleanLateEvidence(
        fields.evidence,
      )
      const state = await states.load(scope)
      if (!state?.bindingDigest) throw runStoreError('SCOPE_INVALID', 'late event run does not exist or is unbound')
      const { goal, terminal, stopIntent } = state.record
      // A terminal or a stop makes any event of a known revision late. Otherwise, with the goal at
      // revision 2, an event of revision 1 is late, and one of revision 2 only for the reason
      // `scope-left`. Revision 3 is refused in each case, because the run has not reached it.
      const isLate = terminal ?? stopIntent ?? (goalRevision < goal.revision || reason === 'scope-left')
      if (!isLate || goalRevision > goal.revision) transition.fail('event is not provably late for this run revision')
      // Derived from the scope and the caller's `lateEventId`, so a repeated report finds its
      // earlier event in `state.events`. The same id with other content is a conflict.
      const eventId = `late-${digest('assistant-late-event-id-v1', { scope, lateEventId }).slice(0, 48)}`
      const extra = { goalRevision, reasonCode: reason, evidenceDigest: eventDigest, numericEvidence }
      const event = makeRuntimeEvent(scope, eventId, 'late-event-isolated', occurredAt, extra)
      const known = state.events.get(eventId)
      if (known && !isSame(known, event)) transition.fail('late event identity conflicts')
      // A known event writes nothing and answers from the loaded state, so the returned cursor is
      // the current one.
      const { record } = known
        ? state
        : (await states.appendMutation(state, fields.expected, 'late-event-isolated', { event }, occurredAt)).state
      return Object.freeze({
        status: 'isolated',
        cursor: record.cursor,
        ...(record.terminal && { terminal: record.terminal }),
      })
    },
  }
}
