import type { TokenUsage } from '#shared/assistant/runtime/run-terms.ts'
import { asRecord } from '#shared/kit/values.ts'
import { normalizeAssistantRuntimeTokenUsageV1 } from '../../records/runs/context-usage.ts'

/** The service names its counts without saying that it reports them. */
export const taskUsageOf = (usage: unknown): TokenUsage =>
  normalizeAssistantRuntimeTokenUsageV1({ status: 'reported', ...asRecord(usage) })
