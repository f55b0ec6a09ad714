/*
 * Reads the service's model catalogue and folds it into the saved model pool. A refresh sets the
 * status to loading, asks the bridge, rebuilds the pool inside a settings update and then
 * publishes the catalogue as ready; a thrown failure becomes a sentence in the state. Calls made
 * while a read is under way share its promise. The promised value tells whether the pool was
 * saved, so it can be false although the status is ready.
 */
import type { DesktopBridge } from '#shared/bridge/index.ts'
import type { CatalogProtocols, CloudCatalogModel, CloudModelCatalog } from '#shared/models/cloud/model-catalog.ts'
import {
  DEFAULT_MODEL_CONFIG,
  MODEL_CAPABILITIES,
  type ModelPool,
  type ModelPoolItem,
} from '#shared/models/cloud/model-pool-types.ts'
import { withUsualDefaults } from '#shared/models/cloud/model-preference-capabilities.ts'
import { reconcileNodeModelVisibility } from '#shared/models/cloud/node-model-visibility.ts'
import { createStore, type ReadableStore } from '#shared/kit/store.ts'
import type { SettingsAccess } from '#pages/canvas/core/workspace-host.ts'
import { userSentence } from '#pages/ui/user-sentence.ts'
import { succeeded } from './succeeded.ts'

export interface CatalogState {
  readonly status: 'idle' | 'loading' | 'ready' | 'failed'
  /** The last one that was read. */
  readonly catalog?: CloudModelCatalog
  readonly error?: string
}

/** The service's catalogue. Reading it brings the model pool up to date; a failure leaves the pool as it is. */
export interface ModelCatalog extends ReadableStore<CatalogState> {
  readonly refresh: () => Promise<boolean>
}

const PROTOCOLS: CatalogProtocols = {
  clientDefaultsProtocol: 'explicit-spec-v1',
  generationRunProtocol: 'generation-run-v2',
  generationProfileProtocol: 'input-constraints-v1',
  generationImageProtocol: 'mj-imagine-v4',
}

/** Nodes store this id, so it depends on nothing but the service's own. */
export const poolItemIdOf = (catalogModelId: string): string => `cloud:${catalogModelId}`

/**
 * Builds the item anew from the catalogue; only createdAt survives from the earlier one, so edits
 * made to a cloud item in the pool do not outlast a refresh.
 */
function poolItemOf(model: CloudCatalogModel, earlier: ModelPoolItem | undefined): ModelPoolItem {
  // generationRun is named only to keep it out of binding, which is stored under cloud.
  const { id, title, description, capability, runtime, generationRun: _, ...binding } = model
  const createdAt = earlier?.createdAt ?? Date.now()
  return {
    ...DEFAULT_MODEL_CONFIG,
    id: poolItemIdOf(id),
    sourceId: '',
    accessType: 'cloud',
    capability,
    title,
    note: description,
    model: runtime.modelId,
    capabilities: {},
    cloud: { ...binding, ...runtime },
    createdAt,
    updatedAt: createdAt,
  }
}

export function poolWithCatalog(pool: ModelPool, catalog: CloudModelCatalog): ModelPool {
  const cloudItems = catalog.models.map((model) =>
    poolItemOf(
      model,
      pool.items.find(({ id }) => id === poolItemIdOf(model.id)),
    ),
  )
  // Cloud items are replaced as a whole, so a model that has left the catalogue leaves the pool
  // too; items of other access types follow unchanged.
  const items = [...cloudItems, ...pool.items.filter(({ accessType }) => accessType !== 'cloud')]
  const defaults = MODEL_CAPABILITIES.map((capability) => {
    const offered = items.filter((item) => item.capability === capability).map(({ id }) => id)
    // The first wanted id that is still offered wins, the user's pool before the catalogue. With
    // cloud:a and cloud:b offered, a stored cloud:x and a catalogue default of b, the result is
    // cloud:b; were b missing as well, the first item would be taken. A capability without items
    // ends up undefined.
    const wanted = [pool.defaults[capability], poolItemIdOf(String(catalog.defaults[capability]))]
    return [capability, wanted.find((id) => id !== undefined && offered.includes(id)) ?? offered[0]]
  })
  const { preferences, nodeModelVisibilityPolicy } = reconcileNodeModelVisibility(pool, items)
  return {
    ...pool,
    nodeModelVisibilityPolicy,
    preferences: withUsualDefaults(preferences, { poolItems: items, catalogModels: catalog.models }),
    items,
    defaults: Object.fromEntries(defaults),
    cloudSelectionInitialized: true,
  }
}

export function createModelCatalog(
  bridge: Pick<DesktopBridge, 'getModelCatalog'>,
  settings: SettingsAccess,
): ModelCatalog {
  const { getSnapshot, subscribe, set } = createStore<CatalogState>({ status: 'idle' })
  let reading: Promise<boolean> | null = null

  async function read(): Promise<boolean> {
    // The last catalogue stays readable during the read, while the error of an earlier one is
    // dropped.
    set({ catalog: getSnapshot().catalog, status: 'loading' })
    try {
      const catalog = succeeded(await bridge.getModelCatalog(PROTOCOLS))
      // The pool comes from the settings handed to the change, not from a snapshot taken before
      // the request, so what was saved in the meantime is not overwritten.
      const saved = await settings.update(({ model }) => ({
        model: { ...model, pool: poolWithCatalog(model.pool, catalog) },
      }))
      set({ status: 'ready', catalog })
      return saved
    } catch (error) {
      set({ ...getSnapshot(), status: 'failed', error: userSentence(error, '模型目录读取失败，请稍后重试。') })
      return false
    }
  }

  return Object.freeze<ModelCatalog>({
    getSnapshot,
    subscribe,
    // The promise is cleared once it settles, whether well or badly, so the next call reads again.
    refresh: () => (reading ??= read().finally(() => (reading = null))),
  })
}
