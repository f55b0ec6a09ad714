/*
 * Turns the items of the model pool into the flat model records that nodes read. The items of one
 * capability are picked, the node menu is worked out from the user's preferences, and each item is
 * merged with its cloud binding into one record. An item without a binding gets empty lists and
 * null defaults, so readers need not handle the binding themselves. The result is sorted by title,
 * with the id as tie-breaker.
 */
import type { CloudInputCapabilities, CloudModelLine, ModelRoutingMode } from '#shared/models/cloud/model-binding.ts'
import type { AssistantContextFields } from '#shared/models/cloud/assistant-context.ts'
import type {
  ImageSizePreset,
  ModelCapability,
  ModelPool,
  ModelPoolItem,
} from '#shared/models/cloud/model-pool-types.ts'
import { projectNodeModelMenu } from '#shared/models/cloud/model-preferences.ts'
import type { RouteChoice } from '#shared/models/cloud/model-route-selection.ts'
import type { CloudModelSpec } from '#shared/models/cloud/model-specs.ts'
import { compareTexts, withoutAbsent, type UnknownRecord } from '#shared/kit/values.ts'
import type { GenerationInputHints } from '#shared/models/inputs/input-hints.ts'

/** One model of the pool as the nodes see it. */
export interface PageCatalogModel extends AssistantContextFields {
  /** Absent in a pool without preferences. */
  readonly nodeVisible?: boolean
  /** The line and spec that the user chose for it in the settings. */
  readonly chosenRoute?: RouteChoice
  /**
   * Null when the binding names none. A view through a route replaces it with the route's spec.
   */
  readonly defaultSpecId: string | null
  /**
   * Read by findSelectedSpec for models with explicit defaults, when no spec has been selected.
   */
  readonly legacyDefaultSpecId?: string | null
  readonly defaultLineId: string | null
  readonly allowedTaskTypes: readonly string[]
  readonly badges: readonly string[]
  readonly capabilityProfile?: UnknownRecord
  readonly generationInputHints?: GenerationInputHints
  /** The id of the pool item. */
  readonly id: string
  readonly imageSizePresets: readonly ImageSizePreset[]
  readonly inputCapabilities?: CloudInputCapabilities
  /**
   * True for the item that the pool names as default for its own capability.
   */
  readonly isDefault: boolean
  readonly lineOptions: readonly CloudModelLine[]
  readonly model: string
  readonly note: string
  readonly quoteEndpoint?: string
  readonly routingMode: ModelRoutingMode
  /** The model's id at the service. */
  readonly runtimeModelId?: string
  /**
   * All specs of the binding at first; viewModelThroughRoute narrows them to those of the route.
   */
  readonly specs: readonly CloudModelSpec[]
  readonly title: string
}

type CatalogPool = Pick<ModelPool, 'items' | 'defaults' | 'routeSelections' | 'preferences'>

/**
 * A blank note on a cloud model is replaced by a general one, while the note of another model is
 * passed on untouched.
 */
function noteOf({ cloud, note }: ModelPoolItem): string {
  return cloud ? note.trim() || 'Nimbrel 云端模型' : note
}

/**
 * Optional fields without a value are left out of the record by withoutAbsent, so a missing
 * nodeVisible means that there is no menu, not that the model is hidden.
 */
function catalogModelOf(pool: CatalogPool, item: ModelPoolItem, nodeVisible: boolean | undefined): PageCatalogModel {
  const binding = item.cloud
  return withoutAbsent({
    nodeVisible,
    chosenRoute: pool.routeSelections[item.id],
    defaultSpecId: binding?.defaultSpecId ?? null,
    legacyDefaultSpecId: binding?.legacyDefaultSpecId,
    defaultLineId: binding?.defaultLineId ?? null,
    allowedTaskTypes: binding?.allowedTaskTypes ?? [],
    badges: binding?.badges ?? [],
    capabilityProfile: binding?.capabilityProfile,
    generationInputHints: binding?.generationInputHints,
    contextTokens: binding?.contextTokens,
    inputTokenBudget: binding?.inputTokenBudget,
    inputTokenBudgetDigest: binding?.inputTokenBudgetDigest,
    id: item.id,
    imageSizePresets: item.capabilities.imageSizePresets ?? ['auto'],
    inputCapabilities: binding?.inputCapabilities,
    isDefault: item.id === pool.defaults[item.capability],
    lineOptions: binding?.lineOptions ?? [],
    model: item.model,
    note: noteOf(item),
    quoteEndpoint: binding?.quoteEndpoint,
    routingMode: binding?.routingMode ?? 'auto',
    runtimeModelId: binding?.modelId ?? (item.accessType === 'cloud' ? item.model : undefined),
    specs: binding?.specs ?? [],
    title: item.title || item.model,
  })
}

/**
 * Hidden models stay in the list with nodeVisible set to false, so a caller that shows a menu has
 * to filter them itself.
 */
export function listPageCatalogModels(
  { pool }: { readonly pool: CatalogPool },
  capability: ModelCapability,
): PageCatalogModel[] {
  const items = pool.items.filter((item) => item.capability === capability)
  // The assistant has no node menu, so its models carry no visibility even when preferences exist.
  const hasMenu = pool.preferences !== undefined && capability !== 'assistant'
  const menu = hasMenu ? projectNodeModelMenu(pool.preferences, capability, items) : undefined
  // The menu test compares object identity, so the menu must be built from these same item
  // objects. The sort works on the mapped copy and leaves the pool's own order alone.
  return items
    .map((item) => catalogModelOf(pool, item, menu?.options.includes(item)))
    .sort((a, b) => compareTexts(a.title, b.title, 'zh-CN') || compareTexts(a.id, b.id))
}
