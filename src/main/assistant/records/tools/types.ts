import type { JsonObject } from '#shared/kit/canonical-json.ts'
import type { HarnessJournalState } from '../journal/types.ts'

// A tool works in two steps. To prepare is to look, plan and ask; it changes nothing and costs nothing. To execute
// carries the prepared plan out once: a call that has started is only ever read back.

export const TOOL_RISKS = ['read', 'reversible', 'paid', 'destructive'] as const
export type ToolRisk = (typeof TOOL_RISKS)[number]

/** A tool call as the kernel, the journal and the tools know it: `id` is the local call id, never the model's. */
export interface HarnessToolCall {
  readonly id: string
  readonly name: string
  readonly args: JsonObject
}

/** The tool's own keys stand beside these. */
export interface HarnessToolPreparation extends JsonObject {
  readonly status: 'ready' | 'rejected' | 'confirmation-required' | 'uncertain'
}

export interface ReadyPreparation extends HarnessToolPreparation {
  readonly status: 'ready'
  readonly executionRef: string
}

/** Both `effects` and the status decide: "rejected" has no effects, "completed" never unknown ones. */
export interface HarnessToolOutcome extends JsonObject {
  readonly status: 'completed' | 'rejected' | 'uncertain'
  readonly effects: 'none' | 'committed' | 'unknown'
  /** What the model is told. */
  readonly content: string
}

export interface HarnessPrepareInput {
  readonly taskId: string
  readonly call: HarnessToolCall
  readonly state: HarnessJournalState
  readonly signal: AbortSignal
}

export interface HarnessToolInput {
  readonly taskId: string
  readonly call: HarnessToolCall
  /** As it was journaled when the call started. */
  readonly prepared: ReadyPreparation
  readonly signal: AbortSignal
}

export interface HarnessToolDeclaration {
  readonly name: string
  readonly description: string
  /** A JSON schema. */
  readonly parameters: JsonObject
}

/** Any further operations of a tool are kept on its table entry. */
export interface HarnessToolDefinition extends HarnessToolDeclaration {
  readonly risk: ToolRisk
  /** Exactly true accepts. */
  readonly validateArguments: (args: JsonObject) => unknown
  readonly prepare: (input: HarnessPrepareInput) => Promise<HarnessToolPreparation>
  readonly execute: (input: HarnessToolInput) => Promise<HarnessToolOutcome>
  /** Reads back and settles a call that started without a recorded result; never performs it again. */
  readonly recover: (input: HarnessToolInput) => Promise<HarnessToolOutcome>
}

export interface HarnessTool extends HarnessToolDefinition {
  readonly declaration: HarnessToolDeclaration
}

/** The tools of one run; the declarations keep the order of the definitions. */
export interface HarnessTools {
  readonly get: (name: string) => HarnessTool | undefined
  readonly declarations: readonly HarnessToolDeclaration[]
}
