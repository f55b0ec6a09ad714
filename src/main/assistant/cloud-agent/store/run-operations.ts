/*
 * Turns what happens to a provider run into journal records. An operation checks its input, looks
 * at the current state, and then returns that state unchanged, refuses, or appends. Two cursors
 * move through the state: events are accepted up to afterSequence, and projection follows without
 * passing it. After a cursor is written, the state that comes back is compared with what was sent.
 * A terminal stops new events, tool requests and detaches, and it is what finalization waits for;
 * finalization then moves only forward through its phases.
 */
import { isOneOf, type UnknownRecord } from '#shared/kit/values.ts'
import { createInCurrentRun, type CurrentRun } from '../records/current-run.ts'
import {
  DIGEST,
  exact,
  fail,
  FINALIZATION_PHASES,
  LOCAL_ID,
  PROVIDER_RUN_ID,
  REASON_CODE,
  RECOVERY_PHASES,
  safeId,
  sameCanonical,
  TOOL_ID,
} from '../schema/fields.ts'
import { isClarifiedEnd, isOpen } from '../schema/run-records.ts'
import type { ProcessStorePorts, ProviderProcessRunState } from '../types.ts'
import {
  cleanAcceptEventBatchInputV1,
  cleanProjectedEventBatchInputV1,
  createAcceptedEventBatchRecordsV1,
  createProjectedEventBatchRecordsV1,
  type EventBatch,
} from './event-batches.ts'

type State = ProviderProcessRunState

const RUN = ['scope', 'requestId'] as const
/**
 * With 'none' in front, a run that has not been finalized sits at index 0, and every real phase
 * counts as a step forward.
 */
const FINALIZATION_ORDER = ['none', ...FINALIZATION_PHASES] as const
const PROOF = ['disposition', 'modelCallRef', 'itemId', 'evidenceDigest'] as const

/**
 * With last at 3 only 4 passes: 3 would be a repeat and 5 would leave a gap. Unsafe integers and
 * values that are not numbers fail as well.
 */
const isNext = (sequence: unknown, last: number): sequence is number =>
  Number.isSafeInteger(sequence) && sequence === last + 1

/** The question that the model call ended with; null when none is claimed. */
function cleanProof(given: UnknownRecord): UnknownRecord | null {
  // The proof is all or nothing: one given key is enough to make the three references obligatory.
  // The disposition is passed on as it came and is judged in finalize.
  if (PROOF.every((key) => given[key] === undefined)) return null
  return {
    disposition: given.disposition,
    modelCallRef: safeId(given.modelCallRef, LOCAL_ID, 'finalization model call reference'),
    itemId: safeId(given.itemId, LOCAL_ID, 'finalization item id'),
    evidenceDigest: safeId(given.evidenceDigest, DIGEST, 'finalization evidence digest'),
  }
}

function finalize({ state, append }: CurrentRun, given: UnknownRecord): State | Promise<State> {
  const refuse = (text: string): never => fail('TRANSITION_INVALID', text)
  const { phase } = given
  if (!state.terminal || !isOneOf(phase, FINALIZATION_PHASES)) return refuse('provider finalization is not allowed')
  const proof = cleanProof(given)
  // False as well when no proof was given, which is why the next line refuses only if there is
  // one.
  const isProven = proof?.disposition === 'clarification' && isClarifiedEnd(state, phase, proof.modelCallRef as string)
  if (proof && !isProven) refuse('provider clarification finalization is not allowed')
  // Takes the phase off, so that what remains can be compared with a proof, which has no phase.
  const { phase: reached, ...stored } = state.finalization
  // Repeating a phase without a proof is accepted whatever is stored. A proof that differs from
  // the stored one, or that comes after the phase was written without one, is refused.
  if (phase === reached) {
    if (!proof || sameCanonical(stored, proof)) return state
    return refuse('provider finalization disposition is already locked')
  }
  if (FINALIZATION_ORDER.indexOf(phase) < FINALIZATION_ORDER.indexOf(reached)) {
    refuse('provider finalization cannot move backwards')
  }
  // Spreading a null proof adds no keys, so the record then holds the phase alone.
  return append('provider-process-finalization', { phase, ...proof }, given.now)
}

/** What happens to a run itself, from its binding to its end. What is repeated with the same values is not written again. */
export function createRunOperations(ports: ProcessStorePorts) {
  const inCurrentRun = createInCurrentRun(ports)

  /** An operation that writes at most one record. */
  const operation =
    <const Key extends string, const OptionalKey extends string = never>(
      label: string,
      keys: readonly Key[],
      work: (
        run: CurrentRun,
        given: Readonly<Record<Key | 'now', unknown> & Partial<Record<OptionalKey, unknown>>>,
      ) => State | Promise<State>,
      optionalKeys: readonly OptionalKey[] = [],
    ) =>
    async (input: unknown): Promise<State> => {
      // The scope, the request id and the time are required by every operation built here, besides
      // its own keys; optional keys must be named by the caller.
      const given = exact<string, string>(input, [...RUN, ...keys, 'now'], optionalKeys, label)
      // The casts vouch only for which keys exist. The values are still unknown, so each work
      // function has to check those it uses.
      return inCurrentRun(given as Record<'scope' | 'requestId', unknown>, (run) => work(run, given as never))
    }

  // Writes the whole batch with one call and trusts the result only if the returned state's cursor
  // stands on the batch's last event, by sequence and by digest.
  async function appendBatch(
    { routed }: CurrentRun,
    { entries, last }: EventBatch,
    cursorOf: (state: State) => EventBatch['last'],
    refusal: string,
  ): Promise<State> {
    const state = await ports.appendManyCurrent(routed, entries)
    const { sequence, eventDigest } = cursorOf(state)
    const isThere = sequence === last.sequence && eventDigest === last.eventDigest
    return isThere ? state : fail('TAIL_INVALID', refusal)
  }

  // Both cursors are brought to one shape, so appendBatch can compare either without knowing which
  // it has.
  const acceptedCursor = ({ afterSequence: sequence, eventDigest }: State) => ({ sequence, eventDigest })
  const projectedCursor = ({ projectedSequence, projectedDigest }: State) => ({
    sequence: projectedSequence,
    eventDigest: projectedDigest,
  })

  return {
    bindRun: operation('bind provider process run', ['providerRunId'], ({ state, append }, given) => {
      const providerRunId = safeId(given.providerRunId, PROVIDER_RUN_ID, 'provider run id')
      // Checked before the comparison of ids, so binding the same id again after the end is
      // refused, not treated as a repeat.
      if (state.terminal) fail('TERMINAL', 'provider process run is already terminal')
      if (state.providerRunId === providerRunId) return state
      // An id that is already bound is never replaced; only an unbound run gets past this line.
      if (state.providerRunId) fail('IDENTITY_CONFLICT', 'provider run id changed')
      return append('provider-process-run-bound', { providerRunId }, given.now)
    }),

    acceptEvent: operation(
      'accept provider process event',
      ['providerRunId', 'sequence', 'eventDigest', 'eventType'],
      async ({ state, append }, given) => {
        const providerRunId = safeId(given.providerRunId, PROVIDER_RUN_ID, 'provider run id')
        const { sequence, eventType, reasonCode } = given
        // A repeated event is refused here, not ignored: with afterSequence at 1, event 1 fails
        // and only event 2 can follow. The run must also be bound to the same id already.
        if (state.providerRunId !== providerRunId || !isNext(sequence, state.afterSequence) || state.terminal) {
          fail('SEQUENCE_INVALID', 'provider process event cannot advance the durable cursor')
        }
        const eventDigest = safeId(given.eventDigest, DIGEST, 'event digest')
        // The event type is not checked at this point; an unknown one is turned down when the
        // record is appended. A reason code that was not given leaves no key behind.
        const payload = {
          providerRunId,
          sequence,
          eventDigest,
          eventType,
          ...(reasonCode !== undefined && { reasonCode }),
        }
        const next = await append('provider-process-event-accepted', payload, given.now)
        // The append alone is not taken as proof: the folded state must show this very event as
        // the last one accepted.
        return next.afterSequence === sequence && next.eventDigest === eventDigest
          ? next
          : fail('TAIL_INVALID', 'provider process cursor readback differs')
      },
      ['reasonCode'],
    ),

    async acceptEventBatch(input: unknown): Promise<State> {
      const given = cleanAcceptEventBatchInputV1(input)
      return inCurrentRun(given, (run) => {
        // The records are built inside the callback because they depend on the state that is
        // current at that moment.
        const batch = createAcceptedEventBatchRecordsV1(given, run.state, run.scope)
        return appendBatch(run, batch, acceptedCursor, 'provider process event batch readback differs')
      })
    },

    recordToolRequest: operation(
      'record provider tool request',
      ['providerRunId', 'toolCallId', 'requestSequence', 'nameDigest'],
      ({ state, append }, given) => {
        if (!isOpen(state)) fail('TRANSITION_INVALID', 'provider tool request follows terminal or cancel intent')
        const { requestSequence } = given
        const tool = state.tools.find(({ toolCallId }) => toolCallId === given.toolCallId)
        // Compares the raw values with the stored request, so a known call with another place or
        // name is reported as a conflict before the formats are checked.
        if (tool && (tool.requestSequence !== requestSequence || tool.nameDigest !== given.nameDigest)) {
          fail('IDENTITY_CONFLICT', 'provider tool request changed')
        }
        const providerRunId = safeId(given.providerRunId, PROVIDER_RUN_ID, 'provider run id')
        const toolCallId = safeId(given.toolCallId, TOOL_ID, 'tool call id')
        const nameDigest = safeId(given.nameDigest, DIGEST, 'tool name digest')
        // A repeat returns only after its ids and digest have passed the checks above. A
        // requestSequence that is out of range, such as 0, is refused on append.
        if (tool) return state
        const payload = { providerRunId, toolCallId, requestSequence, nameDigest }
        return append('provider-process-tool-requested', payload, given.now)
      },
    ),

    recordProjected: operation(
      'record provider projection',
      ['providerRunId', 'sequence', 'eventDigest'],
      async ({ state, append }, given) => {
        const providerRunId = safeId(given.providerRunId, PROVIDER_RUN_ID, 'provider run id')
        const { sequence } = given
        // Projection goes one event at a time and cannot overtake acceptance: with
        // projectedSequence 2 and afterSequence 3, event 3 is due, but after it event 4 is not
        // until it has been accepted.
        const isDue = isNext(sequence, state.projectedSequence) && sequence <= state.afterSequence
        if (state.providerRunId !== providerRunId || !isDue) {
          return fail('SEQUENCE_INVALID', 'provider event cannot advance the projection cursor')
        }
        // The state holds the digest of the newest accepted event alone, so the comparison is
        // possible only when projection has caught up with it.
        if (sequence === state.afterSequence && given.eventDigest !== state.eventDigest) {
          fail('SEQUENCE_INVALID', 'provider projection digest differs from the durable event')
        }
        const eventDigest = safeId(given.eventDigest, DIGEST, 'event digest')
        const payload = { providerRunId, sequence, eventDigest }
        const next = await append('provider-process-event-projected', payload, given.now)
        return next.projectedSequence === sequence && next.projectedDigest === eventDigest
          ? next
          : fail('TAIL_INVALID', 'provider projection readback differs')
      },
    ),

    async recordProjectedBatch(input: unknown): Promise<State> {
      const given = cleanProjectedEventBatchInputV1(input)
      return inCurrentRun(given, (run) => {
        // Works like the accepted batch, but checks the projection cursor afterwards.
        const batch = createProjectedEventBatchRecordsV1(given, run.state, run.scope)
        return appendBatch(run, batch, projectedCursor, 'provider projection batch readback differs')
      })
    },

    recordDetached: operation('record provider detach', ['reasonCode', 'phase'], ({ state, append }, given) => {
      const reasonCode = safeId(given.reasonCode, REASON_CODE, 'detach reason')
      const { phase } = given
      if (state.terminal || !isOneOf(phase, RECOVERY_PHASES)) {
        fail('TRANSITION_INVALID', 'provider detach is not allowed')
      }
      // Only the detach now in the state is compared, so a change of reason or of phase writes
      // another record.
      const isSame = state.detached?.reasonCode === reasonCode && state.detached.phase === phase
      return isSame ? state : append('provider-process-detached', { reasonCode, phase }, given.now)
    }),

    recordCancelRequested: operation('record provider cancel intent', [], ({ state, append }, given) => {
      if (state.terminal) fail('TRANSITION_INVALID', 'provider cancel intent follows terminal')
      // The run has no terminal here, so if it is not open, a cancel has been requested already
      // and the repeat writes nothing.
      return isOpen(state) ? append('provider-process-cancel-requested', {}, given.now) : state
    }),

    recordFinalization: operation('record provider finalization', ['phase'], finalize, PROOF),

    /** Ends the run here, whatever the service still does with it. */
    recordTerminal: operation('record provider terminal', ['reasonCode'], ({ state, append }, given) => {
      const reasonCode = safeId(given.reasonCode, REASON_CODE, 'terminal reason')
      if (!state.terminal) return append('provider-process-local-terminal', { reasonCode }, given.now)
      // A terminal without a reason code agrees with any reason asked for here, and the stored
      // terminal stays as it is. One that ended with 'X' accepts 'X' again but refuses 'OTHER'.
      const isSame = state.terminal.reasonCode === undefined || state.terminal.reasonCode === reasonCode
      return isSame ? state : fail('TERMINAL', 'provider process terminal is already locked')
    }),
  }
}
