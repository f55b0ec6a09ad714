/*
 * Turns a turn's terminal stream event into a frozen snapshot and checks both kinds of evidence
 * when they are read back. A fresh event enters through fromEvent, which also ties it to the
 * acknowledgement; stored evidence enters through cleanTerminalEvidence. Both paths meet in
 * snapshotOf, so a stored snapshot has to pass the same checks as a new one.
 */
import { modelCodec } from '#shared/assistant/model/model-codec.ts'
import type { TurnAck, TurnInput, TurnStatus } from '#shared/assistant/model/wire-records.ts'
import { canonicalJson } from '#shared/kit/canonical-json.ts'
import { codedError } from '#shared/kit/errors.ts'
import { freeze } from '#shared/kit/plain-json.ts'
import { asRecord } from '#shared/kit/values.ts'
import type { HarnessModelTurnRequest, TerminalEvidence, TerminalSnapshot } from './types.ts'

// A turn's end is proved by its status, or by the terminal event that its own stream delivered.

type TurnTerms = Pick<HarnessModelTurnRequest, 'capability' | 'input'>

export const TERMINAL_SNAPSHOT_PROTOCOL = 'main-model-terminal-snapshot-v2'

/**
 * The satisfies clause lets only names stand here that a status and a snapshot both have. The
 * protocol is left out because it differs between the two forms even when they tell of the same
 * end.
 */
const TERMINAL_FACTS = [
  'taskId',
  'turnId',
  'clientTurnId',
  'turnIndex',
  'phase',
  'state',
  'terminalSequence',
  'completionDigest',
  'code',
] as const satisfies readonly (keyof TurnStatus & keyof TerminalSnapshot)[]

function fail(): never {
  throw codedError('HARNESS_MODEL_TERMINAL_UNCONFIRMED')
}

export const isTerminalSnapshot = (evidence: TerminalEvidence): evidence is TerminalSnapshot =>
  evidence.protocol === TERMINAL_SNAPSHOT_PROTOCOL

function snapshotOf(event: unknown, { capability, input }: TurnTerms): TerminalSnapshot {
  const codec = modelCodec(capability)
  // Without an admission, or with status-get-v1, the call fails before the event is even looked
  // at.
  if (!codec.isV2 || codec.capability.admission?.fundingObservation !== 'terminal-snapshot-v1') return fail()
  const { taskId, clientTurnId, turnIndex }: TurnInput = codec.cleanTurnInput(input)
  const terminal = codec.cleanTurnEvent(event, taskId)
  if (terminal.type !== 'turn_terminal') return fail()
  const { state, completionDigest, code } = terminal.payload
  return freeze<TerminalSnapshot>({
    protocol: TERMINAL_SNAPSHOT_PROTOCOL,
    taskId,
    turnId: terminal.turnId,
    clientTurnId,
    turnIndex,
    phase: 'terminal',
    state,
    terminalSequence: terminal.sequence,
    completionDigest,
    code,
    event: terminal,
  })
}

/** Whether this turn's terminal event stands for a status read. */
export const observesByStream = ({ capability }: Pick<TurnTerms, 'capability'>): boolean =>
  capability.admission?.fundingObservation === 'terminal-snapshot-v1'

export function fromEvent(event: unknown, terms: TurnTerms, ack: TurnAck): TerminalSnapshot {
  modelCodec(terms.capability).assertSameTurnIdentity(ack, terms.input)
  const snapshot = snapshotOf(event, terms)
  // snapshotOf takes turnId from the event itself, so this comparison with the acknowledged id is
  // what ties the event to this turn.
  return snapshot.turnId === ack.turnId ? snapshot : fail()
}

/** A stored snapshot is rebuilt from its own event and must come out the same. */
export function cleanTerminalEvidence(value: unknown, terms: TurnTerms): TerminalEvidence {
  const { protocol, event } = asRecord(value)
  if (protocol !== TERMINAL_SNAPSHOT_PROTOCOL) return modelCodec(terms.capability).cleanTurnStatus(value)
  const snapshot = snapshotOf(event, terms)
  // Comparing canonical text catches extra keys as well as altered facts: a stored
  // terminalSequence of 5 beside an event of sequence 4 is rebuilt as 4 and refused.
  return canonicalJson(snapshot) === canonicalJson(value) ? snapshot : fail()
}

export const sameTerminal = (a: TerminalEvidence, b: TerminalEvidence): boolean =>
  TERMINAL_FACTS.every((fact) => a[fact] === b[fact])
