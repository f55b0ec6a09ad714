/*
 * Turns whatever is stored as the model block into a complete config. The block's own fields are
 * cleaned first; then the stored entries are rebuilt and matched with their sources, the old
 * single model is added where no assistant exists, and at last defaults and routes are held
 * against the final items. That order matters, because a default naming the added assistant would
 * be lost if it were checked earlier. One reading of the clock serves the whole pass.
 */
import { asRecord, choiceOr, trimmedText, withoutAbsent, type UnknownRecord } from '#shared/kit/values.ts'
import { trimTrailingSlash } from './base-address.ts'
import {
  isRetiredAudioPoolItem,
  normalizeModelAccessSources,
  normalizeModelPoolItems,
  textEntries,
} from './model-pool-entries.ts'
import {
  DEFAULT_MODEL_CONFIG,
  MODEL_CAPABILITIES,
  MODEL_PROTOCOLS,
  MODEL_PROVIDERS,
  type ModelAccessSource,
  type ModelConfig,
  type ModelPool,
  type ModelPoolItem,
  type SingleModelConfig,
} from './model-pool-types.ts'
import { normalizeModelPreferences } from './model-preferences.ts'
import { normalizeNodeModelVisibilityPolicy } from './node-model-visibility.ts'

type PoolEntries = Pick<ModelPool, 'items' | 'sources'>

const MAX_ROUTE_ID_LENGTH = 160

export function normalizeModelConfig(value: unknown): ModelConfig {
  const block = asRecord(value)
  const single: SingleModelConfig = {
    provider: choiceOr(block.provider, MODEL_PROVIDERS, DEFAULT_MODEL_CONFIG.provider),
    protocol: choiceOr(block.protocol, MODEL_PROTOCOLS, DEFAULT_MODEL_CONFIG.protocol),
    model: trimmedText(block.model),
    baseUrl: trimTrailingSlash(block.baseUrl),
    apiKey: trimmedText(block.apiKey),
    availableModels: textEntries(block.availableModels),
  }
  // The pool gets the cleaned fields, so a model name of mere spaces does not count as an old
  // model to take over.
  return { ...single, pool: normalizeModelPool({ ...single, pool: block.pool }) }
}

export function normalizeModelPool(block: SingleModelConfig & { readonly pool?: unknown }): ModelPool {
  const pool = asRecord(block.pool)
  const now = Date.now()
  const { items, sources } = withSingleModel(storedEntries(pool, now), block, now)
  // A missing cloudSelectionInitialized stays missing, while a present one becomes a strict
  // boolean: anything but true turns into false.
  return withoutAbsent({
    cloudSelectionInitialized: Object.hasOwn(pool, 'cloudSelectionInitialized')
      ? pool.cloudSelectionInitialized === true
      : undefined,
    defaults: defaultsAmong(items, asRecord(pool.defaults)),
    items,
    routeSelections: routeSelectionsOf(items, asRecord(pool.routeSelections)),
    sources,
    preferences: normalizeModelPreferences(pool.preferences),
    nodeModelVisibilityPolicy: normalizeNodeModelVisibilityPolicy(pool.nodeModelVisibilityPolicy),
  })
}

function storedEntries(pool: UnknownRecord, now: number): PoolEntries {
  const sources = normalizeModelAccessSources(pool.sources, now)
  const storedItems = normalizeModelPoolItems(pool.items, now)
  // The unfiltered list is still needed below to tell which sources belonged to retired items.
  const items = storedItems.filter((item) => !isRetiredAudioPoolItem(item))
  for (const item of items) {
    // The test runs against the growing list, so of two items with the same missing sourceId the
    // first one supplies the source and the second shares it.
    const lacksSource = !sources.some((source) => source.id === item.sourceId)
    // An item with neither address nor key gets no source, since it would hold nothing to connect
    // with.
    if (lacksSource && (item.baseUrl || item.apiKey)) {
      sources.push(sourceOf(item, item.title || `${item.model || '模型'}接入源`))
    }
  }
  const usedBy = (users: readonly ModelPoolItem[], source: ModelAccessSource) =>
    users.some((item) => item.sourceId === source.id)
  // A source stays if a remaining item uses it or if no stored item ever did. One that served
  // retired items alone goes with them, and a spare one the user has entered is kept.
  return { items, sources: sources.filter((source) => usedBy(items, source) || !usedBy(storedItems, source)) }
}

/**
 * The item's sourceId becomes the id of the source, so the existing link resolves without changing
 * the item.
 */
function sourceOf(item: ModelPoolItem, title: string): ModelAccessSource {
  const { sourceId, note, accessType, provider, protocol, baseUrl, apiKey, availableModels, createdAt, updatedAt } =
    item
  return {
    id: sourceId,
    title,
    note,
    accessType,
    provider,
    protocol,
    baseUrl,
    apiKey,
    availableModels,
    createdAt,
    updatedAt,
  }
}

/** The single model of older settings becomes the pool's assistant, unless it has one. */
function withSingleModel({ items, sources }: PoolEntries, single: SingleModelConfig, now: number): PoolEntries {
  const { provider, protocol, model, baseUrl, apiKey, availableModels } = single
  // Provider and protocol are left out of the test because they are filled with defaults even in
  // an empty block. An assistant in the pool wins over the single model, which also keeps a second
  // pass from adding another.
  if (!(model || baseUrl || apiKey) || items.some((item) => item.capability === 'assistant')) return { items, sources }
  // The ids are fixed rather than made from the time, so repeated passes over the same old
  // settings agree and references to them hold.
  const item: ModelPoolItem = {
    id: 'assistant-default',
    capability: 'assistant',
    sourceId: 'source-assistant-default',
    title: model || '助手模型',
    note: '从旧版模型配置迁移',
    accessType: 'relay',
    provider,
    protocol,
    model,
    baseUrl,
    apiKey,
    availableModels,
    capabilities: {},
    createdAt: now,
    updatedAt: now,
  }
  // Lookups by id take the first match, so the new source goes in front of a stored one with the
  // same id.
  return { items: [item, ...items], sources: [sourceOf(item, model || '助手接入源'), ...sources] }
}

function defaultsAmong(items: readonly ModelPoolItem[], stored: UnknownRecord): ModelPool['defaults'] {
  const entries = MODEL_CAPABILITIES.flatMap((capability) => {
    // The id has to name an item of the same capability. A default that fails is left out, not
    // replaced; the choice falls back to the first item when it is made.
    const chosen = items.find((item) => item.capability === capability && item.id === stored[capability])
    return chosen ? [[capability, chosen.id] as const] : []
  })
  return Object.fromEntries(entries)
}

function routeSelectionsOf(items: readonly ModelPoolItem[], stored: UnknownRecord): ModelPool['routeSelections'] {
  // Blank or non-text values become undefined, so withoutAbsent can drop them from the route.
  const cut = (value: unknown) => trimmedText(value).slice(0, MAX_ROUTE_ID_LENGTH) || undefined
  const entries = Object.entries(stored).flatMap(([itemId, value]) => {
    const key = cut(itemId)
    const route = withoutAbsent({ lineId: cut(asRecord(value).lineId), specId: cut(asRecord(value).specId) })
    // A route needs a known item and at least a line or a spec: { specId: ' hd ', lineId: ' ' } is
    // stored as { specId: 'hd' }, and one with both blank is dropped.
    const counts = key && (route.lineId || route.specId) && items.some((item) => item.id === itemId)
    return counts ? [[key, route] as const] : []
  })
  return Object.fromEntries(entries)
}
