/*
 * Reads the event stream of an acknowledged turn and writes each new event to the session as a
 * short record with its hash. Events are checked for order on arrival, gathered by a paced writer,
 * and announced to the listener once their records are written. A progress watch covers the wait
 * and can end it when the stream goes quiet. The stream resumes after the events already held, so
 * following a turn again does not record them twice.
 */
import { sha256, utf8Length } from '#primitives'
import type { TurnAck, TurnEvent } from '#shared/assistant/model/wire-records.ts'
import { canonicalJson } from '#shared/kit/canonical-json.ts'
import type { HarnessModelTurnRequest, SessionTurn, StreamRecord } from '../../records/model/types.ts'
import { collector as collectReply } from '../../records/presentation/public-reply.ts'
import { collector as collectThoughts } from '../../records/presentation/user-thoughts.ts'
import type { ModelService } from './model-service.ts'
import { createPacedWriter } from './paced-writer.ts'
import { failPort, type ModelPortState } from './port-state.ts'
import { createModelProgressWatch } from './progress-watch.ts'

/**
 * The rest handed to the paced writer, in milliseconds, so that a burst of events need not cost
 * one write each.
 */
const WRITE_REST_MS = 100

export interface TurnEventNotice {
  readonly localTurnId: string
  readonly event: TurnEvent
}

export interface StreamedTurn {
  readonly request: HarnessModelTurnRequest
  /** As the session holds it, acknowledged. */
  readonly turn: SessionTurn & { readonly ack: TurnAck }
}

export interface TurnStreamNeeds {
  readonly state: Pick<ModelPortState, 'write'>
  readonly service: Pick<ModelService, 'events'>
  readonly notify?: (notice: TurnEventNotice) => void
  /** A look at a turn whose stream has gone quiet. */
  readonly readStatus: (localTurnId: string, signal: AbortSignal) => Promise<{ readonly phase: string }>
}

function recordOf(event: TurnEvent): StreamRecord {
  const text = canonicalJson(event)
  const terminal = event.type === 'turn_terminal' ? event : null
  return { sequence: event.sequence, terminal, bytes: utf8Length(text), sha256: sha256(text) }
}

/** Takes the events that the session does not hold yet, until the stream ends or waiting for it is of no use. */
export async function streamTurn(
  { state, service, notify, readStatus }: TurnStreamNeeds,
  { request, turn }: StreamedTurn,
  signal: AbortSignal,
  timeoutMs: number,
): Promise<void> {
  const { localTurnId, input } = request
  const replyOf = collectReply(request, turn)
  const thoughtOf = collectThoughts(request, turn)
  const watch = createModelProgressWatch({ signal, check: (checking) => readStatus(localTurnId, checking) })
  // Hashes of all events so far, where the event with sequence n sits at index n - 1. It starts as
  // a copy, so the session's own list is not changed.
  const received = [...turn.hashes]
  let unwritten: TurnEvent[] = []
  /** Whoever hears of an event finds it in the run. */
  const writer = createPacedWriter<StreamRecord>(async (records) => {
    // The list is swapped before the await, so events that arrive during the write go into the
    // next batch. If the write fails, nobody is notified of this one.
    const events = unwritten
    unwritten = []
    await state.write({ type: 'stream-events', localTurnId, records })
    for (const event of events) notify?.(Object.freeze({ localTurnId, event }))
  }, WRITE_REST_MS)

  function take(event: TurnEvent): Promise<void> | void {
    watch.touch()
    const record = recordOf(event)
    // With three hashes held, event 2 with the same hash is a repeat and is skipped. Event 4 is
    // taken, while event 5, or event 2 with other content, fails as out of order.
    if (received[record.sequence - 1] === record.sha256) return
    if (record.sequence !== received.length + 1) failPort('EVENT_ORDER')
    received.push(record.sha256)
    unwritten.push(event)
    writer.add({ ...record, ...replyOf(event), ...thoughtOf(event) })
    // What follows from the end is read from the session.
    if (record.terminal) return writer.flush()
  }

  try {
    const follow = {
      taskId: input.taskId,
      afterSequence: turn.hashes.length,
      timeoutMs,
      signal: watch.signal,
      onEvent: take,
    }
    await service.events(turn.ack.turnId, follow)
  } catch (failure) {
    // Once the watch has seen the turn's end, a broken stream no longer matters. Otherwise the
    // watch's own error goes first, since the stream failure may merely be its consequence.
    if (!watch.terminal) throw watch.error ?? failure
  } finally {
    // Runs on every way out, so events already taken are written even when the stream failed.
    await watch.close()
    await writer.flush()
  }
}
