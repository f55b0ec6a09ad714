import type { ToolDeclaration, TurnMessage } from '#shared/assistant/model/wire-records.ts'

/** All that a model is told. */
export interface TurnQuestion {
  readonly messages: readonly TurnMessage[]
  readonly tools: readonly ToolDeclaration[]
}

/** A piece of an answer, in the order in which the client receives it. */
export type AnswerPiece =
  | { readonly type: 'thought' | 'answer'; readonly text: string }
  /** Begins a tool call. The pieces of its arguments follow. */
  | { readonly type: 'call'; readonly name: string }
  | { readonly type: 'arguments'; readonly text: string }
  /** The answer breaks off here. */
  | { readonly type: 'broken'; readonly state: 'failed' | 'incomplete' }

/** Given a turn's messages and tools, streams an answer. Whoever stands behind it knows nothing of tasks and money. */
export type ModelDriver = (question: TurnQuestion, signal: AbortSignal) => AsyncIterable<AnswerPiece>
