import type { ImageProtocol } from '../inputs/input-profile.ts'
import type { UnknownRecord } from '#shared/kit/values.ts'
import type { CloudModelBinding, CloudModelLine } from './model-binding.ts'

export type CatalogCapability = 'assistant' | 'image' | 'video' | 'audio'

/** What a page asks to be told; the service's answer counts only where it echoes the same. */
export interface CatalogProtocols {
  readonly clientDefaultsProtocol?: 'explicit-spec-v1'
  readonly generationRunProtocol?: 'generation-run-v2'
  readonly generationProfileProtocol?: 'input-constraints-v1'
  readonly generationImageProtocol?: ImageProtocol
}

/** A capability that this client cannot use stays as "unavailable", so that nobody falls back to the first run path. */
export interface CatalogGenerationRun {
  readonly protocol: 'generation-run-v2' | 'generation-run-v1' | 'unavailable'
}

type RuntimeField =
  | 'appId'
  | 'modelId'
  | 'endpoint'
  | 'quoteEndpoint'
  | 'defaultSpecId'
  | 'legacyDefaultSpecId'
  | 'defaultLineId'
  | 'allowedTaskTypes'

export interface CloudCatalogModel extends Omit<CloudModelBinding, RuntimeField> {
  readonly id: string
  readonly title: string
  readonly description: string
  readonly capability: CatalogCapability
  readonly runtime: Pick<CloudModelBinding, RuntimeField>
  readonly lineOptions: readonly CloudModelLine[]
  readonly generationRun?: CatalogGenerationRun
}

export interface CloudModelCatalog extends Omit<CatalogProtocols, 'generationRunProtocol'> {
  readonly ok: true
  /** The service's own record. The local service names one model id for each capability. */
  readonly defaults: UnknownRecord
  /** The service's own record. The local service names a list of model ids for each capability. */
  readonly starterModels: UnknownRecord
  readonly models: readonly CloudCatalogModel[]
}
