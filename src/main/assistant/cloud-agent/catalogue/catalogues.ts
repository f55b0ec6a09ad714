/*
 * Offers both tool lists, a lookup by tool name for each, and the label to show while a tool is in
 * use.
 */
import { ASSISTANT_TOOL_CAPABILITY_CATALOG } from './first-catalogue.ts'
import { createAssistantToolCapabilityCatalogV2 } from './second-catalogue.ts'
import type { AssistantToolCapability } from './types.ts'

// Built once, when the process starts. A run keeps to one of the two for its whole life.

export const ASSISTANT_TOOL_CAPABILITY_CATALOG_V2 = createAssistantToolCapabilityCatalogV2(
  ASSISTANT_TOOL_CAPABILITY_CATALOG,
)

/**
 * Yields undefined for a name that the catalogue lacks, so callers must handle a miss.
 */
const entryOf =
  (capabilities: readonly AssistantToolCapability[]) =>
  (toolName: string): AssistantToolCapability | undefined =>
    capabilities.find((entry) => entry.toolName === toolName)

export const listAssistantToolCapabilitiesV1 = () => ASSISTANT_TOOL_CAPABILITY_CATALOG
export const listAssistantToolCapabilitiesV2 = () => ASSISTANT_TOOL_CAPABILITY_CATALOG_V2.capabilities
export const getAssistantToolCapabilityV1 = entryOf(listAssistantToolCapabilitiesV1())
export const getAssistantToolCapabilityV2 = entryOf(listAssistantToolCapabilitiesV2())

/**
 * The first catalogue is asked first, so a tool that both hold shows its first label whichever
 * catalogue the run uses. An unknown name gets the general label, not an error.
 */
export const assistantToolActivityLabelV1 = (toolName: string): string =>
  (getAssistantToolCapabilityV1(toolName) ?? getAssistantToolCapabilityV2(toolName))?.activityLabel ?? '使用可用能力'
