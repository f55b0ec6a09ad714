/*
 * Keeps the progress of one run as an immutable snapshot that is replaced with each accepted
 * event, next to the serialized bytes of the events so far. `accept` checks an event against both
 * and then moves them on together; `restore` takes both back to an earlier snapshot. An end set by
 * the client itself is held separately, so that it survives such a step back. The run id must be
 * bound before the first event, since an event of any other run is refused.
 */
import {
  createProviderStreamV1Event,
  PROVIDER_RUN_ID_PATTERN,
  providerProcessEventMatchesCapabilityV1,
} from '#shared/assistant/provider/stream-events.ts'
import { serializeProviderStreamV1SseEvent } from '#shared/assistant/provider/stream-frames.ts'
import {
  PROVIDER_STREAM_V1_LIMITS as LIMITS,
  type ProviderStreamV1Event,
} from '#shared/assistant/provider/stream-types.ts'
import { exactRecord, list, literal, matching } from '#shared/kit/records.ts'
import type { CloudProcessStreamCapability } from '#shared/models/cloud/assistant-context.ts'
import { CONFIG_INVALID, failClient, type PublicInputLimit, refuseClient } from './client-error.ts'

// What one client has taken of its run's events: each once, and in their order.

const INPUT_LIMIT = 'PROVIDER_STREAM_INPUT_TOKEN_LIMIT_EXCEEDED'

export interface StreamTerminal {
  readonly status: 'completed' | 'failed' | 'cancelled'
  /** A code; empty for a run that has completed. */
  readonly reason: string
}

/**
 * Snapshots are never changed in place, so a caller can hold on to one and pass it to `restore`
 * later.
 */
interface Progress {
  readonly lastSequence: number
  readonly replayBytes: number
  readonly reasoningBytes: number
  readonly answerBytes: number
  /** Their arguments are whole, and the service has not taken a result yet. */
  readonly readyToolCalls: ReadonlySet<string>
  readonly publicFailure: PublicInputLimit | null
  readonly terminal: StreamTerminal | null
}

const START: Progress = {
  lastSequence: 0,
  replayBytes: 0,
  reasoningBytes: 0,
  answerBytes: 0,
  readyToolCalls: new Set(),
  publicFailure: null,
  terminal: null,
}

function withText(progress: Progress, event: ProviderStreamV1Event): Pick<Progress, 'reasoningBytes' | 'answerBytes'> {
  // Counted in UTF-8 bytes and not in characters: `画` adds 3. A total equal to the limit still
  // fits.
  let { reasoningBytes, answerBytes } = progress
  if (event.type === 'reasoning_delta') reasoningBytes += Buffer.byteLength(event.payload.text)
  if (event.type === 'answer_delta') answerBytes += Buffer.byteLength(event.payload.text)
  const fits = reasoningBytes <= LIMITS.reasoningBytesPerTurn && answerBytes <= LIMITS.answerBytesPerTurn
  return fits ? { reasoningBytes, answerBytes } : failClient('PROVIDER_STREAM_LIMIT_EXCEEDED')
}

function withToolCall(ready: ReadonlySet<string>, event: ProviderStreamV1Event): ReadonlySet<string> {
  if (event.type !== 'tool') return ready
  const { phase, toolCallId } = event.payload
  // Copied, because the old set belongs to an earlier snapshot that may be restored.
  const next = new Set(ready)
  // Other phases leave the set as it is. A rejected result removes the call just as an accepted
  // one does.
  if (phase === 'call_ready') next.add(toolCallId)
  else if (phase === 'result_accepted' || phase === 'result_rejected') next.delete(toolCallId)
  return next
}

function endOf(event: ProviderStreamV1Event, isContinuation: boolean): Partial<Progress> {
  if (event.type === 'terminal') return { terminal: { status: 'completed', reason: '' } }
  if (event.type === 'cancel') return { terminal: { status: 'cancelled', reason: event.payload.code } }
  if (event.type !== 'error') return {}
  const { code } = event.payload
  const stage = isContinuation ? 'tool-continuation' : 'start'
  // Only the token limit gets public details; for other errors the code in `reason` is all there
  // is.
  const publicFailure = code === INPUT_LIMIT ? Object.freeze({ code, retryable: false, stage } as const) : null
  return { terminal: { status: 'failed', reason: code }, publicFailure }
}

export interface StreamState {
  readonly runId: () => string
  /** Once bound it never changes. */
  readonly bind: (runId: string) => void
  readonly progress: () => Progress
  /** Ends the client itself, unless the run has ended by then. */
  readonly end: (terminal: StreamTerminal, publicFailure?: PublicInputLimit) => void
  /** The event's size when it is new, or 0 for one that is not taken. What fails changes nothing. */
  readonly accept: (event: ProviderStreamV1Event, isContinuation?: boolean) => number
  /** Takes back every event that came after `progress`. */
  readonly restore: (progress: Progress) => void
}

export function createStreamState(capability: CloudProcessStreamCapability): StreamState {
  /** The bytes of every event, from sequence 1 on. */
  const replay: Uint8Array[] = []
  let progress = START
  let boundRunId = ''
  // Stays undefined until `end` takes effect; spreading undefined in `restore` then adds nothing.
  let ownEnd: Pick<Progress, 'terminal' | 'publicFailure'> | undefined

  function isReplayed(sequence: number, bytes: Uint8Array): boolean {
    if (sequence > progress.lastSequence) return false
    // Sequence 1 lies at index 0. With `lastSequence` 3, an event 2 is compared with `replay[1]`:
    // equal bytes make it a harmless repeat, anything else a conflict.
    const isSame = Buffer.compare(replay[sequence - 1]!, bytes) === 0
    return isSame || failClient('PROVIDER_STREAM_SEQUENCE_CONFLICT')
  }

  return Object.freeze<StreamState>({
    runId: () => boundRunId,
    bind: (runId) => void (boundRunId = runId),
    progress: () => progress,
    end(terminal, publicFailure) {
      // The first end stands, whether it came from the service or from the client.
      if (progress.terminal) return
      ownEnd = { terminal, publicFailure: publicFailure ?? null }
      progress = { ...progress, ...ownEnd }
    },
    accept(event, isContinuation = false) {
      // Comes before every check, so whatever arrives after the end is dropped without an error,
      // even from another run.
      if (progress.terminal) return 0
      if (event.runId !== boundRunId) failClient('PROVIDER_STREAM_RUN_MISMATCH')
      if (!providerProcessEventMatchesCapabilityV1(event, capability)) {
        failClient('PROVIDER_STREAM_CAPABILITY_MISMATCH')
      }
      const bytes = serializeProviderStreamV1SseEvent(event)
      const { sequence } = event
      if (isReplayed(sequence, bytes)) return 0
      // Lower numbers were dealt with as replays, so this catches only jumps ahead, such as 3
      // after 1.
      if (sequence !== progress.lastSequence + 1) failClient('PROVIDER_STREAM_SEQUENCE_GAP')
      const text = withText(progress, event)
      const replayBytes = progress.replayBytes + bytes.length
      if (sequence > LIMITS.eventsPerRun || replayBytes > LIMITS.publicReplayBytes) {
        failClient('PROVIDER_STREAM_REPLAY_LIMIT')
      }
      // Every check that can fail lies above this line. Adding one below it could leave `replay`
      // longer than `lastSequence`, and later replays would be compared with the wrong bytes.
      replay.push(bytes)
      const readyToolCalls = withToolCall(progress.readyToolCalls, event)
      progress = {
        ...progress,
        ...text,
        lastSequence: sequence,
        replayBytes,
        readyToolCalls,
        ...endOf(event, isContinuation),
      }
      return bytes.length
    },
    restore(before) {
      // An end that came from the service is taken back with its event, but the client's own end
      // is put on again.
      progress = { ...before, ...ownEnd }
      // Keeps one entry for each sequence up to `lastSequence`, which the index in `isReplayed`
      // depends on.
      replay.length = before.lastSequence
    },
  })
}

/** Goes on from what was recorded of a run. */
export function recoverStreamState(capability: CloudProcessStreamCapability, recovery: unknown): StreamState {
  const fail = refuseClient(CONFIG_INVALID)
  const { runId, events } = exactRecord(recovery, ['events', 'runId'], fail)
  const state = createStreamState(capability)
  state.bind(matching(runId, PROVIDER_RUN_ID_PATTERN, fail))
  try {
    list(
      events,
      {},
      (event, index) => {
        const { terminal } = state.progress()
        // `accept` would drop an event after the end silently; a record that holds one has to be
        // refused.
        literal(terminal, null, fail)
        const recorded = createProviderStreamV1Event(event)
        // A repeated event would also pass `accept` as a replay. Here the entry at index 1 must
        // have sequence 2, so `[1, 1]` fails as `[1, 3]` does.
        literal(recorded.sequence, index + 1, fail)
        state.accept(recorded)
      },
      fail,
    )
  } catch (cause) {
    // Whatever was wrong with an event, the caller sees one configuration error, with the original
    // failure as its cause.
    failClient(CONFIG_INVALID, { cause })
  }
  return state
}
