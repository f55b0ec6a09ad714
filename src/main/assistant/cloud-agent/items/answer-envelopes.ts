/*
 * Checks the envelopes in which a model's answer and its reasoning arrive, and prepares batches of
 * them for storing as items. A raw value is first read into a frozen envelope or refused. A batch
 * can then be split into runs that belong to one stream, or shortened by joining neighbouring
 * deltas. Both work in one pass, compare each envelope only with the one before it, and keep the
 * order.
 */
import type { ModelStreamEnvelope } from '#shared/assistant/formats/chat-stream.ts'
import { snapshotExact } from '#shared/kit/canonical-json.ts'
import { boolean, oneOf, orNull, refuse, text } from '#shared/kit/records.ts'
import { codePointLength } from '#shared/kit/values.ts'
import { MAX_DELTA_CODE_POINTS } from '../../records/runs/clean-item.ts'
import type { ProviderProjectionIdentity } from '../../records/streams/projection-identity.ts'
import type { ItemPiece } from '../../store/types.ts'

const CODE = 'ASSISTANT_MODEL_TASK_STREAM_INVALID'
/**
 * Ties each channel to the sources it may carry; both the envelope's type and the check in
 * readEnvelope are derived from it.
 */
const SOURCES = {
  answer: ['provider-answer'],
  analysis: ['provider-reasoning-summary', 'provider-reasoning-content', 'provider-preamble', 'provider-commentary'],
} as const

export type ModelAnswerEnvelope = Omit<ModelStreamEnvelope, 'source'> & {
  readonly source: (typeof SOURCES)[keyof typeof SOURCES][number]
}

/** With the stored piece that it carries, if there is one. */
export interface ProjectedEnvelope extends ModelAnswerEnvelope {
  readonly providerProjection?: ProviderProjectionIdentity
}

/** As an item takes it. */
export const pieceOf = ({ delta, providerProjection }: ProjectedEnvelope): ItemPiece =>
  providerProjection ? { delta, providerProjection } : { delta }

/** Is to throw the caller's own error. */
export type OnInvalid = (message: string) => unknown

const fail = refuse(CODE)

function readEnvelope(value: unknown): ModelAnswerEnvelope {
  const keys = ['capability', 'channel', 'delta', 'final', 'source'] as const
  const given = snapshotExact(value, keys, { code: CODE, label: 'provider answer envelope' })
  // The channel is read first because it selects the permitted sources: "provider-commentary"
  // passes on "analysis" but is refused on "answer".
  const channel = oneOf(given.channel, ['analysis', 'answer'], fail)
  return Object.freeze({
    capability: oneOf(given.capability, ['streaming', 'atomic-only'], fail),
    channel,
    delta: text(given.delta, { maxCodePoints: MAX_DELTA_CODE_POINTS, allowEmpty: true }, fail),
    final: boolean(given.final, fail),
    source: oneOf<ModelAnswerEnvelope['source']>(given.source, SOURCES[channel], fail),
  })
}

/**
 * The caller's handler runs first, so an error it throws is the one that surfaces. If it returns,
 * the module's own error is thrown, and an invalid envelope never gets through.
 */
export function cleanAssistantModelAnswerEnvelopeV1(value: unknown, onInvalid: OnInvalid): ModelAnswerEnvelope {
  const envelope = orNull(() => readEnvelope(value))
  if (envelope) return envelope
  const message = 'provider emitted an invalid answer envelope'
  onInvalid(message)
  return fail(message)
}

/** A stored piece keeps its own identity, so it is never joined to another. */
function areJoined(previous: ProjectedEnvelope, next: ProjectedEnvelope): boolean {
  // Only the earlier envelope must not be final. A final one may be joined on at the end, and it
  // then closes the joined envelope.
  return (
    !previous.providerProjection &&
    !next.providerProjection &&
    !previous.final &&
    (['capability', 'channel', 'source'] as const).every((key) => previous[key] === next[key]) &&
    codePointLength(previous.delta + next.delta) <= MAX_DELTA_CODE_POINTS
  )
}

/** Pieces of one stream that follow each other, up to its end. */
export function runsOfEnvelopes(batch: readonly ProjectedEnvelope[]): readonly (readonly ProjectedEnvelope[])[] {
  const runs: ProjectedEnvelope[][] = []
  for (const next of batch) {
    const last = runs.at(-1)
    const previous = last?.at(-1)
    // Capability and length play no part here, unlike in areJoined, because the deltas stay
    // separate. Three answer envelopes of one source, the second of them final, give two runs: the
    // first two together, then the third alone.
    const goesOn = previous?.final === false && previous.channel === next.channel && previous.source === next.source
    if (goesOn) last!.push(next)
    else runs.push([next])
  }
  return runs
}

/**
 * "ab" followed by a final "cd" becomes one final "abcd", and a later "ef" starts afresh. A joined
 * envelope is a new object, so those in the given batch are not changed.
 */
export function coalesceAssistantModelTaskEnvelopeBatchV1(
  batch: readonly ProjectedEnvelope[],
): readonly ProjectedEnvelope[] {
  const joined: ProjectedEnvelope[] = []
  for (const next of batch) {
    const previous = joined.at(-1)
    if (!previous || !areJoined(previous, next)) joined.push(next)
    else joined[joined.length - 1] = { ...previous, delta: previous.delta + next.delta, final: next.final }
  }
  return joined
}
