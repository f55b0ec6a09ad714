import type { ProviderStreamV1Event } from '#shared/assistant/provider/stream-types.ts'
import { codePointChunks } from '#shared/kit/values.ts'
import { projectedFragmentDigest, type ProviderProjectionIdentity } from '../../records/streams/projection-identity.ts'
import type { ProviderProcessRunIdentity } from '../types.ts'
import type { ModelAnswerEnvelope } from './answer-envelopes.ts'
import { type AdvanceContinuation, continuationBoundaryOf } from './projection-commit.ts'
import type { DurableEntry } from './runtime-checks.ts'

/** Leaves room in a stored piece for what the consumer held back of the one before. Stored runs rely on the same cut. */
const FRAGMENT_CODE_POINTS = 3_900

export interface ProjectionContext {
  readonly identity: Pick<ProviderProcessRunIdentity, 'requestId'>
  readonly onEnvelope: (envelope: ModelAnswerEnvelope, projection: ProviderProjectionIdentity) => Promise<void>
  readonly drainEnvelopes: () => Promise<void>
  readonly advanceProviderContinuation?: AdvanceContinuation
}

/** A run's items hold no zero characters; the model's answer may. */
export const readableText = (text: string): string => text.replaceAll('\0', '')

function contentOf({ payload, type }: ProviderStreamV1Event) {
  if (type === 'answer_delta') return { channel: 'answer', source: 'provider-answer', text: payload.text } as const
  if (type !== 'reasoning_delta') return null
  const source = payload.mode === 'native' ? 'provider-reasoning-content' : 'provider-reasoning-summary'
  return { channel: 'analysis', source, text: payload.text } as const
}

/** Hands each event's text to the run's consumer, the same pieces every time. */
export function createAssistantProviderProcessEventProjectorV1(context: ProjectionContext) {
  const { advanceProviderContinuation, drainEnvelopes, onEnvelope } = context
  const { requestId } = context.identity

  return Object.freeze({
    async project(entry: DurableEntry, event: ProviderStreamV1Event): Promise<void> {
      const boundary = continuationBoundaryOf(entry, event)
      if (boundary) await advanceProviderContinuation?.(boundary)
      const content = contentOf(event)
      if (!content) return
      const { eventDigest } = entry
      const { runId: providerRunId, sequence } = event
      const { text, ...kind } = content
      const chunks = codePointChunks(readableText(text), FRAGMENT_CODE_POINTS)
      const fragments = chunks.length > 0 ? chunks : ['']
      for (const [fragmentIndex, fragment] of fragments.entries()) {
        const projection: ProviderProjectionIdentity = {
          schema: 'assistant-provider-projection-identity-v1',
          requestId,
          providerRunId,
          sequence,
          eventDigest,
          fragmentIndex,
          fragmentCount: fragments.length,
          fragmentDigest: projectedFragmentDigest({ eventDigest, fragment, fragmentIndex }),
        }
        // A final piece would complete its item, and the next one could not be added.
        await onEnvelope({ capability: 'streaming', delta: fragment, final: false, ...kind }, projection)
      }
    },
    drain: () => drainEnvelopes(),
  })
}
