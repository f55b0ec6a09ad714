/*
 * Maps the kinds of a run's own journal records to functions that check a record against the state
 * so far and then change that state in place. The fold calls them in journal order, so the state a
 * function sees is the sum of the records before it. The prepared record has to come first because
 * the others are matched against the identity it sets. After a terminal is set, just projection
 * and finalization records still fit. Records that do not fit end in a TAIL_INVALID fault,
 * directly or through the fold.
 */
import { exactRecord, oneOf, orNull, safeInteger, type Fail } from '#shared/kit/records.ts'
import { scopeDigest, type RunScope } from '#shared/kit/runtime-scopes.ts'
import { isOneOf, type UnknownRecord } from '#shared/kit/values.ts'
import type { JournalRecord } from '#main/platform/files/journal-records.ts'
import type { FoldState } from '../types.ts'
import {
  DIGEST,
  FINALIZATION_PHASES,
  fail,
  isTerminalEvent,
  LOCAL_ID,
  PROVIDER_RUN_ID,
  REASON_CODE,
  RECOVERY_PHASES,
  safeId,
  STREAM_EVENT_TYPES,
} from './fields.ts'
import { cleanIdentity, cleanInputAdmissionSnapshot } from './identity.ts'

// How each record of a run itself changes the run's state. Each is refused where its writer would not have written it.

/** A record that its state cannot have led to. */
export const misfit: Fail = (reason = 'provider process record does not fit its journal') =>
  fail('TAIL_INVALID', reason)

/**
 * Returns nothing and does not narrow types, so code that needs a narrowed value after it still
 * has to assert it.
 */
export const assertFits = (isFitting: boolean): void => {
  if (!isFitting) misfit()
}

/**
 * Changes the state in place and may throw after part of the change is made, so a state must be
 * dropped once an apply has failed.
 */
export type Apply = (state: FoldState, record: JournalRecord, scope: RunScope) => void

/**
 * Opens the payload of records that follow the prepared one. It refuses unlisted keys, a journal
 * without an identity yet, and a request id other than that of the run.
 */
export function payloadOf<const Key extends string, const OptionalKey extends string = never>(
  state: FoldState,
  record: JournalRecord,
  keys: readonly Key[],
  optionalKeys: readonly OptionalKey[] = [],
) {
  const payload = exactRecord(record.payload, ['requestId', ...keys], misfit, optionalKeys)
  assertFits(state.identity !== null && (payload as UnknownRecord).requestId === state.identity.requestId)
  return payload as Readonly<Record<Key | 'requestId', unknown> & Partial<Record<OptionalKey, unknown>>>
}

/**
 * Open means neither ended nor asked to cancel. A confirmed cancel counts as not open too.
 */
export const isOpen = (state: Pick<FoldState, 'terminal' | 'cancelIntent'>): boolean =>
  state.terminal === null && state.cancelIntent.state === 'none'
/**
 * One of the three signs is enough. A start attempt counts even before the service has given a run
 * id, because the request may already have left by then.
 */
const hasStarted = (state: FoldState): boolean =>
  state.providerRunId !== '' || state.startAttempts > 0 || state.terminal !== null

/**
 * A phase outside the list has index -1 and so ranks below the listed ones, which lets a run that
 * has no finalization yet enter at one of them.
 */
const finalizationRank = (phase: string): number => FINALIZATION_PHASES.indexOf(phase as never)

/**
 * Without a reason the member is left out altogether and not set to undefined.
 */
function endWith(state: FoldState, type: NonNullable<FoldState['terminal']>['type'], reasonCode: unknown): void {
  const reason = reasonCode === undefined ? {} : { reasonCode: safeId(reasonCode, REASON_CODE, 'terminal reason') }
  state.terminal = Object.freeze({ type, ...reason })
  state.phase = 'ended'
}

export const RUN_RECORDS: Readonly<Record<string, Apply>> = {
  'provider-process-prepared'(state, record, scope) {
    // Does not use the shared payload check, since that needs the identity which this record is
    // about to set.
    const identity = cleanIdentity(exactRecord(record.payload, ['identity'], misfit).identity)
    // Allows one identity for a journal, as its very first record, and just for the scope whose
    // journal is being read.
    assertFits(state.identity === null && record.sequence === 1 && scopeDigest(identity.scope) === scopeDigest(scope))
    state.identity = identity
    state.phase = 'prepared'
  },
  'provider-process-request-frozen'(state, record) {
    const payload = payloadOf(state, record, ['requestBodyDigest'])
    // The digest can be frozen once, and before a start is attempted. Later on it could no longer
    // vouch for what was sent.
    assertFits(state.inputAdmission === null && !hasStarted(state))
    const requestBodyDigest = safeId(payload.requestBodyDigest, DIGEST, 'provider request body digest')
    state.inputAdmission = Object.freeze({ requestBodyDigest })
  },
  'provider-process-input-admission'(state, record) {
    const snapshot = cleanInputAdmissionSnapshot(payloadOf(state, record, ['snapshot']).snapshot)
    const frozen = state.inputAdmission
    // The snapshot needs a frozen request with the same digest, must be the first one, and must
    // come before the start. An answer about another body would say nothing about this one.
    if (!frozen || frozen.snapshot || frozen.requestBodyDigest !== snapshot.requestDigest || hasStarted(state)) misfit()
    state.inputAdmission = Object.freeze({ ...frozen!, snapshot: snapshot as unknown as UnknownRecord })
  },
  'provider-process-attempt'(state, record) {
    const kind = oneOf(payloadOf(state, record, ['kind']).kind, ['start', 'resume'], misfit)
    assertFits(state.terminal === null)
    // The checked kind selects the counter, startAttempts or resumeAttempts, so the two words must
    // match the field names of the state.
    state[`${kind}Attempts`] += 1
    state.phase = 'connecting'
  },
  'provider-process-run-bound'(state, record) {
    const { providerRunId } = payloadOf(state, record, ['providerRunId'])
    // A run id is bound once. A resumed run goes on under the id it has, so a second binding is
    // refused even with the same id.
    assertFits(state.terminal === null && state.providerRunId === '')
    state.providerRunId = safeId(providerRunId, PROVIDER_RUN_ID, 'provider run id')
    state.phase = 'streaming'
  },
  'provider-process-event-accepted'(state, record) {
    const keys = ['providerRunId', 'sequence', 'eventDigest', 'eventType'] as const
    const { providerRunId, sequence, eventDigest, eventType, reasonCode } = payloadOf(state, record, keys, [
      'reasonCode',
    ])
    assertFits(state.terminal === null && state.providerRunId !== '' && providerRunId === state.providerRunId)
    // Sequences have no gaps and no repeats: after event 4 just 5 fits, and both 4 and 6 are
    // refused.
    assertFits(sequence === state.afterSequence + 1)
    const type = oneOf(eventType, STREAM_EVENT_TYPES, misfit)
    state.eventDigest = safeId(eventDigest, DIGEST, 'event digest')
    state.afterSequence = sequence as number
    // The reason is checked for event types that do not end the run as well, though it is kept
    // just for those that do.
    if (reasonCode !== undefined) safeId(reasonCode, REASON_CODE, 'terminal reason')
    if (!isTerminalEvent(type)) {
      state.phase = 'streaming'
      return
    }
    endWith(state, type, reasonCode)
    // A cancel event confirms a cancel that was asked for. Without a request it still ends the
    // run, but the intent stays as it was.
    const wasCancelled = type === 'cancel' && state.cancelIntent.state === 'requested'
    if (wasCancelled) state.cancelIntent = Object.freeze({ state: 'confirmed' })
  },
  'provider-process-event-projected'(state, record) {
    const { providerRunId, sequence, eventDigest } = payloadOf(state, record, [
      'providerRunId',
      'sequence',
      'eventDigest',
    ])
    // Projection follows acceptance in steps of one and cannot overtake it. With 5 events accepted
    // and 3 projected, the next must be 4, then 5.
    const next = safeInteger(sequence, { max: state.afterSequence }, misfit)
    assertFits(providerRunId === state.providerRunId && next === state.projectedSequence + 1)
    // The state keeps the digest of the latest accepted event alone, so the comparison is possible
    // just when the projection catches up with it.
    assertFits(next < state.afterSequence || eventDigest === state.eventDigest)
    state.projectedSequence = next
    state.projectedDigest = safeId(eventDigest, DIGEST, 'event digest')
  },
  'provider-process-detached'(state, record) {
    const payload = payloadOf(state, record, ['reasonCode', 'phase'])
    assertFits(state.terminal === null)
    // The phase is one of the recovery phases and becomes the phase of the run too, so the state
    // tells what the run is waiting for.
    const phase = oneOf(payload.phase, RECOVERY_PHASES, misfit)
    state.detached = Object.freeze({ reasonCode: safeId(payload.reasonCode, REASON_CODE, 'detach reason'), phase })
    state.phase = phase
  },
  'provider-process-cancel-requested'(state, record) {
    payloadOf(state, record, [])
    // A second request, or one after the end, does not fit. The run stays unended here: a later
    // terminal event or a local terminal closes it.
    assertFits(isOpen(state))
    state.cancelIntent = Object.freeze({ state: 'requested' })
  },
  'provider-process-local-terminal'(state, record) {
    const { reasonCode } = payloadOf(state, record, ['reasonCode'])
    // A local end has to say why, while the reason of a terminal event from the stream is
    // optional.
    assertFits(state.terminal === null && reasonCode !== undefined)
    endWith(state, 'local', reasonCode)
  },
  'provider-process-finalization'(state, record) {
    const proofKeys = ['disposition', 'modelCallRef', 'itemId', 'evidenceDigest'] as const
    const payload = payloadOf(state, record, ['phase'], proofKeys)
    const phase = oneOf(payload.phase, FINALIZATION_PHASES, misfit)
    // Finalization begins after the end and moves forward. From projecting, rank 1, it may jump to
    // finalized, rank 3, but not repeat itself or go back to rank 0.
    assertFits(state.terminal !== null && finalizationRank(phase) > finalizationRank(state.finalization.phase))
    // One proof field is enough to require the whole proof; a record with none of them just sets
    // the phase.
    if (!proofKeys.some((key) => payload[key] !== undefined)) {
      state.finalization = Object.freeze({ phase })
      return
    }
    // A proof that cannot be cleaned is reported as a record that does not fit its journal, not
    // with the fault of the cleaner.
    const proof = orNull(() => cleanClarificationProof(payload)) ?? misfit()
    assertFits(isClarifiedEnd(state, phase, proof.modelCallRef))
    state.finalization = Object.freeze({ phase, ...proof })
  },
}

/**
 * The ids and the digest are checked before the disposition, so a malformed field gives INVALID,
 * and a well-formed proof of another disposition gives TRANSITION_INVALID. Fields beyond these
 * four are not carried over.
 */
export function cleanClarificationProof(given: UnknownRecord) {
  const modelCallRef = safeId(given.modelCallRef, LOCAL_ID, 'finalization model call reference')
  const itemId = safeId(given.itemId, LOCAL_ID, 'finalization item id')
  const evidenceDigest = safeId(given.evidenceDigest, DIGEST, 'finalization evidence digest')
  const isClarification = given.disposition === 'clarification'
  if (!isClarification) fail('TRANSITION_INVALID', 'provider clarification finalization is not allowed')
  return { disposition: 'clarification' as const, modelCallRef, itemId, evidenceDigest }
}

/** A question ends the model call that asked it, and nothing else does. */
export const isClarifiedEnd = (
  { identity, terminal }: Pick<FoldState, 'identity' | 'terminal'>,
  phase: unknown,
  modelCallRef: string,
): boolean => phase === 'finalized' && terminal?.type === 'terminal' && modelCallRef === identity?.modelCallRef

export const isRecoveryPhase = (phase: unknown) => isOneOf(phase, RECOVERY_PHASES)
