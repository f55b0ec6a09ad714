import { sha256, utf8Length } from '#primitives'
import { canonicalJson, digest } from '#shared/kit/canonical-json.ts'
import { exactRecord, type Fail } from '#shared/kit/records.ts'
import type { TurnEvent } from '#shared/assistant/model/wire-records.ts'
import type { HarnessModelTurnRequest, ModelTurnRecord, SessionTurn, StreamRecord } from '../model/types.ts'
import type { AssistantRun, DerivedRunState } from '../runs/types.ts'

// What a model says while its turn streams. An event that is kept for the user must be the very event that was received.

export interface StreamedEvent {
  readonly turn: SessionTurn
  readonly request: HarnessModelTurnRequest
  readonly event: StreamRecord
  readonly run: AssistantRun
}

/** Fails unless `kept` is the event that the record stands for. */
export function assertReceived(
  { turn, event }: StreamedEvent,
  kept: TurnEvent,
  expected: { readonly type: TurnEvent['type']; readonly payload: readonly string[] },
  fail: Fail,
): void {
  exactRecord(kept, ['version', 'turnId', 'sequence', 'type', 'payload'], fail)
  exactRecord(kept.payload, expected.payload, fail)
  const text = canonicalJson(kept)
  const isReceived =
    kept.version === 'model-turn-v2' &&
    kept.type === expected.type &&
    kept.turnId === turn.ack?.turnId &&
    kept.sequence === event.sequence &&
    event.terminal === null &&
    event.bytes === utf8Length(text) &&
    event.sha256 === sha256(text)
  if (!isReceived) fail()
}

export const isOver = ({ stopIntent, terminal }: AssistantRun): boolean => Boolean(stopIntent ?? terminal)

/** Nothing that comes after a stop, or for a goal that has changed, reaches the user. */
export const stillCounts = ({ run, request }: StreamedEvent): boolean =>
  !isOver(run) && request.goalRevision === run.goal.revision

/** Somebody waits for the turn's answer right now. */
export const isLive = (run: AssistantRun, { completed }: ModelTurnRecord): boolean =>
  !isOver(run) && !completed && run.status !== 'waiting-recovery'

/** The same turn has the same id at every reading. */
export const turnMark = (prefix: string, domain: string, { runDigest, localTurnId }: HarnessModelTurnRequest): string =>
  `${prefix}${digest(domain, { runDigest, localTurnId }).slice(0, 32)}`

/** Where each turn began in the journal, counted from 1. */
export const turnOrdinals = ({ harness }: Pick<DerivedRunState, 'harness'>): ReadonlyMap<string, number> =>
  new Map(
    (harness?.events ?? []).flatMap(({ type, payload }, index) =>
      type === 'turn-started' ? [[payload.id, index + 1] as const] : [],
    ),
  )
