import type { ToolSource } from '#shared/assistant/formats/tool-source.ts'

export const PROMPT_OBSERVATION_SCHEMA = 'assistant-main-prompt-observation-v1'

/** The node already held the prompt that the call wanted to write. */
export interface PromptObservation {
  readonly schema: typeof PROMPT_OBSERVATION_SCHEMA
  readonly source: ToolSource
  readonly nodeId: string
  readonly nodeTitle: string
  readonly nodeRef: string
  readonly observedAt: number
  readonly captureDigest: string
  readonly observationDigest: string
}
