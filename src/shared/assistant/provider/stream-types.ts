// One event of the stream in which the service reports a run that it drives itself.

/** A whole answer fits a message; an event fits its line of the journal. */
export const PROVIDER_STREAM_V1_LIMITS = Object.freeze({
  publicDeltaBytes: 16_384,
  toolArgumentsBytes: 65_536,
  toolRoundsPerRun: 64,
  publicSseEventBytes: 262_144,
  eventsPerRun: 4_096,
  reasoningBytesPerTurn: 1_048_576,
  answerBytesPerTurn: 262_144,
  publicReplayBytes: 8_388_608,
  toolResultBytes: 262_144,
})

/**
 * Repeated in each phase, so that every tool event names its call by itself. Rounds count from 1
 * up to toolRoundsPerRun.
 */
interface ToolCall {
  readonly round: number
  readonly toolCallId: string
}

/**
 * The phase decides which members exist. A piece in arguments_delta may be broken JSON, such as
 * '{"a', while the arguments of call_ready must be the text of a whole object.
 */
export type ProviderToolPayload = ToolCall &
  (
    | { readonly phase: 'call_start'; readonly name: string }
    | { readonly phase: 'arguments_delta'; readonly text: string }
    | { readonly phase: 'call_ready'; readonly name: string; readonly arguments: string }
    | { readonly phase: 'result_accepted' }
    | { readonly phase: 'result_rejected'; readonly code: string; readonly message: string }
  )

/**
 * A type added here also needs a reader in PAYLOADS, which must cover each key to compile.
 */
export type ProviderStreamPayloads = {
  readonly reasoning_delta: { readonly mode: 'native' | 'summary'; readonly text: string }
  readonly answer_delta: { readonly text: string }
  readonly tool: ProviderToolPayload
  readonly terminal: {
    readonly finishReason: 'stop' | 'length' | 'tool_complete'
    /**
     * Left out when unknown to the sender's report; 0 is a count like any other and is kept.
     */
    readonly inputTokens?: number
    readonly outputTokens?: number
  }
  readonly error: { readonly code: string; readonly message: string; readonly recovery: string }
  readonly cancel: { readonly code: string; readonly message: string }
}

export type ProviderStreamEventType = keyof ProviderStreamPayloads

/**
 * Maps each type to its own event and then joins them into a union, so a check of `type` also
 * narrows `payload`.
 */
export type ProviderStreamV1Event = {
  [Type in ProviderStreamEventType]: {
    readonly version: 'provider-stream-v1'
    readonly runId: string
    readonly sequence: number
    readonly type: Type
    readonly payload: ProviderStreamPayloads[Type]
  }
}[ProviderStreamEventType]
