/*
 * Applies one event to one turn and returns the turn together with the session, since an answer
 * about a turn can also change what is known of funding. The usual path is admission, dispatch,
 * acknowledgement, then stream records and statuses until an end is seen. A rejection before
 * dispatch closes that path. Each step checks the event against what the turn already holds and
 * throws on a conflict; nothing is changed in place, so a refused event leaves no trace. The
 * caller supplies the saved request, the clock value and the check that work may still begin.
 */
import { sha256, utf8Length } from '#primitives'
import type { TerminalEvent, TurnAdmission } from '#shared/assistant/model/wire-records.ts'
import { canonicalJson } from '#shared/kit/canonical-json.ts'
import { exactRecord, hex64, safeInteger } from '#shared/kit/records.ts'
import { applyTurnRefusal } from '../policy/billing-refusal.ts'
import { assertApproved } from '../policy/turn-approval.ts'
import { apply as applyReply } from '../presentation/public-reply.ts'
import { apply as applyThought } from '../presentation/user-thoughts.ts'
import type { AssistantRun } from '../runs/types.ts'
import { codecOf } from './codecs.ts'
import { demand, failSession, grantFor, invalid, observeSessionFunding } from './session-facts.ts'
import { fromEvent, isTerminalSnapshot, observesByStream, sameTerminal } from './terminal-evidence.ts'
import type {
  HarnessModelSession,
  HarnessModelTurnRequest,
  ModelSessionEvent,
  SessionTurn,
  StreamRecord,
  TerminalEvidence,
} from './types.ts'

// The part of the session that is one turn's own.

export interface TurnContext {
  readonly request: HarnessModelTurnRequest
  readonly run: AssistantRun
  readonly assertActive: () => void
  readonly now: number
}

/**
 * These fields may be missing from a stream record; the four named in receiveEvent may not.
 */
const SHOWN_FIELDS = ['publicReplyEvent', 'publicReplyTruncated', 'thoughtEvent', 'thoughtOmitted'] as const

export type TurnEventType =
  | 'turn-admission'
  | 'turn-preflight-rejected'
  | 'turn-admission-refused'
  | 'turn-funding-blocked'
  | 'turn-billing-protocol-rejected'
  | 'turn-dispatched'
  | 'turn-start-wallet-rejected'
  | 'turn-ack'
  | 'turn-status'
  | 'stream-events'

export type SessionTurnEvent = ModelSessionEvent<TurnEventType>

/** The session may learn something too: each answer of the service says how its task is paid. */
interface Step {
  readonly session: HarnessModelSession
  readonly turn: SessionTurn
}

/**
 * A turn that was sent or refused takes no further admission or refusal, so these outcomes exclude
 * each other.
 */
const isUnsent = ({ dispatched, rejection, billingPolicyRejection }: SessionTurn): boolean =>
  !dispatched && !rejection && !billingPolicyRejection

/**
 * Admissions come in two shapes: one carries a decision, the other only says whether the input
 * fits.
 */
const isAdmissible = (admission: TurnAdmission): boolean =>
  'decision' in admission ? admission.decision === 'admissible' : admission.fits

/**
 * Recorded before the answer to a start is known, this claim can succeed once per turn: a second
 * one finds dispatched already true and is refused. It needs an authorized task, a task status
 * already observed and a held admission.
 */
function claimDispatch({ session, turn }: Step, { request, assertActive, now }: TurnContext): SessionTurn {
  assertActive()
  const { authorization, taskStatus, funding } = session
  const { capability, input } = request
  if (!authorization || !taskStatus || !turn.admission || !isUnsent(turn)) return failSession('CONFLICT')
  const codec = codecOf(capability)
  // An admission held from earlier may no longer serve, so it is checked against the present time
  // and input, then its quote against the budget, then the approval. All three must pass before
  // the turn counts as sent.
  codec.assertAdmissionConsumable(turn.admission, input, now)
  codec.assertTurnBudget(taskStatus, grantFor(session), turn.admission.turnAdmission!.quote, now, funding ?? null)
  assertApproved(session, turn, request, now)
  return { ...turn, dispatched: true }
}

/** What was seen of a turn's end stays as it was seen, and a late answer never undoes it. */
function observeStatus(step: Step, value: unknown, { request }: TurnContext): Step {
  const { turn } = step
  const codec = codecOf(request.capability)
  const status = codec.cleanTurnStatus(value)
  // A status that arrives before the acknowledgement has no turn id to match and is refused.
  demand(turn.ack?.turnId === status.turnId)
  codec.assertSameTurnIdentity(turn.ack!, request.input)
  const { session, isNews } = observeSessionFunding(step.session, 'turn-status', status)
  const held = turn.status
  // An answer that is not news is dropped only if a status is held; with none held, even an old
  // one is kept as the first.
  if (held && !isNews) return step
  // After an end was seen, a newer status must tell of the same end or the event is refused. An
  // end taken from the stream is compared as a snapshot, one taken from a status by its terminal
  // facts.
  if (held?.phase === 'terminal') {
    const agrees = isTerminalSnapshot(held)
      ? sameTerminal(held, status)
      : canonicalJson(codec.terminalFacts(held)) === canonicalJson(codec.terminalFacts(status))
    demand(agrees)
  }
  return { session, turn: { ...turn, status } }
}

function observeEnd(step: Step, value: TerminalEvent, { request }: TurnContext): Step {
  const { turn } = step
  const event = codecOf(request.capability).cleanTurnEvent(value, request.input.taskId)
  if (event.type !== 'turn_terminal' || !turn.ack || event.turnId !== turn.ack.turnId) return failSession('CONFLICT')
  const ended = { ...turn, terminal: event }
  // Where the request is not observed by its stream, the end is noted but the status is left for a
  // later turn-status event to supply.
  if (!observesByStream(request)) return { ...step, turn: ended }
  const snapshot = fromEvent(event, request, turn.ack)
  // A status may have reported the end before the stream did. It then stays in place, and the
  // stream's account has only to agree with it.
  const held: TerminalEvidence | undefined = turn.status?.phase === 'terminal' ? turn.status : undefined
  demand(!held || sameTerminal(held, snapshot))
  // Whether the funding part is news does not matter here: the end of the turn is recorded either
  // way.
  const { session } = observeSessionFunding(step.session, 'terminal-snapshot', event.payload.fundingObservation)
  return { session, turn: { ...ended, status: held ?? snapshot } }
}

/** What of an event the user sees, on the turn itself. */
function showEvent(turn: SessionTurn, event: StreamRecord, { request, run }: TurnContext): SessionTurn {
  // The thought is applied to the turn that the reply returned, so both changes survive.
  const replied = applyReply({ turn, request, event, run })
  return applyThought({ turn: replied, request, event, run })
}

function receiveEvent(step: Step, value: StreamRecord, context: TurnContext): Step {
  const { turn } = step
  const received = exactRecord(value, ['sequence', 'terminal', 'bytes', 'sha256'], invalid, SHOWN_FIELDS)
  const { sequence, terminal, bytes, sha256: hash } = received as unknown as StreamRecord
  safeInteger(bytes, { min: 1 }, invalid)
  hex64(hash, invalid)
  // Sequences count from 1 without gaps or repeats: with three hashes held, only sequence 4 is
  // taken. Nothing follows a terminal record, not even within the same batch.
  demand(turn.ack && !turn.terminal && sequence === turn.hashes.length + 1)
  const taken = { ...step, turn: showEvent({ ...turn, hashes: [...turn.hashes, hash], sequence }, value, context) }
  // Only a terminal record carries its event; for the others the size and hash are kept as given,
  // with no text here to check them against.
  if (terminal === null) return taken
  const text = canonicalJson(terminal)
  // The canonical text of the event must give the very byte count and hash that the record states,
  // which ties the end to its place in the stream.
  demand(terminal.sequence === sequence && utf8Length(text) === bytes && sha256(text) === hash)
  return observeEnd(taken, terminal, context)
}

export function applySessionTurn(step: Step, event: SessionTurnEvent, context: TurnContext): Step {
  const { session, turn } = step
  const { request } = context
  const { capability, input } = request
  const codec = codecOf(capability)
  const next = (changes: Partial<SessionTurn>): Step => ({ session, turn: { ...turn, ...changes } })
  switch (event.type) {
    case 'turn-admission': {
      const admission = codec.cleanTurnAdmissionResponse(event.admission)
      demand(isUnsent(turn) && isAdmissible(admission))
      return next({ admission })
    }
    case 'turn-preflight-rejected': {
      const { requestDigest, httpStatus } = event
      const takesMedia = input.inputMediaProtocol !== undefined
      const error = codec.cleanModelInputError(event.error, httpStatus, takesMedia)
      demand(isUnsent(turn) && requestDigest === request.requestDigest)
      return next({ rejection: { error, httpStatus, requestDigest } })
    }
    case 'turn-admission-refused': {
      const admission = codec.cleanTurnAdmissionResponse(event.admission)
      // This is the mirror of turn-admission: an admissible answer is refused here, so a turn
      // cannot be rejected with a favourable one.
      demand(isUnsent(turn) && !isAdmissible(admission))
      return next({ rejection: { admission } })
    }
    case 'turn-funding-blocked':
      demand(isUnsent(turn))
      return next({ rejection: { fundingBlocked: true } })
    case 'turn-billing-protocol-rejected':
      return { session, turn: applyTurnRefusal(session, turn, input, event) }
    case 'turn-dispatched':
      return { session, turn: claimDispatch(step, context) }
    case 'turn-start-wallet-rejected': {
      const { httpStatus } = event
      const error = codec.cleanErrorEnvelope(event.error, httpStatus)
      const isRefused = codec.isWalletTask && httpStatus === 409 && error.code === 'MODEL_WALLET_INSUFFICIENT'
      // This refusal answers the start itself, so the turn is already dispatched and stays so. The
      // rejection then bars a later acknowledgement.
      demand(isRefused && turn.dispatched && !turn.ack && !turn.rejection)
      return next({ rejection: { error, httpStatus, startRejected: true } })
    }
    case 'turn-ack': {
      const ack = codec.cleanTurnAck(event.ack)
      codec.assertSameTurnIdentity(ack, input)
      // The same acknowledgement may come again after a repeated request; one with another turn id
      // is a conflict.
      demand(turn.dispatched && !turn.rejection && (!turn.ack || turn.ack.turnId === ack.turnId))
      return next({ ack })
    }
    case 'turn-status':
      return observeStatus(step, event.status, context)
    case 'stream-events':
      demand(Array.isArray(event.records) && event.records.length > 0, 'INVALID')
      // Each record is checked against the turn as the one before left it: with two hashes held, a
      // batch must run 3, 4, 5. One bad record throws and loses the whole batch.
      return event.records.reduce((reached, record) => receiveEvent(reached, record, context), step)
  }
}
