import type { JsonObject } from '#shared/kit/canonical-json.ts'
import type { RunScope } from '#shared/kit/runtime-scopes.ts'

export const TOOL_SOURCE_SCHEMA = 'assistant-main-tool-source-v1'

/**
 * Proves that the model asked for exactly this call in a verified turn of the run. Plans and receipts carry its digest,
 * so that every later step acts on the same call. It proves a source and permits nothing.
 */
export interface ToolSource {
  readonly schema: typeof TOOL_SOURCE_SCHEMA
  readonly scope: RunScope
  readonly localTurnId: string
  readonly toolCallId: string
  /** The id that the model itself gave the call. */
  readonly modelToolCallId: string
  readonly toolName: string
  readonly arguments: JsonObject
  readonly goalRevision: number
  readonly registryRevision: string
  readonly requestDigest: string
  readonly completionDigest: string
  /** Of the run's journal record that accepted the turn. */
  readonly resultEventDigest: string
  readonly sourceDigest: string
}
