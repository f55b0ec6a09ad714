/*
 * Reads the stored checkpoint of a provider's stream and the texts a run has shown, and refuses
 * whatever does not fit together. Each failed demand carries its own reason code.
 * readVisibleStreams takes the checkpoint as an argument, so readCheckpoint has to run first.
 * Every stream is checked alone by readStream, then against its siblings, and provider streams
 * finally against the checkpoint through assertFollows.
 */
import { utf8Length } from '#primitives'
import type { RunScope } from '#shared/kit/runtime-scopes.ts'
import { hex64 } from '#shared/kit/records.ts'
import { asList } from '#shared/kit/values.ts'
import { runStoreDigest, streamContentDigest } from './run-digests.ts'
import { because, count, demand, id, oneOf, optionalFields, record, time } from './run-fields.ts'
import type { ProviderStreamCheckpoint, VisibleStream } from './types.ts'

// What a run has shown of its answer, and how far the cloud's stream had come.

const MAX_STREAMS = 6
const MAX_ANSWER_BYTES = 262_144
const MAX_REASONING_BYTES = 65_536
const MAX_OTHER_LENGTH = 16_000
const ANSWER_SOURCE = 'provider-answer'
const REASONING_SOURCES = ['provider-reasoning-content', 'provider-reasoning-summary']
const STREAM_STATUS_OF = { open: 'open', terminal: 'final', error: 'failed', canceled: 'canceled' } as const

/**
 * Together with ENDING_KEYS this is the full list of accepted keys. A new checkpoint field must be
 * added to one of them, or every checkpoint that carries it is refused.
 */
const CHECKPOINT_KEYS = [
  'protocol',
  'requestId',
  'providerRunId',
  'acceptedSequence',
  'lastEventDigest',
  'status',
  'updatedAt',
]
const ENDING_KEYS = ['finishReason', 'terminalCode', 'inputTokens', 'outputTokens']

export function readCheckpoint(value: unknown, requestId: string): ProviderStreamCheckpoint {
  const invalid = 'provider-stream-checkpoint-invalid'
  const fail = because(invalid)
  const stored = record(value, invalid)
  const hasKnownKeys = Object.keys(stored).every((key) => [...CHECKPOINT_KEYS, ...ENDING_KEYS].includes(key))
  demand(hasKnownKeys && stored.protocol === 'provider-stream-v1', invalid)
  demand(stored.requestId === requestId, 'provider-stream-checkpoint-binding-invalid')
  const status = oneOf(stored.status, ['open', 'terminal', 'error', 'canceled'] as const, fail)
  // Tokens and ending are read separately so that each keeps its own reason code. Absent fields
  // leave no key behind, which the key counts below depend on.
  const tokens = optionalFields(
    stored,
    { inputTokens: (each, refuse) => count(each, 0, refuse), outputTokens: (each, refuse) => count(each, 0, refuse) },
    because('provider-stream-usage-invalid'),
  )
  const ending = optionalFields(
    stored,
    {
      finishReason: (each, refuse) => oneOf(each, ['stop', 'length', 'tool_complete'] as const, refuse),
      terminalCode: id,
    },
    because('provider-stream-terminal-invalid'),
  )
  const hasTokens = Object.keys(tokens).length > 0
  // The status decides which ending fields may exist. An open stream has none; a terminal one
  // needs finishReason and may add token counts; an error or canceled one needs terminalCode and
  // may have neither finishReason nor tokens.
  if (status === 'open') demand(!hasTokens && Object.keys(ending).length === 0, 'provider-stream-open-invalid')
  else if (status === 'terminal') {
    demand(ending.finishReason && !ending.terminalCode, 'provider-stream-terminal-invalid')
  } else {
    demand(ending.terminalCode && !ending.finishReason && !hasTokens, 'provider-stream-terminal-invalid')
  }
  const acceptedSequence = count(stored.acceptedSequence, 1, fail)
  const providerRunId = id(stored.providerRunId, fail)
  // The sequence runs from 1 to 4096, both included.
  demand(acceptedSequence <= 4096 && providerRunId.length <= 80, invalid)
  return {
    protocol: 'provider-stream-v1',
    requestId,
    providerRunId,
    acceptedSequence,
    lastEventDigest: hex64(stored.lastEventDigest, fail),
    status,
    updatedAt: time(stored.updatedAt, fail),
    ...ending,
    ...tokens,
  }
}

/**
 * Provider texts are limited by their UTF-8 bytes, other texts by string length. A Chinese
 * character such as 猫 takes three bytes, so an answer made only of these holds at most 87,381 of
 * them.
 */
function fits(source: string, text: string): boolean {
  if (source === ANSWER_SOURCE) return utf8Length(text) <= MAX_ANSWER_BYTES
  return REASONING_SOURCES.includes(source) ? utf8Length(text) <= MAX_REASONING_BYTES : text.length <= MAX_OTHER_LENGTH
}

/**
 * Provider sources are tied to one channel, while any other source may use every channel: 'model'
 * may show progress, but 'provider-answer' may not.
 */
function suits(channel: VisibleStream['channel'], source: string): boolean {
  if (REASONING_SOURCES.includes(source)) return channel === 'reasoning'
  return source !== ANSWER_SOURCE || channel === 'answer'
}

/**
 * A stream may lag behind its checkpoint but never lead it: with the checkpoint at 7, sequences 1
 * to 7 pass and 8 fails. The statuses must correspond as well, so a checkpoint in 'error' demands
 * a 'failed' stream. The id is derived again from the run, request, provider run and source, so a
 * stream copied from another run does not match.
 */
function assertFollows(stream: VisibleStream, checkpoint: ProviderStreamCheckpoint): void {
  const { acceptedSequence, capability, requestId, scope, source, status, streamId } = stream
  const { providerRunId } = checkpoint
  const follows =
    [ANSWER_SOURCE, ...REASONING_SOURCES].includes(source) &&
    capability === 'streaming' &&
    acceptedSequence >= 1 &&
    acceptedSequence <= checkpoint.acceptedSequence &&
    status === STREAM_STATUS_OF[checkpoint.status] &&
    streamId === runStoreDigest('provider-visible-stream', [scope.runId, requestId, providerRunId, source])
  demand(follows, 'stream-binding-invalid')
}

function readStream(value: unknown, scope: RunScope, requestId: string): VisibleStream {
  const fail = because('streams-invalid')
  const stored = record(value, 'streams-invalid')
  const storedScope = record(stored.scope, 'stream-scope-mismatch')
  // Taking the keys of both scopes catches an extra key in the stored scope as well as a missing
  // one.
  const keys = new Set([...Object.keys(scope), ...Object.keys(storedScope)])
  demand(
    [...keys].every((key) => storedScope[key] === scope[key as keyof RunScope]),
    'stream-scope-mismatch',
  )
  const { text } = stored
  demand(typeof text === 'string', 'streams-invalid')
  const stream: VisibleStream = {
    streamId: id(stored.streamId, fail),
    requestId,
    scope,
    channel: oneOf(stored.channel, ['answer', 'reasoning', 'progress'] as const, fail),
    source: id(stored.source, fail),
    capability: oneOf(stored.capability, ['streaming', 'atomic-only'] as const, fail),
    status: oneOf(stored.status, ['open', 'final', 'canceled', 'failed'] as const, fail),
    acceptedSequence: count(stored.acceptedSequence, 0, fail),
    text,
    contentDigest: hex64(stored.contentDigest, fail),
    startedAt: time(stored.startedAt, fail),
    updatedAt: time(stored.updatedAt, fail),
  }
  const { acceptedSequence, capability, channel, source, status } = stream
  // Text that arrives in one piece has only two valid states: nothing accepted yet, at sequence 0,
  // or the whole text at sequence 1 with status 'final'. An atomic-only stream that is still open
  // at sequence 1 is refused.
  const isAtomic =
    capability === 'streaming' || acceptedSequence === 0 || (acceptedSequence === 1 && status === 'final')
  demand(stored.requestId === requestId && suits(channel, source) && isAtomic, 'stream-binding-invalid')
  demand(fits(source, text), 'streams-invalid')
  // Comes after the rebuild because the digest is computed from the checked fields; text changed
  // without its digest fails here.
  demand(stream.contentDigest === streamContentDigest(scope, stream), 'stream-digest-invalid')
  return stream
}

/**
 * The default lets a run without visibleStreams be passed directly and gives an empty list.
 */
export const finalAnswers = (streams: readonly VisibleStream[] = []): readonly VisibleStream[] =>
  streams.filter(({ channel, status }) => channel === 'answer' && status === 'final')

export function readVisibleStreams(
  value: unknown,
  scope: RunScope,
  requestId: string,
  checkpoint: ProviderStreamCheckpoint | undefined,
): readonly VisibleStream[] {
  demand(Array.isArray(value) && value.length <= MAX_STREAMS, 'streams-invalid')
  const streams = asList(value).map((stream) => readStream(stream, scope, requestId))
  // Duplicate ids are refused for all streams, including those that are never compared with a
  // checkpoint.
  demand(new Set(streams.map(({ streamId }) => streamId)).size === streams.length, 'stream-binding-invalid')
  demand(finalAnswers(streams).length <= 1, 'stream-final-mismatch')
  for (const stream of streams) {
    // The prefix test is wider than the known sources, so with a checkpoint an unknown 'provider-'
    // source reaches assertFollows and is refused there. Without a checkpoint, provider streams
    // get only the checks above.
    if (checkpoint && stream.source.startsWith('provider-')) assertFollows(stream, checkpoint)
  }
  return streams
}
