/*
 * Recomputes the digest of a tool call over its other fields and returns the same object when it
 * matches, leaving the error to the caller's fail.
 */
import { TOOL_SOURCE_SCHEMA, type ToolSource } from '#shared/assistant/formats/tool-source.ts'
import { digest } from '#shared/kit/canonical-json.ts'
import { type Fail, literal, plainRecord } from '#shared/kit/records.ts'

/** The call that an observation answers, unaltered. */
export function cleanObservedSource(value: unknown, fail: Fail): ToolSource {
  const { sourceDigest, ...body } = plainRecord(value, fail)
  literal(body.schema, TOOL_SOURCE_SCHEMA, fail)
  literal(sourceDigest, digest(TOOL_SOURCE_SCHEMA, body), fail)
  return value as ToolSource
}
