import { deepFreeze } from '#shared/kit/canonical-json.ts'
import { isOneOf, isRecord } from '#shared/kit/values.ts'

// The pieces of a chat's answer on their way to the page that asked.

export const MAX_ID_LENGTH = 180
const MAX_DELTA_LENGTH = 4_000

const SOURCES = {
  answer: ['provider-answer', 'harness-answer'],
  analysis: ['provider-reasoning-summary', 'provider-reasoning-content', 'provider-preamble', 'provider-commentary'],
} as const

export interface ModelStreamEnvelope {
  /** "atomic-only": the whole answer at once, from a model that cannot stream. */
  readonly capability: 'streaming' | 'atomic-only'
  readonly channel: 'analysis' | 'answer'
  readonly delta: string
  readonly final: boolean
  readonly source: (typeof SOURCES)[keyof typeof SOURCES][number]
}

export interface AgentChatStreamEvent {
  readonly requestId: string
  /** From 1, without gaps. */
  readonly sequence: number
  readonly envelope: ModelStreamEnvelope
}

const RESERVED = Object.getOwnPropertyNames(Object.prototype).map((name) => name.toLowerCase())

/** Trimmed; null for anything that cannot name a stream. */
export function streamIdOf(value: unknown): string | null {
  const id = typeof value === 'string' ? value.trim() : ''
  const isId = id !== '' && id.length <= MAX_ID_LENGTH && !RESERVED.includes(id.toLowerCase())
  return isId ? id : null
}

/** Null for anything else: nothing is repaired or cut. */
export function cleanModelEnvelope(value: unknown): ModelStreamEnvelope | null {
  if (!isRecord(value)) return null
  const { capability, channel, final, source } = value
  const delta = typeof value.delta === 'string' ? value.delta : ''
  const isEnvelope =
    isOneOf(capability, ['streaming', 'atomic-only']) &&
    isOneOf(channel, ['analysis', 'answer']) &&
    typeof final === 'boolean' &&
    delta.length <= MAX_DELTA_LENGTH &&
    isOneOf(source, SOURCES[channel]) &&
    (capability === 'streaming' || (channel === 'answer' && final))
  return isEnvelope ? { capability, channel, delta, final, source } : null
}

export function cleanAgentChatStreamEvent(value: unknown): AgentChatStreamEvent {
  const { requestId, sequence, envelope: given } = isRecord(value) ? value : {}
  const envelope = cleanModelEnvelope(given)
  if (typeof requestId !== 'string' || !Number.isSafeInteger(sequence) || !envelope) {
    throw new Error('AGENT_CHAT_STREAM_EVENT_INVALID')
  }
  return deepFreeze({ requestId, sequence: sequence as number, envelope })
}
