/*
 * Picks one item out of a normalized model pool and lays it, with its source, over the block's own
 * fields. The functions that take a raw block normalize it first, and the choice by capability
 * then goes through one ranking: named item, stored default, first item. For cloud runs the pool
 * is narrowed to what the account may use before that ranking is applied, so an id that was
 * filtered out falls through to the next rank instead of failing.
 */
import { withoutAbsent } from '#shared/kit/values.ts'
import type { CloudInputTokenBudget } from './assistant-context.ts'
import { trimTrailingSlash } from './base-address.ts'
import { cloudHasDeveloperPermission, type CloudPermissions } from './cloud-settings.ts'
import { normalizeModelConfig } from './model-pool.ts'
import {
  MODEL_CAPABILITIES,
  type ModelCapability,
  type ModelConfig,
  type ModelPool,
  type ModelPoolItem,
  type ResolvedModelConfig,
} from './model-pool-types.ts'

export type AssistantModelContextCapability =
  | { readonly status: 'unknown'; readonly modelId: string }
  | {
      readonly status: 'reported'
      readonly modelId: string
      readonly contextTokens: number
      readonly inputTokenBudget?: CloudInputTokenBudget
      readonly budgetDigest?: string
    }

/** The named item of the capability, else its default, else its first. */
function chooseItem(pool: Pick<ModelPool, 'items' | 'defaults'>, capability: ModelCapability, itemId?: string) {
  const items = pool.items.filter((item) => item.capability === capability)
  // An id that belongs to another capability counts as unknown, because the list is already
  // filtered. With items a and b and the default b, asking for x gives b; the result is undefined
  // when no item has the capability.
  return items.find(({ id }) => id === itemId) ?? items.find(({ id }) => id === pool.defaults[capability]) ?? items[0]
}

export function resolveModelConfigForPoolItem(
  block: unknown,
  capability: ModelCapability,
  itemId: string | undefined,
): ResolvedModelConfig {
  const config = normalizeModelConfig(block)
  const item = chooseItem(config.pool, capability, itemId)
  // The result then has no poolItemId, which shows the caller that the block's single model stands
  // alone.
  if (!item) return config
  // The endpoint is taken whole from one place, so an address is never paired with a key from
  // elsewhere. The item's own copy counts when no source has its sourceId.
  const endpoint = config.pool.sources.find((source) => source.id === item.sourceId) ?? item
  return withoutAbsent({
    ...config,
    provider: endpoint.provider,
    protocol: endpoint.protocol,
    model: item.model.trim(),
    title: item.title,
    capability: item.capability,
    baseUrl: trimTrailingSlash(endpoint.baseUrl),
    apiKey: endpoint.apiKey.trim(),
    availableModels: endpoint.availableModels,
    capabilities: item.capabilities,
    accessType: item.accessType,
    cloud: item.cloud,
    poolItemId: item.id,
  })
}

export function resolveModelConfigForCapability(
  block: unknown,
  capability: ModelCapability = 'assistant',
): ResolvedModelConfig {
  return resolveModelConfigForPoolItem(block, capability, undefined)
}

export const isDeveloperOnlyModel = ({ cloud }: Pick<ModelPoolItem, 'cloud'>): boolean =>
  cloud?.isTestModel === true || cloud?.visibility === 'admin'

/** The block with its pool reduced to the cloud models that this account may run. */
export function modelSettingsForCloudRuntime(block: unknown, cloud: CloudPermissions): ModelConfig {
  const config = normalizeModelConfig(block)
  const { pool } = config
  const isDeveloper = cloudHasDeveloperPermission(cloud)
  // Items that are not of the cloud are dropped for developers too; the role just adds test and
  // admin models.
  const items = pool.items.filter((item) => item.accessType === 'cloud' && (isDeveloper || !isDeveloperOnlyModel(item)))
  // Defaults are chosen anew among the surviving items. If the stored image default is a test
  // model, an ordinary user gets the first remaining image item, and a capability without items
  // gets no entry.
  const defaults = MODEL_CAPABILITIES.flatMap((capability) => {
    const chosen = chooseItem({ items, defaults: pool.defaults }, capability)
    return chosen ? [[capability, chosen.id] as const] : []
  })
  return {
    ...config,
    pool: withoutAbsent({
      defaults: Object.fromEntries(defaults),
      items,
      routeSelections: pool.routeSelections,
      sources: pool.sources.filter((source) => items.some((item) => item.sourceId === source.id)),
      preferences: pool.preferences,
    }),
  }
}

export function resolveAssistantModelContextCapability(
  block: unknown,
  cloud: CloudPermissions,
): AssistantModelContextCapability {
  // The pool is reduced as for a run, so the size belongs to the assistant this account would get.
  const binding = chooseItem(modelSettingsForCloudRuntime(block, cloud).pool, 'assistant')?.cloud
  // A size of zero counts as unknown, like a missing one.
  if (!binding?.contextTokens) return { status: 'unknown', modelId: binding?.modelId ?? 'unknown-model' }
  const { modelId, contextTokens, inputTokenBudget, inputTokenBudgetDigest: budgetDigest } = binding
  return withoutAbsent({ status: 'reported', modelId, contextTokens, inputTokenBudget, budgetDigest })
}
