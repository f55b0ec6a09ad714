import { digest } from '#shared/kit/canonical-json.ts'
import { asRecord } from '#shared/kit/values.ts'
import {
  PRESENT_PROMPT_TOOL_NAME,
  QUERY_NODES_TOOL_NAME,
  READ_CONTEXT_TOOL_NAME,
  READ_NODE_CAPABILITIES_TOOL_NAME,
  READ_NODE_DETAILS_TOOL_NAME,
  THREAD_TITLE_TOOL_NAME,
} from '../catalogue/tool-names.ts'
import { CATALOG_V2 } from '../schema/catalog-binding.ts'
import type { ProviderStartDescriptor } from '../types.ts'

// Which family a tool call belongs to. The name is not stored: only its digest is.

export const toolNameDigest = (name: string): string => digest('assistant-provider-tool-name-v1', { name })

const RETAINED = new Set(
  [READ_CONTEXT_TOOL_NAME, READ_NODE_CAPABILITIES_TOOL_NAME, THREAD_TITLE_TOOL_NAME, PRESENT_PROMPT_TOOL_NAME].map(
    toolNameDigest,
  ),
)
const QUERIES = new Set([QUERY_NODES_TOOL_NAME, READ_NODE_DETAILS_TOOL_NAME].map(toolNameDigest))

const ownerSchemaOf = (tool: object): unknown => asRecord(asRecord(tool).owner).schema
const hasAny = (tool: object, ...parts: readonly string[]): boolean =>
  parts.some((part) => Boolean(asRecord(tool)[part]))

/** A call that the main process answers by itself in a run of the second catalogue. */
export const isRetainedCandidateV2 = (tool: object | null | undefined): boolean =>
  Boolean(tool) && RETAINED.has(asRecord(tool).nameDigest as string)

/** Whether the main process has answered the call. */
export const hasRetainedOwnerV2 = (tool: object): boolean =>
  hasAny(tool, 'retainedOutcomeV2', 'ownerRetainedV2') || ownerSchemaOf(tool) === 'assistant-provider-retained-owner-v2'

export function isRetainedToolV2(tool: object | null | undefined, start?: ProviderStartDescriptor): boolean {
  if (!tool) return false
  return hasRetainedOwnerV2(tool) || (start?.toolCatalogVersion === CATALOG_V2 && isRetainedCandidateV2(tool))
}

export const isCanvasQueryToolV2 = (tool: object): boolean =>
  hasAny(tool, 'queryOpenedV2', 'ownerQueryV2') ||
  ownerSchemaOf(tool) === 'assistant-provider-canvas-query-owner-v2' ||
  QUERIES.has(asRecord(tool).nameDigest as string)

export const hasCanvasOwnerV2 = (tool: object): boolean =>
  ownerSchemaOf(tool) === 'assistant-provider-canvas-tool-owner-v2'
