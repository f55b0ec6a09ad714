import type { CloudModelBinding } from './model-binding.ts'
import type { StoredModelPreferences } from './model-preferences.ts'
import type { StoredVisibilityPolicy } from './node-model-visibility.ts'

export const MODEL_PROVIDERS = Object.freeze(['openai-compatible', 'openai', 'deepseek', 'qwen', 'custom'] as const)
export const MODEL_PROTOCOLS = Object.freeze(['openai', 'anthropic'] as const)
export const MODEL_ACCESS_TYPES = Object.freeze(['compatible', 'relay', 'cloud'] as const)
export const MODEL_CAPABILITIES = Object.freeze(['assistant', 'image', 'audio', 'video'] as const)
export const IMAGE_SIZE_PRESETS = Object.freeze(['auto', '1k', '2k', '4k'] as const)

export type ModelProvider = (typeof MODEL_PROVIDERS)[number]
export type ModelProtocol = (typeof MODEL_PROTOCOLS)[number]
export type ModelAccessType = (typeof MODEL_ACCESS_TYPES)[number]
export type ModelCapability = (typeof MODEL_CAPABILITIES)[number]
export type ImageSizePreset = (typeof IMAGE_SIZE_PRESETS)[number]

export interface ModelEndpoint {
  readonly provider: ModelProvider
  readonly protocol: ModelProtocol
  readonly baseUrl: string
  /** A secret: blank in the settings file. */
  readonly apiKey: string
  readonly availableModels: readonly string[]
}

/** A way to reach a service; several items may share one. */
export interface ModelAccessSource extends ModelEndpoint {
  readonly id: string
  readonly title: string
  readonly note: string
  readonly accessType: ModelAccessType
  readonly createdAt: number
  readonly updatedAt: number
}

export interface ModelPoolItem extends ModelAccessSource {
  readonly capability: ModelCapability
  readonly sourceId: string
  readonly model: string
  readonly capabilities: { readonly imageSizePresets?: readonly ImageSizePreset[] }
  readonly cloud?: CloudModelBinding
}

export interface StoredRouteSelection {
  readonly lineId?: string
  readonly specId?: string
}

export interface ModelPool {
  /** Set by the page once it has taken the catalogue's models into the pool. */
  readonly cloudSelectionInitialized?: boolean
  readonly defaults: Readonly<Partial<Record<ModelCapability, string>>>
  readonly items: readonly ModelPoolItem[]
  readonly routeSelections: Readonly<Record<string, StoredRouteSelection>>
  readonly sources: readonly ModelAccessSource[]
  readonly preferences?: StoredModelPreferences
  readonly nodeModelVisibilityPolicy?: StoredVisibilityPolicy
}

/** The one model of older settings. */
export interface SingleModelConfig extends ModelEndpoint {
  readonly model: string
}

/** The `model` block of the settings. */
export interface ModelConfig extends SingleModelConfig {
  readonly pool: ModelPool
}

/** The block with one item and its source laid over it; without an item, the block alone. */
export interface ResolvedModelConfig
  extends ModelConfig, Partial<Pick<ModelPoolItem, 'title' | 'capability' | 'capabilities' | 'accessType' | 'cloud'>> {
  readonly poolItemId?: string
}

export const DEFAULT_MODEL_CONFIG: SingleModelConfig = Object.freeze({
  provider: 'openai-compatible',
  protocol: 'openai',
  model: '',
  baseUrl: '',
  apiKey: '',
  availableModels: Object.freeze([]),
})
